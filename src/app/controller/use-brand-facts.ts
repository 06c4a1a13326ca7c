import { useEffect } from 'react'
import { publishBrandContentLanguage } from '../../clients/brand-content-language.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { BrandFacts } from '../../features/frame/screen-props.ts'
import {
  brandContentLanguageSetting,
  normalizeContentLanguage,
  resolveContentLanguage,
} from '../../models/language/content-language.ts'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'

/** The brand's facts with the language of new texts: the open draft's, the one chosen for a run, or the brand's. */
export function useBrandFacts(app: AppController): BrandFacts {
  const { locale } = useLocale()
  const form = useAppState(app, ({ brandForm }) => brandForm)
  const chosen = useAppState(
    app,
    ({ draft }) =>
      normalizeContentLanguage(draft.draftLanguage) ?? normalizeContentLanguage(draft.runLanguage),
  )
  const contentLanguage = brandContentLanguageSetting(form, locale)
  useEffect(() => publishBrandContentLanguage(contentLanguage), [contentLanguage])
  const brandLanguage = resolveContentLanguage({ setting: contentLanguage, uiLocale: locale })
  return { ...form, contentLanguage, brandLanguage, language: chosen ?? brandLanguage }
}
