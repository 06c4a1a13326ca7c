/*
 * Keeps the read and dismissed marks of a workspace in local storage, as two lists of signatures
 * in one record. Storage that cannot be read counts as holding no marks, and a failed write is
 * dropped.
 */
import { workspaceKey } from '../../clients/workspace-scope.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'

const KEY = 'dividaro:notification-center'
const MOST_MARKS = 500

/** `read` and `dismissed` notices, each by the signature of the state it told of. */
export type NoticeMark = 'read' | 'dismissed'

export function markedNotices(mark: NoticeMark, workspaceId: string): readonly string[] {
  const signatures = readMarks(workspaceId)[mark]
  return Array.isArray(signatures) ? signatures.map(String) : []
}

export function markNotices(mark: NoticeMark, signatures: readonly string[], workspaceId: string): void {
  // Signatures marked again move to the end, so the cut to the last 500 drops those marked longest
  // ago.
  const others = markedNotices(mark, workspaceId).filter((signature) => !signatures.includes(signature))
  writeMarks({ [mark]: [...others, ...signatures].slice(-MOST_MARKS) }, workspaceId)
}

export function unmarkNotices(mark: NoticeMark, signatures: readonly string[], workspaceId: string): void {
  const left = markedNotices(mark, workspaceId).filter((signature) => !signatures.includes(signature))
  writeMarks({ [mark]: left }, workspaceId)
}

function readMarks(workspaceId: string): JsonRecord {
  try {
    const marks: unknown = JSON.parse(localStorage.getItem(workspaceKey(KEY, workspaceId)) ?? '{}')
    return recordOf(marks)
  } catch {
    return {}
  }
}

function writeMarks(change: JsonRecord, workspaceId: string): void {
  try {
    // The record is read again so that writing one list keeps the other.
    const marks = { ...readMarks(workspaceId), ...change }
    localStorage.setItem(workspaceKey(KEY, workspaceId), JSON.stringify(marks))
  } catch {
    // The notice then shows again after a restart.
  }
}
