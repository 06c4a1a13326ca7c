import { AppError } from '../../src/models/core/app-error.ts'
import type { PublicFetch } from '../core/public-fetch.ts'

const LONGEST_TEXT = 10_000
const SHORTEST_TEXT = 60
const limits = {
  accept: 'text/html,text/plain',
  contentType: /^text\/(html|plain)\b/i,
  maxBytes: 512_000,
  timeoutMs: 15_000,
}
const entities: Readonly<Record<string, string>> = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&quot;': '"',
  '&lt;': '<',
  '&gt;': '>',
}

export interface ProductPage {
  url: string
  text: string
  fetchedAt: string
  scope: 'public-page-text-only'
}

/** What a campaign is about: a name with a few words, or the address of a page to read. */
export function isWebsite(product: string): boolean {
  return /^https?:\/\//i.test(product) || /^[a-z0-9][a-z0-9.-]*\.[a-z]{2,}(\/\S*)?$/i.test(product)
}

/** The words of a public page. */
export async function readProductPage(product: string, fetchPublic: PublicFetch): Promise<ProductPage> {
  const address = /^https?:\/\//i.test(product) ? product : `https://${product}`
  const { url, bytes } = await fetchPublic(address, limits)
  const text = bytes
    .toString('utf8')
    .replace(/<(script|style|noscript)\b[\s\S]*?<\/\1\s*>/gi, ' ')
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(nbsp|amp|quot|lt|gt);/g, (entity) => entities[entity] ?? ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST_TEXT)
  if (text.length < SHORTEST_TEXT) {
    throw new AppError(
      'Zu wenig öffentlich lesbarer Produkttext. Gib den App-Namen mit einer kurzen Beschreibung ein.',
    )
  }
  return { url, text, fetchedAt: new Date().toISOString(), scope: 'public-page-text-only' }
}
