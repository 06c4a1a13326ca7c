import { Square } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'

/** Beside a button whose AI still writes, perhaps for minutes. */
export function StopAiButton({ onClick }: { onClick: () => void }): JSX.Element {
  const { t } = useLocale()
  return <IconButton icon={Square} size="compact" iconSize={12} label={t('Stoppen')} edge onClick={onClick} />
}
