import { graphemesOf } from './graphemes.ts'

/** At most `limit` UTF-16 code units from the start, never ending inside an emoji or other joined character. */
export function clipText(text: string, limit: number): string {
  if (text.length <= limit) return text
  const cut = graphemesOf(text).containing(limit)?.index ?? limit
  return text.slice(0, cut)
}
