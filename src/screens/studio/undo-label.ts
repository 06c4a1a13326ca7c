import type { Locale, TextValues } from '../../locales/translate.ts'
import { CHANGE_LABELS, type ChangeDescription } from '../../models/editor/change-descriptions.ts'

interface Language {
  t: (german: string, values?: TextValues) => string
  locale: Locale
}

/** What a step did, as people read it: "Move heading". */
export function undoLabel(change: ChangeDescription | null, { t, locale }: Language): string | null {
  if (!change) return null
  const target = t(change.target ?? '')
  return t(CHANGE_LABELS[change.action], { target: locale === 'en' ? target.toLowerCase() : target })
}
