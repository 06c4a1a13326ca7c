import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type PublicFetch, pageText } from '../core/public-fetch.ts'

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
  const page = await fetchPublic(address, limits)
  const text = pageText(page)
    // What is never closed goes on to the end, as in a browser. Looking for its end anew each time could take minutes.
    .replace(/<(script|style|noscript)\b[\s\S]*?(?:<\/\1\s*>|$)/gi, ' ')
    .replace(/<[a-z!/?][^>]*(?:>|$)/gi, ' ')
    .replace(/&(nbsp|amp|quot|lt|gt);/g, (entity) => entities[entity] ?? ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST_TEXT)
  if (text.length < SHORTEST_TEXT) {
    throw new AppError(
      'Zu wenig öffentlich lesbarer Produkttext. Gib den App-Namen mit einer kurzen Beschreibung ein.',
    )
  }
  return { url: page.url, text, fetchedAt: new Date().toISOString(), scope: 'public-page-text-only' }
}

const longest = { brand: 100, keyword: 150, benefit: 800, audience: 300, uncertainty: 800 }
export type CampaignBrief = Record<keyof typeof longest, string>

/** What an AI has made of the page: these texts, and nothing else that the page may have talked it into. */
export function readCampaignBrief(answer: unknown): CampaignBrief {
  const given = recordOf(answer)
  const text = (name: keyof typeof longest) => clipText(textForm(given[name]).trim(), longest[name])
  const [brand, keyword] = [text('brand'), text('keyword')]
  if (!brand || !keyword) throw new AppError('Kein gültiges Produkt-Briefing von Codex.')
  return {
    brand,
    keyword,
    benefit: text('benefit'),
    audience: text('audience'),
    uncertainty: text('uncertainty'),
  }
}
