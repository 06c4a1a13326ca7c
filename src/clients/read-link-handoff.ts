import { isRecord } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'

/** A post whose link is being read, as the Discover page takes it over. */
export interface ReadLink {
  /** The search that reads it. */
  jobId: string
  postId: string
}

const KEY = 'radarez:read-link'

export function putReadLink(link: ReadLink): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(link))
  } catch {
    // The search still shows among the running work.
  }
}

export function takeReadLink(): ReadLink | null {
  try {
    const record: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? 'null')
    sessionStorage.removeItem(KEY)
    if (!isRecord(record) || !record.jobId || !record.postId) return null
    return { jobId: textForm(record.jobId), postId: textForm(record.postId) }
  } catch {
    return null
  }
}
