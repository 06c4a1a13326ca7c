import { replaceHash } from '../../clients/page-history.ts'
import { parseWebAddress } from '../../models/core/web-address.ts'

const PAGES = ['about', 'privacy', 'terms', 'help'] as const
export type AboutPage = (typeof PAGES)[number]

/** Null where this release offers none. */
export type ProductLinks = Partial<Record<'support' | 'privacy' | 'terms', string | null>>

export const isAboutPage = (section: string): section is AboutPage =>
  (PAGES as readonly string[]).includes(section)

export const showAboutPage = (page: AboutPage): void => replaceHash(`settings?section=${page}`)

/** Empty for anything but an https address. */
export function safeLinkAddress(value: unknown): string {
  const address = parseWebAddress(String(value ?? ''))
  return address?.protocol === 'https:' ? address.href : ''
}
