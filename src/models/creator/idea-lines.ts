import { latePattern, type Test } from '../core/late-pattern.ts'

export type Line = readonly [title: string, body: string]

export interface SubjectLines {
  readonly de: readonly [Line, Line, Line, Line]
  readonly en: readonly [Line, Line, Line, Line]
}

export interface IdeaLines extends SubjectLines {
  /** What the last slide wants: lines to keep are saved, questions answered, and a brand visited. */
  readonly ends?: 'reply' | 'visit'
  /** Starter photos of one kind, the cover's first. */
  readonly photos: readonly string[]
}

/** The beginning of a word; `~` ends one that is too short to be only a beginning. */
export function about(words: string): Test {
  return latePattern(() => {
    const list = words.trim().split(/\s+/).join('|').replaceAll('~', '(?![\\p{L}])')
    return new RegExp(`(?<![\\p{L}])(?:${list})`, 'iu')
  })
}

export const photos = (names: string): string[] => names.split(' ').map((name) => `${name}.jpg`)
