import {
  distinctHashtags,
  HASHTAG,
  HASHTAG_LETTER,
  hashtagKey,
  hashtagsIn,
  joinGenderedWords,
} from '../core/hashtags.ts'
import { isRecord, recordOf } from '../core/json.ts'
import { sha256Hex } from '../core/sha256.ts'
import { textForm } from '../core/text.ts'
import { plainText } from '../slide/text-spans.ts'
import { CHANNEL_CAPABILITIES, captionLimits } from './channel-capabilities.ts'

// The texts of a publication: what the panel composes and the service checks follows the same rules.

const { tiktok } = CHANNEL_CAPABILITIES

export const CAPTION_LIMITS = captionLimits()
export const CAPTION_MIN_LENGTH = tiktok.caption.min
const HASHTAG_LIMIT = tiktok.hashtags.max
/** Automatic copy suggests no more; a person may type up to `HASHTAG_LIMIT`. */
export const SUGGESTED_HASHTAG_LIMIT = 5
export const TITLE_MIN_LENGTH = tiktok.title.min
export const TITLE_MAX_LENGTH = tiktok.title.max

/** How lists and requests name the account-window channels. They are posted to in the order of `SLIDESHOW_CHANNELS`. */
export const PUBLICATION_ORDER = Object.freeze(['tiktok', 'instagram'] as const)

export const AI_CAPTION_DISCLOSURE = 'Images AI-generated.'
/** Captions reviewed with the earlier German line still carry the notice. */
export const AI_CAPTION_DISCLOSURES: readonly string[] = Object.freeze([
  AI_CAPTION_DISCLOSURE,
  'Bilder KI-generiert.',
])

/** Part of the reviewed content: a new revision makes every stored copy out of date. */
export const SOCIAL_COPY_POLICY_REVISION = 'topical-or-observed-hashtags-v5'

/** Caption text without repeated hashtags and the gaps they leave. */
export function uniqueCaptionHashtags(value: unknown): string {
  const seen = new Set<string>()
  return textForm(value)
    .replace(HASHTAG, (hashtag) => {
      const key = hashtagKey(hashtag)
      if (seen.has(key)) return ''
      seen.add(key)
      return hashtag
    })
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/[ \t]+\n/g, '\n')
    .trim()
}

