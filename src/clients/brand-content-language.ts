import { useSyncExternalStore } from 'react'
import {
  CONTENT_LANGUAGE_AUTO,
  type ContentLanguage,
  type ContentLanguageSetting,
  normalizeContentLanguageSetting,
  resolveContentLanguage,
} from '../models/language/content-language.ts'
import { useLocale } from './LocaleProvider.tsx'

// The open brand's content language, for views that aren't handed the brand.

let setting: ContentLanguageSetting = CONTENT_LANGUAGE_AUTO
const subscribers = new Set<() => void>()

export function brandContentLanguage(): ContentLanguageSetting {
  return setting
}

export function publishBrandContentLanguage(value: unknown): void {
  const next = normalizeContentLanguageSetting(value)
  if (next === setting) return
  setting = next
  for (const notify of [...subscribers]) notify()
}

function subscribe(notify: () => void): () => void {
  subscribers.add(notify)
  return () => subscribers.delete(notify)
}

/** The setting, and the language that it gives under the current interface language. */
export function useBrandContentLanguage(): { setting: ContentLanguageSetting; language: ContentLanguage } {
  const { locale } = useLocale()
  const current = useSyncExternalStore(subscribe, brandContentLanguage)
  return { setting: current, language: resolveContentLanguage({ setting: current, uiLocale: locale }) }
}
