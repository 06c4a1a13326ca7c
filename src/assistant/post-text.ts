import { apiRequest } from '../clients/json-request.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'

// The descriptions that go out with a slideshow's next post are kept apart from its slides.

const pathOf = (draftId: unknown) => `drafts/${textForm(draftId)}/publish-copy`

/** The descriptions as the assistant reads them; nothing where there are none yet. */
export async function describePostText(draftId: unknown): Promise<JsonRecord> {
  if (!draftId) return {}
  const { publishCopy } = await apiRequest(pathOf(draftId)).catch((): JsonRecord => ({}))
  if (!publishCopy) return {}
  const { tiktok, instagram } = recordOf(publishCopy)
  return { caption: tiktok, ...(instagram !== tiktok && { instagramCaption: instagram }) }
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
  return { before: textForm(tiktok || instagram), typed: [...new Set(typed)].join(' · ') }
}
