import type { BrandForm } from '../../clients/brand-profile.ts'
import type { BrandFacts } from '../../features/frame/screen-props.ts'
import { getCurrentLocale } from '../../locales/translate.ts'
import {
  brandContentLanguageSetting,
  type ContentLanguage,
  normalizeContentLanguage,
  resolveContentLanguage,
} from '../../models/language/content-language.ts'
import type { AppState, OpenDraft } from './app-types.ts'

/** The language of the open draft, or the one chosen for the slideshow that is about to be made. */
export function chosenLanguage({ draftLanguage, runLanguage }: OpenDraft): ContentLanguage | null {
  return normalizeContentLanguage(draftLanguage) ?? normalizeContentLanguage(runLanguage)
}

export function brandFacts(
  form: BrandForm | null,
  chosen: ContentLanguage | null,
  locale: string,
): BrandFacts {
  const contentLanguage = brandContentLanguageSetting(form, locale)
  const brandLanguage = resolveContentLanguage({ setting: contentLanguage, uiLocale: locale })
  return { ...form, contentLanguage, brandLanguage, language: chosen ?? brandLanguage }
}

/** The brand as new texts for the open draft name it. The draft itself keeps the name that it was made under. */
export function draftBrand({ brandForm, draft }: AppState): BrandFacts & { brand: string } {
  const facts = brandFacts(brandForm, chosenLanguage(draft), getCurrentLocale())
  return { ...facts, brand: facts.brand || draft.brand || '' }
}
