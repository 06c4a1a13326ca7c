import type { DatabaseSync } from 'node:sqlite'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import { parseDocument } from '../core/parse-document.ts'
import { visibleRecords } from '../core/visible-records.ts'
import type { DiscoverPreviews } from './discover-previews.ts'
import { publicPost, selectPublicResearchPosts } from './public-projections.ts'

/** Damaged documents stay in the library, and must not keep an index from being made. */
const postField = (name: string) =>
  `CASE WHEN kind = 'post' AND json_valid(value) THEN json_extract(value, '$.raw.${name}') END`
const latestSearch = postField('researchJobId')
const allSearches = postField('researchJobIds')

/** The posts that a search has found. */
export type ResearchPostQuery = (jobId: string) => JsonRecord[]

/** Finds them by an index, so that following a search never reads the whole library. */
export function createResearchPostQuery(database: DatabaseSync): ResearchPostQuery {
  try {
    database.exec(`
      CREATE INDEX IF NOT EXISTS idx_docs_post_research_job ON docs (kind, ${latestSearch}) WHERE kind = 'post';
      -- Most posts were found by one search; this holds the others.
      CREATE INDEX IF NOT EXISTS idx_docs_post_research_jobs ON docs (${allSearches})
        WHERE ${allSearches} LIKE '%,%';
    `)
  } catch (error) {
    // On a full disk, it only takes longer.
    console.error('Index of found posts not made:', error)
  }
  const select = database.prepare(`
    SELECT id, value FROM docs WHERE kind = 'post' AND ${latestSearch} = ?1
    UNION ALL
    SELECT id, value FROM docs
      WHERE ${allSearches} LIKE '%,%' AND instr(${allSearches}, ?2) AND ${latestSearch} IS NOT ?1
  `)
  return (jobId) => {
    const id = jobId.trim()
    if (!id) return []
    const rows = select.all(id, JSON.stringify(id))
    return rows.map((row) => parseDocument(row.id, row.value)).filter((post) => post !== null)
  }
}

/** What a search has found so far, as pages show it: at most 120 slideshows, best first. */
export type FoundPosts = (job: ResearchJob) => Promise<(JsonRecord & { id: string })[]>

export function createFoundPosts(query: ResearchPostQuery, previews: DiscoverPreviews): FoundPosts {
  return (job) => {
    const rows = visibleRecords({ kind: 'post', rows: query(job.id), isUntouchedExample: () => false })
    return Promise.all(
      selectPublicResearchPosts(rows, job).map(async (post) => {
        const preview = await previews.existing(post)
        return publicPost(post, preview ? [preview] : [])
      }),
    )
  }
}
