import type { JsonRecord } from '../core/json.ts'
import { sha256Hex } from '../core/sha256.ts'

/** Changes with everything that is stored of a draft but when it was saved; empty for a draft that is gone. */
export function draftDigest(draft: object | null | undefined): string {
  if (!draft) return ''
  const { updatedAt: _time, saves: _names, ...content } = draft as JsonRecord
  return sha256Hex(JSON.stringify(content))
}
