import { oneLine } from '../core/text.ts'
import { plainText } from '../slide/text-spans.ts'

export const BACKGROUND_ONLY =
  'Original portrait 9:16 background only. NO lettering, captions, logos or interface.'
/** The last part of a creation's image idea. All before it is the look of its slideshow. */
export const SCENE = 'Scene: '

/** The image idea of a slide that says something else now. One that its person wrote stays as it is. */
export function withSceneOf({ title, body }: { title: string; body: string }, idea: string): string {
  const at = idea.indexOf(SCENE)
  if (at < 0 || !idea.startsWith(BACKGROUND_ONLY)) return idea
  const words = [title, body].map((text) => oneLine(plainText(text))).filter(Boolean)
  return words.length > 0 ? idea.slice(0, at) + SCENE + words.join(' – ') : idea
}
