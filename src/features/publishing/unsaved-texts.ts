import { scopedStorage } from '../../clients/workspace-scope.ts'
import { isRecord } from '../../models/core/json.ts'
import type { CopyField } from './compose-state.ts'

interface UnsavedText {
  text: string
  /** When it was typed. */
  at: number
}

type UnsavedTexts = Partial<Record<CopyField, UnsavedText>>

/** A draft's texts that the service has yet to get: a phone may throw the page away before its connection is back. */
export function unsavedTexts(workspaceId: string, draftId: string) {
  const storage = scopedStorage(localStorage, workspaceId)
  const key = `radarez:unsaved-texts:${draftId}`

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
    keep: (field: CopyField, typed: UnsavedText) => write({ ...read(), [field]: typed }),
    /** The service has what was typed up to then. */
    drop(typedAt: Partial<Record<CopyField, number>>) {
      const left = Object.entries(read()).filter(([field, { at }]) => at > (typedAt[field as CopyField] ?? 0))
      write(Object.fromEntries(left))
    },
  }
}
