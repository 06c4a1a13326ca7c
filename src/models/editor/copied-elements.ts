import { isRecord, type JsonRecord } from '../core/json.ts'

/** Elements on their way to a slide, also through the system's clipboard. */
export interface ElementPayload {
  marker: typeof ELEMENT_CLIPBOARD_MARKER
  slideIndex: number
  items: JsonRecord[]
}

export const ELEMENT_CLIPBOARD_MARKER = 'radarez/elements@1'

export function parseElementsPayload(text: string): ElementPayload | null {
  if (!text.includes(ELEMENT_CLIPBOARD_MARKER)) return null
  try {
    const payload: unknown = JSON.parse(text)
    if (!isRecord(payload) || payload.marker !== ELEMENT_CLIPBOARD_MARKER || !Array.isArray(payload.items)) {
      return null
    }
    return { marker: ELEMENT_CLIPBOARD_MARKER, slideIndex: 0, items: payload.items.filter(isRecord) }
  } catch {
    return null
  }
}

/** What copied elements say, for whoever pastes them into a text. Null for anything else. */
export function wordsOfElements(text: string): string | null {
  const items = parseElementsPayload(text)?.items
  return items?.flatMap((item) => (typeof item.text === 'string' ? [item.text] : [])).join('\n') ?? null
}
