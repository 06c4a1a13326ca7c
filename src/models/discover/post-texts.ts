import { HASHTAG } from '../core/hashtags.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { foldText, textForm } from '../core/text.ts'

// The words of a captured post, as the rules of Discover read them.

/** The form in which word rules match: small letters without accents, and "ss" for "ß". */
export function foldedWords(value: unknown): string {
  return foldText(textForm(value)).replaceAll('ß', 'ss')
}

/** What an AI once found out about the post. */
export function analysisOf(post: JsonRecord): JsonRecord {
  return recordOf([post.analysis, post.breakdown, post.blueprint].find(isRecord))
}

/** What this computer read from the post's first slide. */
export function onDeviceLabelsOf(post: JsonRecord): JsonRecord {
  return recordOf(post.onDeviceLabels)
}

function firstSlideText(post: JsonRecord): string {
  const [slide] = recordsOf(analysisOf(post).slides)
  return textForm(recordOf(slide?.content).visibleText) || textForm(onDeviceLabelsOf(post).slideText)
}

/** The first line that a viewer reads, folded. */
export function hookText(post: JsonRecord): string {
  const [slide] = recordsOf(analysisOf(post).slides)
  const shown =
    textForm(recordOf(slide?.content).visibleText) ||
    textForm(analysisOf(post).hookText) ||
    textForm(onDeviceLabelsOf(post).slideText)
  const line = shown || textForm(post.title || post.caption).replace(HASHTAG, ' ')
  return foldedWords(line.trim().split(/\r?\n/, 1)[0]!.replace(/\s+/g, ' ').trim())
}

/** All words of a post, folded. */
export function fullText(post: JsonRecord): string {
  const hashtags = listOf(post.hashtags ?? recordOf(post.raw).hashtags)
  const parts = [firstSlideText(post), post.title, post.caption, ...hashtags].map(textForm)
  return foldedWords(parts.filter(Boolean).join(' \n '))
}
