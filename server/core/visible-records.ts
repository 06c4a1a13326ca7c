import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'

interface VisibleRecordsOptions {
  kind: string
  rows: readonly JsonRecord[]
  /** All captured posts; needed for accounts. */
  postRows?: readonly JsonRecord[]
  isUntouchedExample: (draft: JsonRecord) => boolean
}

/** What the interface may see of stored records, with the numbers corrected that a capture got wrong. */
export function visibleRecords({
  kind,
  rows,
  postRows = [],
  isUntouchedExample,
}: VisibleRecordsOptions): JsonRecord[] {
  const visible = rows.filter((row) => !row.archived)
  if (kind === 'draft') return visible.filter((draft) => !isUntouchedExample(draft))
  if (kind === 'post') return visible.map(correctedPost)
  if (kind === 'account') {
    const uncertain = new Set(postRows.filter(hasUncertainType).map((post) => post.handle))
    return visible.map((account) =>
      account.source === 'chrome' && uncertain.has(account.handle)
        ? { ...account, slideshowShare: null }
        : account,
    )
  }
  return visible
}

function correctedPost(post: JsonRecord): JsonRecord {
  const raw = recordOf(post.raw)
  const hidesViews = raw.coverage === 'loaded-card-only' && !raw.metricKind
  if (!hidesViews && !hasUncertainType(post)) return post
  return {
    ...post,
    ...(hidesViews ? { views: null } : {}),
    ...(hasUncertainType(post) ? { type: 'unknown' } : {}),
  }
}

/** A thumbnail once counted as proof of a slideshow; the address says otherwise. */
function hasUncertainType(post: JsonRecord): boolean {
  return (
    isRecord(post.raw) &&
    post.raw.typeEvidence === 'photo-url-or-photomode-thumbnail' &&
    !String(post.url ?? '').includes('/photo/')
  )
}
