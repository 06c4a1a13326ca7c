import { t } from '../../locales/translate.ts'
import { clipText } from '../core/clip-text.ts'
import { hashtagsIn } from '../core/hashtags.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'
import { oneLine, textForm, withoutTurns } from '../core/text.ts'
import { postIdOf } from './post-id.ts'

const placeholder = /^(?:gespeicherte referenz|saved reference|\.{1,3})$/i
const altText = /image posted[^“"]*[“"]([^”"]+)/i
const countLine = /^\s*[\d.,]+\s+Likes?,\s*[\d.,]+\s+Comments?\.?\s*/i
const ending = /erstellt von|created by|#/i
const everywhere = new Set([
  'fyp',
  'fypシ',
  'fypp',
  'viral',
  'foryou',
  'foryoupage',
  'like',
  'follow',
  'trending',
])

/** Two captures of one post have the same. */
export function discoveryKey(post: JsonRecord | null | undefined): string {
  return postIdOf(recordOf(post)) || textForm(post?.url)
}

/** What a captured post is called, in the language of the interface where it has no words of its own. */
export function discoveryCardTitle(post: JsonRecord | null | undefined): string {
  const { title, caption, handle } = recordOf(post)
  const given = textForm(title).trim()
  const source = given && !placeholder.test(given) ? given : textForm(caption).trim()
  const text = cleaned(altText.exec(source)?.[1] ?? source)
  if (text && !placeholder.test(text)) {
    return text.length > 100 ? `${clipText(text, 97).trimEnd()}…` : text
  }
  const tags = hashtagsIn(textForm(caption)).filter((tag) => !everywhere.has(tag.slice(1).toLowerCase()))
  if (tags.length > 0) return [...new Set(tags)].slice(0, 3).join(' · ')
  const creator = textForm(handle).replace(/^@/, '')
  return creator ? t('Slideshow von @{handle}', { handle: creator }) : t('Foto-Slideshow')
}

function cleaned(text: string): string {
  return oneLine(withoutTurns(text.replace(countLine, '').split(ending)[0] ?? ''))
}
