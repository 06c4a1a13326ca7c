import { useEffect } from 'react'
import { publishBrandContentLanguage } from '../../clients/brand-content-language.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { BrandFacts } from '../../features/frame/screen-props.ts'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'
import { brandFacts, chosenLanguage } from './brand-facts.ts'

export function useBrandFacts(app: AppController): BrandFacts {
  const { locale } = useLocale()
  const form = useAppState(app, ({ brandForm }) => brandForm)
  const chosen = useAppState(app, ({ draft }) => chosenLanguage(draft))
  const facts = brandFacts(form, chosen, locale)
  useEffect(() => publishBrandContentLanguage(facts.contentLanguage), [facts.contentLanguage])
  return facts
}
