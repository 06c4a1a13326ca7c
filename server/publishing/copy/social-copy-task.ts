import { EARLIER_TOPIC } from '../../../src/models/ai/earlier-topic.ts'
import type { AiRequest, DescribedAiTask } from '../../../src/models/ai/structured-task.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { HASHTAG_LETTER } from '../../../src/models/core/hashtags.ts'
import { type JsonRecord, listOf, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import {
  contentHashtagInstruction,
  contentLanguageInstruction,
  contentLanguageLocale,
  contentLanguageName,
  normalizeContentLanguage,
} from '../../../src/models/language/content-language.ts'
import { SLIDESHOW_CHANNELS } from '../../../src/models/publishing/channel-capabilities.ts'
import { BAIT_FOR_PROMPTS, hasEngagementBait } from '../../../src/models/publishing/post-text-rules.ts'
import { validateHashtags } from './hashtag-evidence.ts'
import { type PublicationTexts, validateMetadata } from './social-copy.ts'

export const SOCIAL_COPY_TASK = 'social-copy'

interface PlatformCopy {
  title: string
  description: string
  hashtags: string[]
}

/** What the AI wrote for both platforms, checked. */
export type SocialCopy = PublicationTexts & {
  instagram: PlatformCopy
  tiktok: PlatformCopy
  rationale: string
}

/** Writes captions, titles and hashtags for a finished slideshow. */
export const socialCopyTask: DescribedAiTask = {
  describe: socialCopyPrompt,
  schema: () => {
    const platform = {
      type: 'object',
      properties: {
        title: { type: 'string', minLength: 15, maxLength: 70 },
        description: { type: 'string', minLength: 60, maxLength: 300 },
        hashtags: { type: 'array', minItems: 2, maxItems: 5, items: { type: 'string' } },
      },
      required: ['title', 'description', 'hashtags'],
      additionalProperties: false,
    }
    const copy = {
      type: 'object',
      properties: { instagram: platform, tiktok: platform, rationale: { type: 'string' } },
      required: ['instagram', 'tiktok', 'rationale'],
      additionalProperties: false,
    }
    return { type: 'object', properties: { copy }, required: ['copy'], additionalProperties: false }
  },
  validate(answer, request) {
    const { copy } = recordOf(answer)
    try {
      return { ...validateSocialCopy(copy ?? answer, observedTags(request)) }
    } catch (cause) {
      // Whoever reads what is wrong with it would look for that in their own texts. The AI still hears it.
      throw new AppError('Die KI hat unvollständige Beitragstexte geliefert.', { cause })
    }
  },
}

/** The hashtags to choose from; fewer than two are no choice. */
function observedTags(request: AiRequest): string[] {
  const allowlist = listOf(recordOf(request.hashtagEvidence).allowlist).map(textForm)
  return allowlist.length >= 2 ? allowlist : []
}

function socialCopyPrompt(request: AiRequest): string {
  const language = normalizeContentLanguage(request.language) ?? 'de'
  const observed = observedTags(request)
  return [
    contentLanguageInstruction(language),
    contentHashtagInstruction(language),
    `Write original social captions in ${contentLanguageName(language)} for these finished slides. Dates and numbers follow ${contentLanguageLocale(language)}.`,
    'Return JSON: {"copy":{"instagram":{"title":"","description":"","hashtags":["#tag"]},"tiktok":{"title":"","description":"","hashtags":["#tag"]},"rationale":""}}.',
    'Each title has 15 to 70 characters, without hashtags, line breaks, a date, any number from 2000 to 2099 or the word viral. Each description has 60 to 300 characters and gives useful context, not a transcript. Each hashtag list has 2 to 5 distinct relevant tags that start with "#" and hold 2 to 30 letters, numbers and underscores only. No hashtags inside title or description. Instagram and TikTok differ naturally. The rationale is one short editorial sentence.',
    `Titles and descriptions never hold the sign "#", not even in "#1". ${BAIT_FOR_PROMPTS}`,
    EARLIER_TOPIC,
    'Use only the supplied content and verified brand facts: no bait, no invented claims, no promises of trends.',
    observed.length > 0
      ? `Choose tags only from this observed list: ${JSON.stringify(observed)}.`
      : 'There are no researched tags: suggest ordinary descriptive topical tags, and never call them researched, trending or proven.',
  ].join(' ')
}

export function validateSocialCopy(answer: unknown, observed: readonly string[] = []): SocialCopy {
  const { instagram, tiktok, rationale } = recordOf(answer)
  const copy = {
    instagram: readPlatform(recordOf(instagram)),
    tiktok: readPlatform(recordOf(tiktok)),
  }
  for (const channel of SLIDESHOW_CHANNELS) {
    if (observed.length === 0) break
    const { hashtags } = copy[channel]
    const check = validateHashtags(hashtags, { allowlist: observed })
    if (!check.valid || check.hashtags.length !== hashtags.length) {
      throw new AppError(`${channel}: Hashtags müssen aus dem beobachteten Evidenz-Pool stammen.`)
    }
  }
  const tagsOf = ({ hashtags }: PlatformCopy) => hashtags.join(' ')
  const texts = validateMetadata({
    captions: {
      instagram: [copy.instagram.title, copy.instagram.description, tagsOf(copy.instagram)].join('\n\n'),
      tiktok: [copy.tiktok.description, tagsOf(copy.tiktok)].join('\n\n'),
    },
    tiktokTitle: copy.tiktok.title,
  })
  if (texts.captions.instagram === texts.captions.tiktok) {
    throw new AppError('Plattform-Texte müssen getrennt formuliert sein.')
  }
  return { ...copy, ...texts, rationale: textForm(rationale).slice(0, 1000) }
}

const SUGGESTED_HASHTAG = new RegExp(`^#${HASHTAG_LETTER}{2,30}$`, 'u')

function readPlatform({ title, description, hashtags }: JsonRecord): PlatformCopy {
  if (!Array.isArray(hashtags) || hashtags.length < 2 || hashtags.length > 5) {
    throw new AppError(
      'Die generierten Texte brauchen 2–5 unterschiedliche, zum Inhalt passende Hashtags je Plattform.',
    )
  }
  if (typeof title !== 'string' || typeof description !== 'string') {
    throw new AppError('Codex lieferte keine vollständigen Plattform-Texte.')
  }
  const platform = { title: title.trim(), description: description.trim(), hashtags: hashtags.map(textForm) }
  const isTitle =
    platform.title.length >= 10 && platform.title.length <= 80 && !/[#\r\n]/.test(platform.title)
  const isHonest = !hasEngagementBait(title) && !hasEngagementBait(description)
  if (!isTitle || description.includes('#') || !isHonest) {
    throw new AppError('Titel oder Beschreibung enthalten ungeeignete Angaben.')
  }
  if (!platform.hashtags.every((tag) => SUGGESTED_HASHTAG.test(tag))) {
    throw new AppError('Ungültige Hashtags.')
  }
  return platform
}
