import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { CoreStore, DocumentStore } from '../../server/core/document-store.ts'
import { createRequestRoad, type RouteHandler } from '../../server/core/request-road.ts'
import { createMobileAccess, type MobileAccess } from '../../server/mobile/mobile-access.ts'
import { createPhonePublications } from '../../server/mobile/mobile-publications.ts'
import { createScheduleClaims, type ScheduleClaims } from '../../server/planning/schedule-claims.ts'
import { createScheduleRoutes } from '../../server/planning/schedule-routes.ts'
import { createScheduler } from '../../server/planning/scheduler.ts'
import { createPublicationRoutes } from '../../server/publishing/publication-routes.ts'
import { createPublisher, type Publisher } from '../../server/publishing/publisher.ts'
import { recallSentPosts, withSentNotes } from '../../server/publishing/sent-notes.ts'
import type { VideoServices } from '../../server/publishing/video-services.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'

// All of the service that posts, behind its two doors: one for the computer's own pages, one for a paired phone.

export interface Answer {
  ok: boolean
  body: JsonRecord
}

/** A page of the computer, or of a phone. */
export type Door = 'computer' | 'phone'

interface PostingServiceOptions {
  data: string
  store: CoreStore
  /** Every write goes through it, so that the service can die there. */
  put: DocumentStore['put']
  now: () => number
  /** The Shorts, which outlive the service. */
  video: VideoServices
}

const brand = { id: 'main', name: 'Mein Laden' }

export class PostingService {
  publisher!: Publisher
  claims!: ScheduleClaims
  /** Somebody put an older copy of the library back. */
  isOlderCopy = false
  private readonly options: PostingServiceOptions
  private routes: readonly RouteHandler[] = []
  private access!: MobileAccess
  /** Those of earlier runs, too. */
  private readonly doors: MobileAccess[] = []
  private cookie = ''
  private readonly server = createServer(this.road())

  constructor(options: PostingServiceOptions) {
    this.options = options
    this.start()
  }

  /** A new run of the service over the same data. */
  start(): void {
    const { data, now, put, video } = this.options
    const core = { ...this.options.store, put }
    const store = withSentNotes(core, data)
    const time = () => new Date(now()).toISOString()
    const publisher = createPublisher({ data, store, now: time, video })
    const shortOf = (id: string) => video.history().find(({ publicationId }) => publicationId === id)
    const scheduler = createScheduler({ store, publisher, shortOf, now })
    const claims = createScheduleClaims(scheduler)
    const workspaceFor = () => brand as never
    const { plannedTimes } = scheduler
    const access = createMobileAccess({
      store,
      appPort: () => this.port,
      locale: 'de',
      port: 0,
      network: { addresses: () => ['127.0.0.1'], isPrivate: () => true },
      clock: now,
      canPublish: () => true,
      workspaceFor,
      prepareAndQueue: createPhonePublications({
        store,
        publisher,
        youtube: { ...video, enqueueSafely: ({ id }) => video.enqueue(id) },
        warmPublicationMusic: async () => null,
      }),
      hasBegun: (id) => publisher.begun(id) !== null,
    })
    Object.assign(this, { publisher, claims, access })
    this.routes = [
      access.routes,
      createPublicationRoutes({ data, store, publisher, video, now: time, workspaceFor, plannedTimes }),
      createScheduleRoutes({ scheduler, claims, workspaceFor }),
    ]
    const missed = new Set<string>()
    recallSentPosts(core, data, video, missed)
    if (this.isOlderCopy) store.transaction(() => scheduler.holdBack() + publisher.holdBack())
    this.isOlderCopy = false
    publisher.recover(missed)
  }

  private get port(): number {
    return (this.server.address() as AddressInfo).port
  }

  private road(): RequestListener {
    const answer: RouteHandler = async (...request) => {
      for (const route of this.routes) if ((await route(...request)) !== false) return true
      return false
    }
    return createRequestRoad({ port: () => this.port, pairingToken: () => '', routes: [answer] })
  }

  /** Pairs the phone, too. */
  async open(): Promise<void> {
    await new Promise<void>((resolve) => this.server.listen(0, '127.0.0.1', resolve))
    const { body } = await this.ask('computer', 'mobile-access', { action: 'enable' })
    this.doors.push(this.access)
    const address = String(body.pairingUrl)
    const paired = await fetch(new URL('/mobile/pair', address), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Origin: new URL(address).origin },
      body: JSON.stringify({ token: address.split('#')[1] }),
    })
    this.cookie = paired.headers.get('Set-Cookie')?.split(';')[0] ?? ''
  }

  private async address(door: Door): Promise<string> {
    if (door === 'computer') return `http://127.0.0.1:${this.port}`
    if (!this.doors.includes(this.access)) {
      await this.access.start()
      this.doors.push(this.access)
    }
    return this.access.settings().urls[0] ?? ''
  }

  /** Posts a body, or gets without one. */
  async ask(door: Door, path: string, body?: JsonRecord): Promise<Answer> {
    const origin = await this.address(door)
    const response = await fetch(`${origin}/api/${path}`, {
      method: body ? 'POST' : 'GET',
      headers: {
        'Content-Type': 'application/json',
        'X-Dividaro-Workspace': 'main',
        ...(door === 'phone' && { Cookie: this.cookie, Origin: origin }),
      },
      body: body && JSON.stringify(body),
    })
    return { ok: response.ok, body: recordOf(await response.json()) }
  }

  async close(): Promise<void> {
    for (const door of this.doors) await door.stop()
    this.server.closeAllConnections()
    await new Promise((resolve) => this.server.close(resolve))
  }
}
