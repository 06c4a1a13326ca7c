import { parseWebAddress } from '../../models/core/web-address.ts'
import { leaveFor, openWithin } from './settings-section.ts'

const PAGES = ['about', 'privacy', 'terms', 'help'] as const
export type AboutPage = (typeof PAGES)[number]

/** Null where this release offers none. */
export type ProductLinks = Partial<Record<'support' | 'privacy' | 'terms', string | null>>

export const isAboutPage = (section: string): section is AboutPage =>
  (PAGES as readonly string[]).includes(section)

/** Opens one of the texts, from which "Back" leads here again. */
export const openAboutPage = (page: AboutPage): void => openWithin('about', page)

export const leaveAboutPage = (): void => leaveFor('about')

/** Empty for anything but an https address. */
export function safeLinkAddress(value: unknown): string {
  const address = parseWebAddress(String(value ?? ''))
  return address?.protocol === 'https:' ? address.href : ''
}
