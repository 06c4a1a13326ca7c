import { historyPosition, replaceHash } from '../../clients/page-history.ts'
import { parseWebAddress } from '../../models/core/web-address.ts'

const PAGES = ['about', 'privacy', 'terms', 'help'] as const
export type AboutPage = (typeof PAGES)[number]

/** Null where this release offers none. */
export type ProductLinks = Partial<Record<'support' | 'privacy' | 'terms', string | null>>

export const isAboutPage = (section: string): section is AboutPage =>
  (PAGES as readonly string[]).includes(section)

const addressOf = (page: AboutPage) => `settings?section=${page}`

/** The place in the history that a text was opened from. */
let openedFrom: number | null = null

/** Opens one of the texts, from which "Back" leads here again. */
export function openAboutPage(page: AboutPage): void {
  replaceHash(addressOf('about'))
  openedFrom = historyPosition().index
  location.hash = addressOf(page)
}

export function leaveAboutPage(): void {
  if (historyPosition().index - 1 === openedFrom) history.back()
  else replaceHash(addressOf('about'))
}

/** Empty for anything but an https address. */
export function safeLinkAddress(value: unknown): string {
  const address = parseWebAddress(String(value ?? ''))
  return address?.protocol === 'https:' ? address.href : ''
}
