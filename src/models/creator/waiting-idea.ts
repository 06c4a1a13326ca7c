import { isRecord } from '../core/json.ts'
import { normalizeTemplateReference, type TemplateReference } from '../drafts/template-reference.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../language/content-language.ts'
import { clampSlideCount, IDEA_MAX_LENGTH, validateIdea } from './creation-wishes.ts'
import { type CreatorOptions, normalizeCreatorOptions } from './creator-looks.ts'
import { normalizeHookStyle } from './series.ts'

/** What a new slideshow is to be about and to look like. It was chosen on the way, and waits for the computer. */
export interface WaitingIdea {
  /** Its sender's, so that an idea that is sent twice waits once. */
  id: string
  topic: string
  format: string
  creatorOptions: CreatorOptions
  slideCount: number
  generateImages: boolean
  hookStyle: string | null
  template: TemplateReference | null
  /** The one that its sender read there: without a choice, each device follows its own. */
  language: ContentLanguage | null
}

/** Null where there is no idea. */
export function normalizeWaitingIdea(value: unknown): WaitingIdea | null {
  if (!isRecord(value) || !/^[\w-]{1,80}$/.test(String(value.id)) || !validateIdea(value.topic).ok)
    return null
  return {
    id: String(value.id),
    topic: String(value.topic).slice(0, IDEA_MAX_LENGTH),
    format: String(value.format ?? '').slice(0, 80),
    creatorOptions: normalizeCreatorOptions(value.creatorOptions),
    slideCount: clampSlideCount(value.slideCount, true),
    generateImages: value.generateImages !== false,
    hookStyle: normalizeHookStyle(value.hookStyle) ?? null,
    template: normalizeTemplateReference(value.template),
    language: normalizeContentLanguage(value.language),
  }
}