const SENTENCE_GOES_ON = /^[^\P{P}#]*(?:[ \t]*[\p{L}\p{N}]|[.!?…][^\P{P}#]*(?:\s|$))/u
/** Behind another hashtag stands a list of them. */
const BEHIND_WORD = /(?:^|[\n\p{Ps}\p{Pi}\p{Pf}]|(?<![ \t]|#[^\s.!?:…]*)[ \t]+)$/u

/** A hashtag that repeats within a sentence is one of its words: it stays, without its mark. */
export function keepRepeatedWords(text: string): string {
  const seen = new Set<string>()
  return text.replace(HASHTAG, (hashtag, at: number) => {
    const key = hashtagKey(hashtag)
    const isNew = !seen.has(key)
    seen.add(key)
    const isWord =
      BEHIND_WORD.test(text.slice(0, at)) && SENTENCE_GOES_ON.test(text.slice(at + hashtag.length))
    return isNew || !isWord ? hashtag : hashtag.slice(1)
  })
}

const TYPED_WORD = new RegExp(`${HASHTAG_LETTER}{2,60}`, 'gu')

/** Distinct hashtags from what a person typed; plain words become hashtags too. */
export function parseHashtags(value: unknown): string[] {
  const text = Array.isArray(value) ? value.map(textForm).join(' ') : textForm(value)
  // Names of files, and texts from PDFs, come with accents as letters of their own.
  const words = joinGenderedWords(text.normalize('NFC')).match(TYPED_WORD) ?? []
  return distinctHashtags(words.map((word) => `#${word}`)).slice(0, HASHTAG_LIMIT)
}

const HASHTAG_LINE = new RegExp(String.raw`^\s*(?:${HASHTAG.source}[\s,]*)+$`, 'u')

/** Takes the lines of hashtags off the end of a caption. */
export function splitCaptionHashtags(caption: unknown): { body: string; hashtags: string[] } {
  const lines = textForm(caption).replace(/\r\n?/g, '\n').split('\n')
  const last = lines.findLastIndex((line) => line.trim() !== '' && !HASHTAG_LINE.test(line))
  return {
    body: lines
      .slice(0, last + 1)
      .join('\n')
      .trim(),
    hashtags: parseHashtags(lines.slice(last + 1).flatMap(hashtagsIn)),
  }
}

/** One channel's caption: the text, a blank line, and the hashtags that the text doesn't hold yet. */
export function composeCaption(body: unknown, hashtags: unknown = []): string {
  const text = uniqueCaptionHashtags(keepRepeatedWords(textForm(body)))
  const written = new Set(hashtagsIn(text).map(hashtagKey))
  const added = parseHashtags(hashtags).filter((hashtag) => !written.has(hashtagKey(hashtag)))
  return [text, added.join(' ')].filter(Boolean).join('\n\n')
}

export interface PublishCopyView {
  publishCopy: {
    title: string
    instagram: string
    tiktok: string
    hashtags: string[]
    youtubeTags: string[]
    source: 'auto' | 'user'
    edited: Record<string, boolean>
  } | null
  status: string
  pending: boolean
  /** New texts are on their way, since the slides say something else by now. */
  outdated?: boolean
  /** A person typed some of it for slides that said something else. */
  typedEarlier?: boolean
  engine: 'ai' | null
  musicPreference?: unknown
  /** Which panel wrote each text last. */
  writers?: Readonly<Record<string, string>>
}

/** Shows copy that was written before channels had fields of their own. */
export function legacyPublishCopyView(copy: unknown): PublishCopyView {
  if (!isRecord(copy)) return { publishCopy: null, status: 'idle', pending: false, engine: null }
  const captions = recordOf(copy.captions)
  const instagram = splitCaptionHashtags(captions.instagram)
  const tiktokCopy = splitCaptionHashtags(captions.tiktok)
  return {
    publishCopy: {
      title: textForm(copy.tiktokTitle),
      instagram: instagram.body,
      tiktok: tiktokCopy.body,
      hashtags: parseHashtags([...tiktokCopy.hashtags, ...instagram.hashtags]).slice(
        0,
        SUGGESTED_HASHTAG_LIMIT,
      ),
      youtubeTags: [],
      source: 'auto',
      edited: {},
    },
    status: 'ready',
    pending: false,
    engine: 'ai',
    musicPreference: copy.musicPreference || copy.music || null,
  }
}

/** The fields of a draft that its captions and titles are written from. */
export interface CopySource {
  title?: unknown
  brand?: unknown
  language?: unknown
  format?: unknown
  source?: { readonly sourceMetadata?: unknown } | null
  sourceMetadata?: unknown
  slides: readonly { readonly title?: unknown; readonly body?: unknown }[]
}

/** The canonical text of these fields. Colour, images and layers are no part of it. */
export function copySourceContent(draft: CopySource): string {
  return JSON.stringify({
    policyRevision: SOCIAL_COPY_POLICY_REVISION,
    title: plainText(draft.title),
    brand: draft.brand,
    language: draft.language,
    format: draft.format,
    sourceMetadata: draft.source?.sourceMetadata || draft.sourceMetadata || null,
    slides: draft.slides.map(({ title, body }) => ({ title: plainText(title), body: plainText(body) })),
  })
}

/** Binds reviewed copy to the very text it was reviewed for. */
export function copySourceHash(draft: CopySource): string {
  return sha256Hex(copySourceContent(draft))
}

/** The hash that the interface sends with the reviewed copy; the service compares it with its own. */
export async function reviewedCopyHash(draft: CopySource): Promise<string> {
  return copySourceHash(draft)
}
