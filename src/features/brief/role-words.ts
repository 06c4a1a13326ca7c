import type { TextValues } from '../../locales/translate.ts'
import { DEFAULT_CREATOR_FORMAT } from '../../models/creator/creation-wishes.ts'
import { creatorFormatParent } from '../../models/creator/creator-formats.ts'
import { formatGuide } from '../../models/creator/format-guides.ts'

export interface RoleWord {
  /** German. */
  word: string
  /** Counts the slides of one kind. */
  n?: number
}

const withoutNumber = (role: string) => role.replace(/\s+\d+$/, '')

/** What every slide of a format is for, in a word. */
export function roleWords(format: string, slideCount = 6): RoleWord[] {
  const guide =
    formatGuide(format) ?? formatGuide(creatorFormatParent(format)) ?? formatGuide(DEFAULT_CREATOR_FORMAT)
  const roles = guide?.roles ?? []
  const total = Math.max(2, Math.round(slideCount) || 6)
  const middle = roles.slice(1, -1).filter((role) => role !== '…')
  const stems = middle.map(withoutNumber)
  const isNumbered =
    roles.includes('…') ||
    new Set(stems).size < stems.length ||
    stems.some((stem, index) => stem !== middle[index])
  const places = total - 2
  const inner = Array.from({ length: places }, (_, place): RoleWord => {
    if (isNumbered) return { word: stems[0] ?? 'Inhalt', n: place + 1 }
    const index = Math.min(middle.length - 1, Math.floor((place * middle.length) / places))
    return { word: middle[index] ?? 'Inhalt' }
  })
  return [{ word: roles[0] ?? '' }, ...inner, { word: roles.at(-1) ?? '' }]
}

export function roleWordText(
  { word, n }: RoleWord,
  t: (german: string, values?: TextValues) => string,
): string {
  return n === undefined ? t(word) : `${t(word)} ${n}`
}
