/** Letters with their accents and vowel signs, digits or underscores of any script; anything else ends a hashtag. */
export const HASHTAG_LETTER = String.raw`(?:[\p{L}_]\p{M}*|\p{N})`
export const HASHTAG = new RegExp(`#${HASHTAG_LETTER}+`, 'gu')

/** "Kund:innen" as one word, "KundInnen": a hashtag would end at the sign. */
export function joinGenderedWords(text: string): string {
  return text.replace(/(?<=\p{L})(?:[:*(]|\/-|\/(?=innen))i(?=n(?:nen)?(?!\p{L}))/gu, 'I')
}

/** Two hashtags are the same when their keys are equal. */
export function hashtagKey(hashtag: string): string {
  return hashtag.normalize().toLocaleLowerCase('de')
}

/** The hashtags of a text as written, repeated ones included. */
export function hashtagsIn(text: string): string[] {
  return text.match(HASHTAG) ?? []
}

/** Of hashtags that are the same, the one written first. */
export function distinctHashtags(hashtags: readonly string[]): string[] {
  const byKey = new Map<string, string>()
  for (const hashtag of hashtags) {
    const key = hashtagKey(hashtag)
    if (!byKey.has(key)) byKey.set(key, hashtag)
  }
  return [...byKey.values()]
}
