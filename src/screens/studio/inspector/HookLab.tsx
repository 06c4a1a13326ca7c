import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'

/** First lines that make people stay. */
export function HookLab(): JSX.Element {
  const { t } = useLocale()
  return <p className="inspector-note">{t('Diese Seite ist noch nicht fertig.')}</p>
}
