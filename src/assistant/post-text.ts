import { apiRequest } from '../clients/json-request.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'

// The descriptions that go out with a slideshow's next post are kept apart from its slides.

const pathOf = (draftId: unknown) => `drafts/${textForm(draftId)}/publish-copy`

/** One text, or each channel's where they differ: their person means the one that they post to. */
const captionOf = ({ tiktok, instagram }: JsonRecord) =>
  tiktok === instagram ? tiktok : { tiktok, instagram }

/** What goes out, for the assistant to read; nothing where there is no text yet. */
export async function describePostText(draftId: unknown): Promise<JsonRecord> {
  if (!draftId) return {}
  const { publishCopy } = await apiRequest(pathOf(draftId)).catch((): JsonRecord => ({}))
  return publishCopy ? { caption: captionOf(recordOf(publishCopy)) } : {}
}

/** Returns what stood there, and what of it its person had written; null where there was nothing. */
export async function writePostText(
  draftId: unknown,
  text: string,
): Promise<{ before: string; typed: string } | null> {
  if (!draftId) return null
  const { publishCopy } = await apiRequest(pathOf(draftId))
  await apiRequest(pathOf(draftId), { edit: { instagram: text, tiktok: text } })
  if (!publishCopy) return null
  const { edited, instagram, tiktok } = recordOf(publishCopy)
  const own = recordOf(edited)
  const typed = [own.tiktok && tiktok, own.instagram && instagram].filter(Boolean).map(textForm)
  return { before: JSON.stringify(captionOf({ instagram, tiktok })), typed: [...new Set(typed)].join(' · ') }
}
