import {
  type VideoServices,
  type VideoWorkRecord,
  withoutVideo,
} from '../../server/publishing/video-services.ts'
import { youtubeUploadGateOpen } from '../../server/youtube/release-gates.ts'
import { isReleasedNow, isYoutubeOnly, mayRenderEarly, ruleOf } from '../../server/youtube/work-rules.ts'
import { isStopped, publicRecord, type WorkRecord } from '../../server/youtube/workflow-records.ts'
import { startWaitingShort } from '../../server/youtube/youtube-only-start.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'

/** Where the Shorts of a small world go. */
export const SHORTS_CHANNEL = 'UCguterkaffee'

interface ShortsOptions {
  publicationOf: (id: string) => StoredPublication | null
  now: () => string
  /** Brings a Short to YouTube, and says how that ended. */
  upload: (publication: StoredPublication) => Partial<WorkRecord>
}

/**
 * The Shorts of a small world. When one may go on, the service's own rules say; rendering and upload are a step each,
 * taken when the world says so.
 */
export class ShortsInTurn {
  private readonly options: ShortsOptions
  private records: WorkRecord[] = []
  private changes = 0

  constructor(options: ShortsOptions) {
    this.options = options
  }

  private update(id: string, fields: Partial<WorkRecord>): WorkRecord | undefined {
    const updatedAt = this.options.now()
    this.records = this.records.map((each) =>
      each.publicationId === id ? { ...each, ...fields, updatedAt } : each,
    )
    this.changes += 1
    return this.find(id)
  }

  private find(id: string): WorkRecord | undefined {
    return this.records.find(({ publicationId }) => publicationId === id)
  }

  private enqueue(publicationId: string): WorkRecord | null {
    const publication = this.options.publicationOf(publicationId)
    if (publication?.youtubeEnabled !== true) return null
    const known = this.find(publicationId)
    if (known) return known
    const { fingerprint, workspaceId = 'main', youtubeStartPolicy, youtubeChannelId = '' } = publication
    const now = this.options.now()
    const record: WorkRecord = {
      publicationId,
      workspaceId,
      fingerprint,
      youtubeChannelId,
      ...(youtubeStartPolicy && { youtubeStartPolicy }),
      ...(youtubeStartPolicy && !isYoutubeOnly(publication) && { parallelUpload: true }),
      status: 'waiting-social',
      createdAt: now,
      updatedAt: now,
      retry: false,
    }
    this.records.push(record)
    this.changes += 1
    return record
  }

  private history(): VideoWorkRecord[] {
    return this.records.map((record) => {
      const publication = this.options.publicationOf(record.publicationId)
      const isHeld = publication !== null && isStopped(record, publication)
      const isOpen = ['queued', 'rendering', 'rendered-waiting-social'].includes(record.status)
      return { ...publicRecord(record), ...(isHeld && isOpen && { cancelled: true }) }
    })
  }

  /** Each Short that may goes one step further. */
  advance(): void {
    for (const record of this.records) {
      const { publicationId, status } = record
      const publication = this.options.publicationOf(publicationId)
      if (!publication || publication.trashedAt) continue
      const rule = ruleOf(record, publication)
      const isReleased = isReleasedNow(rule, publication)
      if (status === 'waiting-social' || status === 'queued') {
        // Another post may have taken it by then.
        const next = publication.youtubeEnabled === true ? 'rendering' : 'skipped'
        if (isReleased || mayRenderEarly(rule, publication)) this.update(publicationId, { status: next })
        else if (status === 'queued') this.update(publicationId, { status: 'waiting-social' })
      } else if (status === 'rendering') {
        this.update(publicationId, { status: 'rendered-waiting-social' })
      } else if (status === 'rendered-waiting-social') {
        const isOpen = rule === 'after-attempts' ? youtubeUploadGateOpen(record, publication) : isReleased
        if (!isOpen || isStopped(record, publication)) continue
        const isWanted = publication.youtubeEnabled === true
        this.update(publicationId, isWanted ? this.options.upload(publication) : { status: 'rendered' })
      }
    }
  }

  /** What the publisher knows of them. */
  readonly services: VideoServices = {
    ...withoutVideo,
    enqueue: async (id) => this.enqueue(id),
    history: () => this.history(),
    revision: () => String(this.changes),
    resolveChannel: () => ({ connectionState: 'connected', credentialConfigured: true }),
    isGone: async (id) => recordOf(this.find(id)).status === 'failed',
    startWaiting: async (id: string, input: JsonRecord) => {
      const records = {
        find: (publicationId: string) => this.find(publicationId),
        update: (publicationId: string, fields: Partial<WorkRecord>) => this.update(publicationId, fields),
      }
      return startWaitingShort({ ...this.options, records: records as never, startPass: () => {} }, id, input)
    },
  }
}
