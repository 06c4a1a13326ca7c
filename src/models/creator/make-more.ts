import { isRecord, type JsonRecord } from '../core/json.ts'
import { creatorFormatValues } from './creator-formats.ts'
import type { HookStyleId } from './series.ts'

export interface MakeMoreSource {
  draft?: { readonly creatorOptions?: unknown; readonly format?: unknown; readonly slides?: unknown } | null
  /** The id of the post's look. */
  look?: unknown
  /** How the post's hook was classified by the results. */
  hookKind?: unknown
  format?: unknown
}

export interface MakeMoreDefaults {
  creatorOptions: JsonRecord | null
  format: string | null
  slideCount: number | null
  hookStyle: HookStyleId | null
}

/** What a new brief takes over from a post that did well. */
export function makeMoreDefaults({ draft, look, hookKind, format }: MakeMoreSource = {}): MakeMoreDefaults {
  const ownOptions = draft?.creatorOptions
  const wantedFormat = String(draft?.format || format || '').trim()
  const slides = draft?.slides
  return {
    creatorOptions: isRecord(ownOptions)
      ? ownOptions
      : typeof look === 'string' && look
        ? { style: look }
        : null,
    format: creatorFormatValues.includes(wantedFormat) ? wantedFormat : null,
    slideCount: Array.isArray(slides) && slides.length > 0 ? slides.length : null,
    hookStyle: hookKind === 'question' || hookKind === 'statement' ? hookKind : null,
  }
}
