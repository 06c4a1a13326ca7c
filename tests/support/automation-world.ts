import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { body, json } from '../../server/core/reply.ts'
import { createPlanning, type Planning } from '../../server/planning/index.ts'
import { createPublicationLibrary } from '../../server/publishing/publication-library.ts'
import { createPublisher, type Publisher } from '../../server/publishing/publisher.ts'
import { withoutVideo } from '../../server/publishing/video-services.ts'
import { runAutopilotPass } from '../../src/app/runners/autopilot-pass.ts'
import { autopilotRunnerApi } from '../../src/clients/autopilot-client.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { drawnContentHash } from '../../src/models/drafts/drawn-content.ts'
import type { Automation, AutomationRun } from '../../src/models/planning/automation.ts'
import type {
  ApprovalItem,
  AutomationsState,
  ListedAutomation,
} from '../../src/models/planning/automation-views.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { accounts, aReviewedRequest, aSlidePicture } from './publishing.ts'
import { wholeService } from './whole-service.ts'

// A few days of a brand whose automation posts by itself, while its owner plans, sends and edits the same slideshows,
// closes the lid and changes their mind at any moment, and answers get lost.

const minute = 60_000
const hour = 60 * minute
const both = ['tiktok', 'instagram'] as const
const everyDay = { weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' }
/** What its owner wants of the automation at first. */
const wish = {
  name: 'Tipps',
  channels: both,
  topics: { mode: 'list', list: ['Kaffee kochen', 'Früh aufstehen', 'Besser schlafen', 'Wäsche falten'] },
  // Without photos, its drafts are made in half the time.
  look: { templateIds: ['stopped-buying'], formatIds: [] },
  images: 'starter',
  slideCount: 3,
  schedule: { source: 'rhythm', times: [], ...everyDay },
}
const otherTopics = {
  mode: 'list',
  list: ['Pflanzen gießen', 'Fenster putzen', 'Brot backen', 'Rad flicken'],
}
/** None of its time has gone out. */
const isOpen = ({ state }: ScheduleJob) => ['scheduled', 'missed', 'failed'].includes(state)

export const OWN_WORDS = 'Das schreibe ich selbst, und zwar genau so.'

/** What must never be. */
class Wrong extends Error {}
/** The service has ended in the middle of its work. */
class Killed extends Error {}

/** How far an automation has got with a draft when its owner presses something. */
export type Moment = 'failed' | 'made' | 'being prepared' | 'prepared' | 'planned'

/** What the service tells the plan of automations. */
export interface PlanAnswers {
  automations: ListedAutomation[]
  approvals: ApprovalItem[]
  /** In the library. */
  drafts: number
}

export class AutomationWorld {
  readonly log: string[] = []
  private readonly store = openDocumentStore({ file: ':memory:' })
  /** What the last post that was prepared by itself says on TikTok. */
  words: unknown
  readonly posts: { slides: string; channel: string; isDeleted?: boolean }[] = []
  /** Channels that a slideshow was planned for, with the post that its owner planned last. */
  private readonly promised = new Map<string, string | null>()
  private readonly pictures = new Map<string, number>()
  private readonly brand: Workspace
  private clock = Date.parse('2026-03-02T05:00:00Z')
  private seed: number
  private data = ''
  private door!: Server
  private road?: RequestListener
  private publisher!: Publisher
  private planning!: Planning
  private readonly automations: string[] = []
  private aiReturnsAt = 0
  private isLossy = false
  private isDead = false
  /** Counts its starts. */
  private life = 0
  /** Everything is set up. */
  private hasBegun = false
  /** Nothing happens by chance. */
  private isCalm = false
  private whilePreparing?: () => Promise<unknown>
  private oncePrepared?: () => Promise<unknown>
  /** Slideshows that its owner threw away or took off the calendar, by channel, until they want them sent after all. */
  private readonly refused = new Set<string>()
  /** Drafts that their owner stopped while they were made, by their run. */
  private readonly stopped = new Set<string>()

  constructor(seed: number) {
    this.seed = seed * 7919 + 1
    const channels = { tiktok: accounts.tiktok.profileId, instagram: accounts.instagram.profileId }
    const updatedAt = new Date(this.clock).toISOString()
    this.brand = { id: 'main', name: 'Mein Laden', brand: 'Mein Laden', channels, updatedAt } as Workspace
  }

  private random(): number {
    this.seed = (this.seed * 48271) % 2147483647
    return this.seed / 2147483647
  }
  private chance(share: number): boolean {
    return !this.isCalm && this.random() < share
  }
  private pick<Value>(values: readonly Value[]): Value | undefined {
    return values[Math.floor(this.random() * values.length)]
  }
  private pass(ms: number): void {
    this.clock += ms
    vi.setSystemTime(this.clock)
  }
  private say(line: string): void {
    this.log.push(`${new Date(this.clock).toISOString().slice(5, 16)} ${line}`)
  }

  /** All of the service. It makes its drafts with photos and texts, which takes too long for whole days. */
  private startWhole(): void {
    const port = () => (this.door.address() as AddressInfo).port
    const { domains, road } = wholeService({ data: this.data, store: this.store, port })
    this.road = road
    this.publisher = domains.publishing.publisher
    this.planning = domains.planning
  }

  /** Between any two writes, the service may be killed. */
  private writeOrDie(): void {
    if (!this.isDead && !(this.hasBegun && this.chance(0.004))) return
    if (!this.isDead) this.say('! the service is killed')
    this.isDead = true
    throw new Killed()
  }

  private start(): void {
    const { data } = this
    this.isDead = false
    const life = ++this.life
    const store: typeof this.store = {
      ...this.store,
      put: (kind, document) => {
        // The one before has ended, whatever it was doing.
        if (life !== this.life) throw new Killed()
        this.writeOrDie()
        const stored = this.store.put(kind, document)
        this.writeOrDie()
        return stored
      },
    }
    this.publisher = createPublisher({ data, store })
    this.publisher.recover()
    this.planning = createPlanning({
      store,
      publisher: this.publisher,
      shortOf: () => null,
      starterDraft: async () => ({ slides: [] }),
      workspaceFor: () => this.brand,
      contentLanguageFor: () => 'de',
      creationBusy: () => null,
      excludedPostIds: () => [],
      generate: async () => ({}) as never,
      collection: () => ({ items: [] }),
      compose: async ({ topic }) => {
        if (this.chance(0.1)) this.aiReturnsAt = this.clock + this.random() * 6 * hour
        if (this.clock < this.aiReturnsAt) {
          throw new AppError('Überlastet.', { code: 'provider-busy', details: { recovery: 'retry' } })
        }
        // Its owner thinks better of it while the AI writes.
        if (this.chance(0.2)) await this.act()
        if (life !== this.life) throw new Killed()
        const hook = `${topic} ${this.clock}`
        const slides = [hook, 'Zwei'].map((title) => ({ title, body: '', image: '/media/a.jpg' }) as Slide)
        return { slides, hook, fields: { format: 'Tipps' }, engine: null, formatName: null }
      },
      legible: async (slides) => [...slides],
      startIdeaCreation: () => {
        throw new AppError('Nur fertige Vorlagen.')
      },
      writePostTexts: (draft) => {
        const publishCopy = { title: 'Tipps' }
        store.put('draft', { ...draft, publishCopy, updatedAt: new Date(this.clock).toISOString() })
        return publishCopy
      },
    })
    this.planning.recover()
  }

  private revive(): void {
    while (this.isDead) {
      try {
        this.start()
      } catch (error) {
        if (!(error instanceof Killed)) throw error
      }
    }
  }

  /** Whoever asks a service that is killed meanwhile gets no answer. */
  private async survive(work: () => unknown): Promise<void> {
    try {
      await work()
    } catch (error) {
      if (!(this.isDead || error instanceof Killed) || error instanceof Wrong) throw error
    }
    this.revive()
  }

  private async open(): Promise<void> {
    this.data = await mkdtemp(join(tmpdir(), 'radarez-automation-'))
    vi.useFakeTimers({ toFake: ['Date'], now: this.clock })
    if (this.isCalm) this.startWhole()
    else this.start()
    this.door = createServer(async (request, response) => {
      if (this.road) return this.road(request, response)
      if (this.isDead) return void request.socket.destroy()
      const url = new URL(request.url ?? '', 'http://localhost')
      try {
        if (url.pathname === '/api/publications') {
          const isNew = request.method === 'POST'
          const publications = isNew ? null : this.publisher.history()
          return json(
            response,
            200,
            publications ? { publications } : await this.publisher.prepare(await body(request, 1e8)),
          )
        }
        for (const route of this.planning.routes) {
          if (await route(request, response, { path: url.pathname, url } as never)) return
        }
      } catch (error) {
        if (this.isDead) return void request.socket.destroy()
        json(response, 400, { error: messageOf(error), code: (error as AppError).code })
      }
    })
    await new Promise<void>((resolve) => this.door.listen(0, '127.0.0.1', resolve))
    const { port } = this.door.address() as AddressInfo
    const { fetch } = globalThis
    vi.stubGlobal('fetch', async (address: URL | string, init?: RequestInit) => {
      const lose = () => {
        if (this.isLossy && this.chance(0.04)) throw new TypeError('fetch failed')
      }
      lose()
      const headers = new Headers(init?.headers)
      headers.set('Content-Type', 'application/json')
      const answer = await fetch(String(address).replace(/:\d+/, `:${port}`), { ...init, headers })
      lose()
      return answer
    })
  }

  private async ask<Answer = JsonRecord>(path: string, input?: JsonRecord): Promise<Answer> {
    const init = input && { method: 'POST', body: JSON.stringify(input) }
    const answer = await fetch(`http://127.0.0.1:1/api/${path}`, init)
    const told = (await answer.json()) as JsonRecord
    if (!answer.ok) throw new AppError(String(told.error), { code: String(told.code) })
    return told as Answer
  }

  private async jobs(): Promise<ScheduleJob[]> {
    return (await this.ask<{ jobs: ScheduleJob[] }>('schedule?tz=UTC')).jobs
  }
  private someAutomation(): string {
    return this.pick(this.automations) ?? ''
  }
  private someDraft(): Draft | undefined {
    return this.pick(
      this.store
        .list<Draft>('draft')
        .filter(({ trashedAt }) => !trashedAt)
        .slice(-6),
    )
  }
  private forget(draftId: string, channels: readonly string[] = both): void {
    for (const channel of channels) this.promised.delete(`${draftId} ${channel}`)
  }

  /** What a person, or the automation for them, has reviewed. */
  private async review(draft: Draft, channels: readonly string[]): Promise<JsonRecord> {
    const slides = drawnContentHash(draft)
    const { length } = draft.slides
    const first = this.pictures.get(slides) ?? 10 + length * this.pictures.size
    this.pictures.set(slides, first)
    const images = await Promise.all(draft.slides.map((_, index) => aSlidePicture(first + index)))
    const accountTargets = Object.fromEntries(
      Object.entries(accounts).filter(([channel]) => channels.includes(channel)),
    )
    return aReviewedRequest({ draftId: draft.id, channels, images, accountTargets })
  }

  private send(id: string, order: JsonRecord): void {
    const { desktopToken, channels } = this.publisher.desktopStart(id, order)
    const { draftId, drawnHash } = this.store.get<StoredPublication>('publication', id)!
    for (const channel of channels) {
      const tell = (status: string, more: JsonRecord = {}) =>
        this.publisher.desktopProgress(id, { desktopToken, platform: channel, status, ...more })
      if (this.chance(0.08)) {
        tell('blocked', { error: 'Abgemeldet.' })
        continue
      }
      const slides = `${draftId} ${drawnHash}`
      const isSame = (post: (typeof this.posts)[number]) => post.slides === slides && post.channel === channel
      if (this.posts.some((post) => isSame(post) && !post.isDeleted)) {
        throw new Wrong(`${channel} gets ${draftId} twice`)
      }
      tell('submitting')
      this.posts.push({ slides, channel })
      this.say(`${channel} has ${draftId}`)
      tell('published', { receipt: this.receipt(channel) })
    }
  }
  private receipt(channel: SlideshowChannelId): JsonRecord {
    const number = this.posts.length
    const url =
      channel === 'tiktok'
        ? `https://www.tiktok.com/@my.shop/photo/74${String(number).padStart(17, '0')}`
        : `https://www.instagram.com/p/C${number}/`
    const { profileId } = accounts[channel as 'tiktok']
    return {
      confirmed: true,
      account: 'my.shop',
      profileId,
      contentMatched: true,
      url,
      signal: 'explicit-success',
    }
  }

  private async sendDue(): Promise<void> {
    const due = { runnerId: 'mac', isFree: true, allWorkspaces: true }
    const { job, send } = await this.ask<{ job?: ScheduleJob; send?: JsonRecord }>('schedule/claim', due)
    if (!job || !send) return
    const { automationRunId } = this.store.get<StoredPublication>('publication', job.publicationId)!
    if (this.stopped.has(automationRunId ?? '')) throw new Wrong(`${job.draftId} was stopped, and goes out`)
    const report = (outcome: JsonRecord) =>
      this.ask(`schedule/jobs/${job.id}/report`, { claimToken: send.claimToken, ...outcome })
    if (this.chance(0.1)) {
      const message = this.pick(job.channels)
      return void (await report({ outcome: 'failed', code: 'reauth', message, preUpload: true }))
    }
    for (const channel of job.channels) {
      if (this.refused.has(`${job.draftId} ${channel}`))
        throw new Wrong(`${channel} gets a refused ${job.draftId}`)
      const own = this.promised.get(`${job.draftId} ${channel}`)
      if (own && own !== job.publicationId) throw new Wrong(`${channel} gets an older plan of ${job.draftId}`)
    }
    this.send(job.publicationId, send)
    await report({ outcome: 'started' })
  }

  /** The service writes them soon after a draft was made. */
  private async writeTexts(): Promise<void> {
    for (const { id, trashedAt, publishCopy } of this.store.list<Draft>('draft')) {
      if (trashedAt || publishCopy) continue
      await this.ask(`drafts/${id}/publish-copy`, { force: true })
      await this.ask(`drafts/${id}/publish-copy`, { release: true })
    }
  }

  /** One look of the automation, in one or two windows. */
  private async look(): Promise<void> {
    this.planning.schedulePass()
    await this.planning.processPass()
    if (this.road) await this.writeTexts()
    const desktop = { publishPublication: () => {} } as never
    const lookFrom = (runnerId: string) =>
      runAutopilotPass({
        api: {
          ...autopilotRunnerApi,
          createPublication: async (...request) => {
            const prepared = await autopilotRunnerApi.createPublication(...request)
            if (!this.oncePrepared) return prepared
            // Its answer gets lost, so the post waits for the next look, and its owner sees it.
            await this.oncePrepared()
            throw new AppError('network', { code: 'network', status: 0 })
          },
        },
        desktop,
        runnerId,
        prepare: async ({ draft, channels }) => {
          this.words = recordOf(draft?.publishCopy).tiktok
          const request = await this.review(this.store.get<Draft>('draft', String(draft?.id))!, channels)
          if (this.chance(0.1)) await this.act()
          await this.whilePreparing?.()
          return request
        },
      })
    this.isLossy = true
    const windows = this.chance(0.3) ? ['one', 'two'] : ['one']
    await Promise.allSettled(windows.map(lookFrom))
    this.isLossy = false
    for (const { draftId, channels, state } of await this.jobs()) {
      if (state !== 'scheduled') continue
      for (const channel of channels) {
        const place = `${draftId} ${channel}`
        if (!this.promised.has(place)) this.promised.set(place, null)
      }
    }
  }

  private readonly acts: Readonly<Record<string, () => unknown>> = {
    'new topics': () => {
      const list = [...wish.topics.list, `Was ${'abcdefgh'.charAt(this.random() * 8)}${this.clock} hilft`]
      return this.ask(`automations/${this.someAutomation()}/update`, {
        ...wish,
        topics: { mode: 'list', list },
      })
    },
    'own times': () => {
      const times = this.pick([['11:00'], ['08:00', '20:00'], ['09:00', '18:00']])!
      const schedule = this.chance(0.5) ? { source: 'own', times, ...everyDay } : wish.schedule
      return this.ask(`automations/${this.someAutomation()}/update`, { ...wish, schedule })
    },
    'try again': async () => {
      const { automations } = await this.ask<AutomationsState>('automations')
      const runId = this.pick(automations)?.lastFailure?.runId
      if (runId) await this.ask(`automations/runs/${encodeURIComponent(runId)}/retry`, {})
    },
    stop: () => {
      const run = this.store.list<AutomationRun>('automation-run').find(({ state }) => state === 'generating')
      if (!run) return
      this.planning.cancelRun(run.id, 'main')
      this.stopped.add(run.id)
    },
    'test run': () => this.ask(`automations/${this.someAutomation()}/run`, {}),
    'automatic posting off': () =>
      this.ask(`automations/${this.someAutomation()}/autopilot`, { enabled: false }),
    'automatic posting on': () => this.consent(),
    pause: () => this.ask(`automations/${this.someAutomation()}/pause`, {}),
    resume: () => this.ask(`automations/${this.someAutomation()}/resume`, {}),
    times: () => this.setTimes(this.pick([['09:00', '18:00'], ['10:00'], ['09:00', '13:00', '18:00']])!),
    plan: async () => {
      const draft = this.someDraft()
      const channels = this.pick([['tiktok'], ['instagram'], both])!
      if (!draft) return
      const { id, reviewToken } = await this.publisher.prepare(await this.review(draft, channels))
      const slotAt = new Date(this.clock + Math.ceil(this.random() * 30) * hour).toISOString()
      const known = (await this.jobs()).find((job) => job.publicationId === id && job.state === 'scheduled')
      const idempotencyKey = `own-${Math.floor(this.random() * 1e12)}`
      if (known) await this.ask(`schedule/jobs/${known.id}/reschedule`, { slotAt })
      else await this.ask('schedule/jobs', { publicationId: id, reviewToken, slotAt, idempotencyKey })
      for (const channel of channels) {
        this.promised.set(`${draft.id} ${channel}`, id)
        this.refused.delete(`${draft.id} ${channel}`)
      }
    },
    send: async () => {
      const draft = this.someDraft()
      if (!draft) return
      const request = await this.review(draft, this.pick([['tiktok'], ['instagram'], both])!)
      const { id, reviewToken, accountTargets } = await this.publisher.prepare(request)
      this.send(id, { workspaceId: 'main', reviewToken, accountTargets, confirm: CONFIRMATIONS.publish })
    },
    'plan what is ready': async () => {
      const post = this.somePost(({ status }) => status === 'ready')
      if (!post) return
      const { id, reviewToken, draftId, channels } = post
      const slotAt = new Date(this.clock + Math.ceil(this.random() * 30) * hour).toISOString()
      const idempotencyKey = `own-${Math.floor(this.random() * 1e12)}`
      await this.ask('schedule/jobs', { publicationId: id, reviewToken, slotAt, idempotencyKey })
      for (const channel of Object.keys(channels)) {
        this.promised.set(`${draftId} ${channel}`, id)
        this.refused.delete(`${draftId} ${channel}`)
      }
    },
    'send what is ready': () => {
      const post = this.somePost(({ status }) => status === 'ready')
      if (!post) return
      const { id, reviewToken, accountTargets } = post
      this.send(id, { workspaceId: 'main', reviewToken, accountTargets, confirm: CONFIRMATIONS.publish })
    },
    lift: () => this.change('cancel'),
    move: () => this.change('reschedule', { slotAt: new Date(this.clock + 5 * hour).toISOString() }),
    'send what was missed': () => this.change('confirm'),
    edit: () => this.changeDraft(({ slides }) => ({ slides: slides.toReversed() })),
    trash: () => {
      const draft = this.changeDraft(() => ({ trashedAt: new Date(this.clock).toISOString() }))
      for (const channel of both) if (draft) this.refused.add(`${draft.id} ${channel}`)
    },
    'take back from the trash': async () => {
      const draft = this.pick(this.store.list<Draft>('draft').filter(({ trashedAt }) => trashedAt))
      if (!draft) return
      this.store.put('draft', { ...draft, trashedAt: null, restoredAt: new Date(this.clock).toISOString() })
      // What was planned before still is.
      await this.refuse(draft.id, both)
    },
    'trash a post': async () => {
      const post = this.somePost(() => true)
      if (!post) return
      this.library().trash({ ids: [post.id], trashed: true }, 'main')
      await this.refuse(post.draftId, Object.keys(post.channels))
    },
    'take a post back from the trash': () => {
      const post = this.pick(this.trashedPosts())
      if (post) this.library().trash({ ids: [post.id], trashed: false }, 'main')
    },
    'empty the trash': async () => {
      const ids = this.trashedPosts().map(({ id }) => id)
      if (ids.length > 0) await this.library().purge({ ids, confirm: CONFIRMATIONS.purge }, 'main')
    },
    'delete a post everywhere': async () => {
      const post = this.somePost(({ status, deletionReport }) => status === 'published' && !deletionReport)
      if (!post) return
      const { id, draftId, drawnHash, fingerprint } = post
      this.publisher.reportDeleted(id, { confirm: CONFIRMATIONS.allDeleted, fingerprint })
      for (const each of this.posts) {
        if (each.slides === `${draftId} ${drawnHash}` && each.channel in post.channels) each.isDeleted = true
      }
      await this.refuse(draftId, Object.keys(post.channels))
    },
    restart: () => this.start(),
    sleep: () => this.pass(this.random() * 14 * hour),
  }
  private consent(id = this.someAutomation()): Promise<JsonRecord> {
    const consent = { enabled: true, autopilotConsent: true, channels: both, accounts }
    return this.ask(`automations/${id}/autopilot`, consent)
  }
  private async setTimes(times: string[]): Promise<void> {
    // With a single post a day, some drafts are prepared long before they get a time.
    const cap = this.chance(0.3) ? 1 : 4
    for (const channel of both) await this.ask('schedule/rhythm', { channel, times, ...everyDay, cap })
  }
  private async change(action: string, input: JsonRecord = {}): Promise<void> {
    const job = this.pick((await this.jobs()).filter(isOpen))
    if (!job) return
    await this.ask(`schedule/jobs/${job.id}/${action}`, input)
    await this.refuse(job.draftId, job.channels)
  }
  private async refuse(draftId: string, channels: readonly string[]): Promise<void> {
    this.forget(draftId, channels)
    const left = (await this.jobs()).filter((other) => other.draftId === draftId && isOpen(other))
    for (const channel of channels) {
      // A plan that stopped may lie beside the one that took its place.
      const isLeft = left.some((job) => job.channels.some((one) => one === channel))
      if (isLeft) this.refused.delete(`${draftId} ${channel}`)
      else this.refused.add(`${draftId} ${channel}`)
    }
  }
  private changeDraft(change: (draft: Draft) => Partial<Draft>): Draft | undefined {
    const draft = this.someDraft()
    if (!draft) return undefined
    this.store.put('draft', { ...draft, ...change(draft), updatedAt: new Date(this.clock).toISOString() })
    this.forget(draft.id)
    return draft
  }
  private library() {
    const { store, publisher } = this
    return createPublicationLibrary({
      store,
      video: withoutVideo,
      now: () => new Date(this.clock).toISOString(),
      history: publisher.history,
      workspaceFor: () => this.brand,
    } as never)
  }
  private trashedPosts(): StoredPublication[] {
    return this.store.list<StoredPublication>('publication').filter(({ trashedAt }) => trashedAt)
  }
  private somePost(fits: (post: StoredPublication) => boolean): StoredPublication | undefined {
    const posts = this.store.list<StoredPublication>('publication')
    return this.pick(posts.filter((post) => !post.trashedAt && fits(post)).slice(-6))
  }
  private async act(): Promise<void> {
    // Most goes wrong where both have plans for the same slideshow.
    const name = this.pick([...Object.keys(this.acts), 'plan', 'send', 'plan', 'send', 'sleep'])!
    this.say(`~ ${name}`)
    const { isLossy } = this
    // Their page asks again until it is answered.
    this.isLossy = false
    try {
      await this.acts[name]?.()
    } catch (error) {
      if (this.isDead && !(error instanceof Wrong)) {
        // Nobody knows whether it was done.
        this.promised.clear()
        this.refused.clear()
        return
      }
      // What is refused is no fault.
      if (!(error instanceof AppError)) throw error
      this.say(`  ${error.message}`)
    } finally {
      this.revive()
      this.isLossy = isLossy
    }
  }

  /** Nobody could know that it never arrived. */
  private async lost(): Promise<string[]> {
    const jobs = await this.jobs()
    const posts = this.store.list<StoredPublication>('publication')
    return [...this.promised.keys()].filter((place) => {
      const [draftId = '', channel = ''] = place.split(' ')
      const isOut = this.posts.some((post) => post.slides.startsWith(draftId) && post.channel === channel)
      const waits = jobs.some(
        (job) => job.draftId === draftId && job.channels.some((one) => one === channel) && isOpen(job),
      )
      const hasStopped = posts.some(
        (post) =>
          post.draftId === draftId &&
          !post.replacedBy &&
          ['blocked', 'uncertain'].includes(post.status) &&
          post.channels[channel as SlideshowChannelId] !== undefined,
      )
      return !isOut && !waits && !hasStopped
    })
  }

  async live(days: number): Promise<void> {
    await this.open()
    await this.setTimes(['09:00', '18:00'])
    // Both want the same minutes.
    for (const automation of [wish, { ...wish, name: 'Mehr Tipps', topics: otherTopics }]) {
      const { id } = await this.ask<Automation>('automations', automation)
      this.automations.push(id)
      await this.consent(id)
    }
    this.hasBegun = true
    for (const end = this.clock + days * 24 * hour; this.clock < end; this.pass(20 * minute)) {
      await this.survive(() => this.look())
      await this.survive(() => this.sendDue())
      if (this.chance(0.2)) await this.act()
    }
    for (let quiet = 0; quiet < 48 * 6; quiet++) {
      this.pass(10 * minute)
      await this.survive(() => this.sendDue())
    }
    const lost = await this.lost()
    if (lost.length > 0) throw new Wrong(`never arrived, and nobody hears so: ${lost.join(', ')}`)
  }

  /**
   * What the plan reads once this has happened to the draft of a single time, without automatic posting, and what when its
   * owner has pressed these buttons then and everything is made.
   */
  async planAfter(events: string, buttons: string): Promise<[PlanAnswers, PlanAnswers]> {
    this.isCalm = true
    await this.open()
    const setTime = async (time: string) => {
      for (const channel of both) {
        await this.ask('schedule/rhythm', { channel, times: [time], ...everyDay, weekdays: [1], cap: 4 })
      }
    }
    await setTime('09:00')
    const { id } = await this.ask<Automation>('automations', wish)
    this.automations.push(id)
    let made: unknown
    const steps: Readonly<Record<string, () => unknown>> = {
      ...this.acts,
      nothing() {},
      delete: () => this.ask(`automations/${id}/delete`, {}),
      'another time': () => setTime('12:00'),
      'the first time': () => setTime('09:00'),
      look: () => this.planning.schedulePass(),
      begin: () => {
        made = this.planning.processPass()
      },
      'fail without an AI': async () => {
        vi.stubEnv('RADAREZ_AI_STUB', '')
        await this.planning.processPass()
        vi.unstubAllEnvs()
      },
      'a day passes': () => this.pass(24 * hour),
      'ten minutes pass': () => this.pass(10 * minute),
    }
    const take = async (list: string) => {
      for (const step of list.split(', ')) await steps[step]!()
    }
    await take(events)
    const before = await this.planAnswers()
    await take(buttons)
    await made
    const after = await vi.waitFor(async () => {
      await this.planning.processPass()
      const answers = await this.planAnswers()
      if (answers.automations.some(({ counts }) => counts.queued + counts.generating > 0)) {
        throw new Wrong('a draft is never made')
      }
      return answers
    })
    return [before, after]
  }
  private async planAnswers(): Promise<PlanAnswers> {
    const { automations } = await this.ask<AutomationsState>('automations')
    const { approvals } = await this.ask<Pick<PlanAnswers, 'approvals'>>('automations/approvals')
    return { automations, approvals, drafts: this.store.list('draft').length }
  }

  /** Where the draft of a single time goes out after all when its owner presses these buttons at that moment. */
  async sentAfter(buttons: string, moment: Moment): Promise<string[]> {
    this.isCalm = true
    await this.open()
    const monday = { ...everyDay, weekdays: [1] }
    for (const channel of both) {
      await this.ask('schedule/rhythm', { channel, times: ['09:00'], ...monday, cap: 4 })
    }
    const { id } = await this.ask<Automation>('automations', wish)
    this.automations.push(id)
    await this.consent()
    this.planning.schedulePass()
    // Nobody is signed in to an AI just then.
    if (moment === 'failed') vi.stubEnv('RADAREZ_AI_STUB', '')
    await this.planning.processPass()
    vi.unstubAllEnvs()
    const postIds = (posts: readonly StoredPublication[]) => posts.map((post) => post.id)
    const presses: Readonly<Record<string, () => unknown>> = {
      ...this.acts,
      nothing() {},
      delete: () => this.ask(`automations/${id}/delete`, {}),
      trash: () =>
        this.ask('drafts/trash', { id: this.someDraft()?.id, trashed: true }).catch((refusal: AppError) => {
          if (refusal.code !== 'draft-active-publication') throw refusal
        }),
      edit: () => {
        const draft = this.someDraft()!
        return this.ask('drafts', { ...draft, basedOn: draft.updatedAt, slides: draft.slides.toReversed() })
      },
      type: async () => {
        await this.writeTexts()
        await this.ask(`drafts/${this.someDraft()?.id}/publish-copy`, { edit: { tiktok: OWN_WORDS } })
      },
      'try again': async () => {
        await this.acts['try again']!()
        await vi.waitFor(() => {
          if (!this.someDraft()) throw new Wrong('its owner asked for the draft, and it is not made')
        })
      },
      'close the panel': () => this.ask(`drafts/${this.someDraft()?.id}/publish-copy`, { release: true }),
      'trash a post': () => {
        const ids = postIds(this.store.list<StoredPublication>('publication'))
        return this.ask('publications/trash', { ids, trashed: true })
      },
      'empty the trash': () => {
        const ids = postIds(this.trashedPosts())
        return this.ask('publications/purge', { ids, confirm: CONFIRMATIONS.purge })
      },
    }
    const press = async () => {
      this.whilePreparing = undefined
      this.oncePrepared = undefined
      for (const button of buttons.split(', ')) await presses[button]!()
    }
    if (moment === 'being prepared') this.whilePreparing = press
    if (moment === 'prepared') this.oncePrepared = press
    const isEarly = moment === 'failed' || moment === 'made'
    if (!isEarly) await this.look()
    if (isEarly || moment === 'planned') await press()
    for (let halfHours = 0; halfHours < 10; halfHours++) {
      await this.look()
      // They take their time until they close the publishing panel.
      if (buttons === 'type' && halfHours === 5) {
        await this.ask(`drafts/${this.someDraft()?.id}/publish-copy`, { release: true })
      }
      await this.sendDue()
      this.pass(30 * minute)
    }
    return this.posts.map(({ channel }) => channel)
  }

  async close(): Promise<void> {
    vi.unstubAllGlobals()
    vi.useRealTimers()
    this.door.close()
    this.store.close()
    await rm(this.data, { recursive: true, force: true })
  }
}
