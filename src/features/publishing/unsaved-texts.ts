import { apiRequest } from '../../clients/json-request.ts'
import { openWindows, THIS_WINDOW } from '../../clients/open-windows.ts'
import { lastingFetch, scopedStorage } from '../../clients/workspace-scope.ts'
import { isTurnedDown } from '../../models/core/app-error.ts'
import { isRecord } from '../../models/core/json.ts'
import { type PublishCopyView, parseHashtags } from '../../models/publishing/publication-copy.ts'
import { LEGACY_WORKSPACE_ID } from '../../models/workspace/workspaces.ts'
import type { CopyField } from './compose-state.ts'

interface UnsavedText {
  text: string
  /** When it was typed. */
  at: number
}

type UnsavedTexts = Partial<Record<CopyField, UnsavedText & { keptBy?: string }>>

const KEY = 'radarez:unsaved-texts:'
const KEPT = new RegExp(`^${KEY}([^:]+)(?::workspace:(.+))?$`)
const SAVE_TIMEOUT_MS = 15_000

export const copyPath = (draftId: string) => `drafts/${encodeURIComponent(draftId)}/publish-copy`

/** A draft's texts that the service has yet to get: a phone may throw the page away before its connection is back. */
export function unsavedTexts(workspaceId: string, draftId: string) {
  const storage = scopedStorage(localStorage, workspaceId)
  const key = KEY + draftId

  function read(): UnsavedTexts {
    try {
      const texts = JSON.parse(storage.getItem(key) ?? '{}')
      return isRecord(texts) ? texts : {}
    } catch {
      return {}
    }
  }

  function write(texts: UnsavedTexts): void {
    try {
      if (Object.keys(texts).length > 0) storage.setItem(key, JSON.stringify(texts))
      else storage.removeItem(key)
    } catch {
      // This page still has them.
    }
  }

  return {
    read,
    keep: (field: CopyField, typed: UnsavedText) =>
      write({ ...read(), [field]: { ...typed, keptBy: THIS_WINDOW } }),
    /** The service has what was typed up to then. */
    drop(typedAt: Partial<Record<CopyField, number>>) {
      const left = Object.entries(read()).filter(([field, { at }]) => at > (typedAt[field as CopyField] ?? 0))
      write(Object.fromEntries(left))
    },
  }
}

interface TypedTexts {
  workspaceId: string
  draftId: string
  texts: Partial<Record<CopyField, string>>
  typedAt: Partial<Record<CopyField, number>>
  writer: string
}

/** What was held up doesn't take the place of what others have written since: the service hears how old it is. */
export function sendTexts({ workspaceId, draftId, texts, typedAt, writer }: TypedTexts) {
  const { hashtags } = texts
  const edit = { ...texts, ...(hashtags !== undefined && { hashtags: parseHashtags(hashtags) }) }
  const agesMs = Object.fromEntries(Object.entries(typedAt).map(([field, at]) => [field, Date.now() - at]))
  const road = { workspaceId, fetchImpl: lastingFetch, keepalive: true, timeoutMs: SAVE_TIMEOUT_MS }
  return apiRequest<PublishCopyView>(copyPath(draftId), { edit, writer, agesMs }, road)
}

/** Hands over what was typed in windows that have gone: other devices go on with it, and it may be planned from there. */
export async function saveKeptTexts(): Promise<void> {
  const waiting = Object.keys(localStorage).filter((key) => KEPT.test(key))
  if (waiting.length === 0) return
  const windows = await openWindows()
  for (const key of waiting) {
    const [, draftId = '', workspaceId = LEGACY_WORKSPACE_ID] = KEPT.exec(key) ?? []
    const kept = unsavedTexts(workspaceId, draftId)
    const left = Object.entries(kept.read()).filter(([, { keptBy }]) => !windows.has(keptBy))
    if (left.length === 0) continue
    const texts = Object.fromEntries(left.map(([field, { text }]) => [field, text]))
    const typedAt = Object.fromEntries(left.map(([field, { at }]) => [field, at]))
    try {
      await sendTexts({ workspaceId, draftId, texts, typedAt, writer: THIS_WINDOW })
    } catch (error) {
      // What the service can't take now waits for the next pass.
      if (!isTurnedDown(error)) continue
    }
    kept.drop(typedAt)
  }
}
