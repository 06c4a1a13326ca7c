import { isRecord, type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import {
  CAPTION_LIMITS,
  parseHashtags,
  SUGGESTED_HASHTAG_LIMIT,
  splitCaptionHashtags,
} from '../../../src/models/publishing/publication-copy.ts'
import { mixHashtags, youtubeTagsFor } from './copy-hashtags.ts'
import { type CopyTexts, cleanTitle } from './copy-texts.ts'

export const PUBLISH_COPY_FIELDS = ['title', 'instagram', 'tiktok', 'hashtags'] as const
export type CopyField = (typeof PUBLISH_COPY_FIELDS)[number]

/** One description may serve both channels: where it is too long for Instagram, its owner shortens it. */
const TEXT_LIMITS = { title: 150, instagram: CAPTION_LIMITS.tiktok, tiktok: CAPTION_LIMITS.tiktok }

/** A draft's post texts, ready whenever it is published. What a person typed is marked and stays. */
export type PublishCopy = CopyTexts & {
  youtubeTags: string[]
  language: string
  /** Of the draft's texts that the copy belongs to. */
  fingerprint: string
  generatedAt: string | null
  source: 'user' | 'auto'
  edited: Partial<Record<CopyField, true>>
}

export function isFilled(copy: Partial<CopyTexts> | null | undefined, field: CopyField): boolean {
  const value = copy?.[field]
  return Array.isArray(value) ? value.length > 0 : Boolean(value?.trim())
}

/** Stored copy of any age, put into its form. Null for anything that is none. */
export function normalizePublishCopy(value: unknown): PublishCopy | null {
  if (!isRecord(value)) return null
  const marks = recordOf(value.edited)
  const edited = Object.fromEntries(
    PUBLISH_COPY_FIELDS.filter((field) => marks[field] === true).map((field) => [field, true]),
  )
  const text = (field: 'title' | 'instagram' | 'tiktok') =>
    textForm(value[field]).slice(0, TEXT_LIMITS[field])
  return {
    title: text('title'),
    instagram: text('instagram'),
    tiktok: text('tiktok'),
    hashtags: Array.isArray(value.hashtags) ? parseHashtags(value.hashtags) : [],
    youtubeTags: Array.isArray(value.youtubeTags)
      ? value.youtubeTags
          .map((tag) => textForm(tag).trim())
          .filter(Boolean)
          .slice(0, 30)
      : [],
    language: textForm(value.language),
    fingerprint: textForm(value.fingerprint),
    generatedAt: typeof value.generatedAt === 'string' ? value.generatedAt : null,
    source: Object.keys(edited).length > 0 ? 'user' : 'auto',
    edited,
  }
}

/** The parts of what the AI wrote for both platforms. */
export function publishCopyFromSocialCopy(result: JsonRecord): CopyTexts {
  const instagram = recordOf(result.instagram)
  const tiktok = recordOf(result.tiktok)
  const captions = recordOf(result.captions)
  const instagramCaption = splitCaptionHashtags(captions.instagram)
  const tiktokCaption = splitCaptionHashtags(captions.tiktok)
  const whole = [instagram.title, instagram.description].map((part) => textForm(part).trim()).filter(Boolean)
  return {
    title: cleanTitle(result.tiktokTitle || tiktok.title),
    instagram: whole.join('\n\n') || instagramCaption.body,
    tiktok: textForm(tiktok.description).trim() || tiktokCaption.body,
    hashtags: mixHashtags([
      tiktok.hashtags,
      instagram.hashtags,
      tiktokCaption.hashtags,
      instagramCaption.hashtags,
    ]),
  }
}

interface MergeOptions {
  fields?: readonly CopyField[]
  /** Takes the place of what a person typed, too. */
  force?: boolean
  language?: string
  fingerprint?: string
  generatedAt?: string | null
  topic?: unknown
  brand?: unknown
}

/** New texts beside those that a person typed. An empty one never takes a filled one's place. */
export function mergePublishCopy(
  current: unknown,
  generated: CopyTexts,
  {
    fields = PUBLISH_COPY_FIELDS,
    force = false,
    language = '',
    fingerprint = '',
    generatedAt = null,
    topic = '',
    brand = '',
  }: MergeOptions = {},
): PublishCopy {
  const copy = normalizePublishCopy(recordOf(current))!
  for (const field of fields) {
    if (copy.edited[field] && !force) continue
    if (!isFilled(generated, field)) continue
    if (field === 'hashtags') {
      copy.hashtags = parseHashtags(generated.hashtags).slice(0, SUGGESTED_HASHTAG_LIMIT)
    } else copy[field] = generated[field].trim()
    delete copy.edited[field]
  }
  const youtubeTags = youtubeTagsFor({ hashtags: copy.hashtags, topic, brand })
  return normalizePublishCopy({ ...copy, youtubeTags, language, fingerprint, generatedAt })!
}

/** What a person typed, as it stands, blanks included. */
export function applyPublishCopyEdit(
  current: unknown,
  edit: JsonRecord,
  { language, fingerprint }: { language: string; fingerprint: string },
): PublishCopy {
  const copy = normalizePublishCopy(current) ?? normalizePublishCopy({ language, fingerprint })!
  const changes: JsonRecord = {}
  for (const field of PUBLISH_COPY_FIELDS) {
    if (!(field in edit)) continue
    changes[field] = field === 'hashtags' ? parseHashtags(edit.hashtags) : textForm(edit[field])
    copy.edited[field] = true
  }
  return normalizePublishCopy({ ...copy, ...changes })!
}
