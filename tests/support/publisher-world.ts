import { randomUUID } from 'node:crypto'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { createPublicationLibrary } from '../../server/publishing/publication-library.ts'
import { createPublisher, type Publisher } from '../../server/publishing/publisher.ts'
import { withoutVideo } from '../../server/publishing/video-services.ts'
import { preselectedRepublishChannels } from '../../src/clients/publication-recovery.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { DesktopClaim, PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { channelSteps, type PostStep, postSteps } from '../../src/models/publishing/post-steps.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { accounts, aDraft, aReviewedRequest, aSlidePicture } from './publishing.ts'

// A small world in which one slideshow is posted: a service and a desktop program that are killed at any step, a
// network that loses, repeats and delays, two platforms with moods, and a person who edits, and presses whatever is
// offered at any moment.

/** Same seed, same world. */
function randomFrom(seed: number): () => number {
  let state = seed + 0x6d2b79f5
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

class Killed extends Error {}
class Lost extends Error {}
/** What must never be. */
class Wrong extends Error {}
/** The person closed the composer, or it failed; `sent` says what the desktop program believes. */
class Stopped extends Error {}

/** The steps that change a publication. */
const guarded: readonly PostStep[] = ['send', 'continue', 'plan', 'cancel', 'stop', 'again', 'trash']

/** What the person sees of a publication. */
type Listed = ListedPublication & StoredPublication

/** The slideshow before and after an edit. */
const versions = [aDraft(), aDraft({ slides: [...aDraft().slides].reverse() })]

interface Post {
  channel: SlideshowChannelId
  /** Names the slides that it shows. */
  slides: string
  url: string
  postedAt: number
  /** `arriving`: the platform took it and shows it later, or never. */
  visible: 'public' | 'review' | 'arriving' | 'never'
  /** The person posted it, and knows. */
  byHand?: true
}

interface OutboxEvent {
  id: string
  body: JsonRecord
}

type Moods = 'accepts' | 'refuses' | 'hangs' | 'loses its answer' | 'says nothing' | 'reviews'
const minute = 60_000

export interface WorldOptions {
  seed: number
  data: string
  /** Prepared once for all worlds, since making pictures takes longest. */
  prepared: StoredPublication
}

export class PublisherWorld {
  readonly log: string[] = []
  readonly posts: Post[] = []
  private readonly random: () => number
  private readonly store: CoreStore
  private publisher: Publisher
  private readonly data: string
  private clock = Date.parse('2026-12-01T10:00:00Z')
  private faults: number
  /** Files of the desktop program: they outlive it. */
  private outbox: OutboxEvent[] = []
  private attempts = new Set<string>()
  private readonly confirmed = new Set<string>()
  /** Requests that a slow network still carries. */
  private readonly delayed: (() => unknown)[] = []
  private captions = 0
  private version = 0
  /** Whether the desktop program keeps losing its own record of what it sent. */
  private readonly isMoved: boolean

  constructor({ seed, data, prepared }: WorldOptions) {
    this.random = randomFrom(seed)
    this.faults = Math.floor(this.random() * 14)
    this.isMoved = this.chance(0.5)
    this.data = data
    this.store = openDocumentStore({ file: ':memory:' })
    this.store.put('draft', aDraft())
    this.store.put('publication', prepared)
    this.publisher = this.startService()
  }

  close(): void {
    this.store.close()
  }

  private say(line: string): void {
    if (this.log.at(-2) !== line && this.log.at(-1) !== line) this.log.push(line)
  }

  private chance(probability: number): boolean {
    return this.random() < probability
  }

  /** Something goes wrong, as long as there is bad luck left. */
  private fault(probability: number, name: string): boolean {
    if (this.faults <= 0 || !this.chance(probability)) return false
    this.faults -= 1
    this.say(`  ! ${name}`)
    return true
  }

  private pick<T>(choices: readonly T[]): T {
    return choices[Math.floor(this.random() * choices.length)] as T
  }

  // The service

  private startService(): Publisher {
    const { store } = this
    const put = <T extends { id: string }>(kind: string, document: T): T => {
      if (this.fault(0.03, 'the service dies before a write')) throw new Killed()
      const stored = store.put(kind, document)
      if (this.fault(0.03, 'the service dies after a write')) throw new Killed()
      return stored
    }
    const publisher = createPublisher({
      data: this.data,
      store: { ...store, put },
      now: () => new Date(this.clock).toISOString(),
    })
    try {
      publisher.recover()
      return publisher
    } catch (error) {
      if (error instanceof Killed) return this.startService()
      throw error
    }
  }

  /** What the pages show. Planned publications fall due with it, so even this may be the service's last act. */
  private look(): ReturnType<Publisher['history']> {
    try {
      return this.publisher.history()
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.publisher = this.startService()
      return this.look()
    }
  }

  private async ask<T>(name: string, operation: (publisher: Publisher) => T | Promise<T>): Promise<T> {
    if (this.fault(0.04, `${name}: request lost`)) throw new Lost()
    if (this.fault(0.07, `${name}: request delayed`)) {
      this.delayed.push(() => operation(this.publisher))
      throw new Lost()
    }
    try {
      const answer = await operation(this.publisher)
      if (this.fault(0.04, `${name}: answer lost`)) {
        if (this.chance(0.5)) this.publisher = this.startService()
        throw new Lost()
      }
      if (this.fault(0.15, `${name}: repeated later`)) this.delayed.push(() => operation(this.publisher))
      return answer
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.publisher = this.startService()
      throw new Lost()
    }
  }

  private async deliverDelayed(): Promise<void> {
    const at = Math.floor(this.random() * this.delayed.length)
    const [request] = this.delayed.splice(at, 1)
    if (!request) return
    this.say('  . a delayed request arrives')
    try {
      await request()
    } catch (error) {
      if (error instanceof Killed) this.publisher = this.startService()
    }
  }

  // The platforms

  private existing(channel: SlideshowChannelId, slides: string): Post | undefined {
    return this.posts.find(
      (post) => post.channel === channel && post.slides === slides && post.visible !== 'never',
    )
  }

  private receive(channel: SlideshowChannelId, slides: string, visible: Post['visible']): Post {
    if (this.existing(channel, slides)) throw new Wrong(`${channel} got the slides twice`)
    const number = this.posts.length + 1
    const id = (BigInt(Math.floor(this.clock / 1000)) << 32n) + BigInt(number)
    const url =
      channel === 'tiktok'
        ? `https://www.tiktok.com/@my.shop/photo/${id}`
        : `https://www.instagram.com/p/C${number}/`
    const post: Post = { channel, slides, url, postedAt: this.clock, visible }
    this.posts.push(post)
    this.say(`  > ${channel} has the post (${visible})`)
    return post
  }

  private receipt(post: Post, signal: PlatformReceipt['signal']): PlatformReceipt {
    return {
      confirmed: true,
      account: 'my.shop',
      profileId: accounts[post.channel].profileId,
      signal,
      url: post.url,
      contentMatched: true,
      verification:
        signal === 'verified-pending-post'
          ? { source: 'tiktok-studio-row', captionMatched: true, public: false, underReview: true }
          : null,
    }
  }

  /** The one final click. */
  private click(channel: SlideshowChannelId, slides: string): PlatformReceipt {
    const moods: Moods[] = ['accepts', 'accepts', 'refuses', 'hangs', 'loses its answer', 'says nothing']
    const mood = this.pick(channel === 'tiktok' ? [...moods, 'reviews'] : moods)
    this.say(`  ${channel} ${mood}`)
    switch (mood) {
      case 'accepts': {
        const receipt = this.receipt(this.receive(channel, slides, 'public'), 'explicit-success')
        return this.chance(0.3) ? { ...receipt, url: null } : receipt
      }
      case 'reviews':
        return this.receipt(this.receive(channel, slides, 'review'), 'verified-pending-post')
      case 'loses its answer':
        this.receive(channel, slides, 'public')
        break
      case 'hangs':
        this.receive(channel, slides, 'arriving')
        break
      default:
    }
    throw new Stopped('Keine eindeutige neue Plattform-Bestätigung erhalten.')
  }

  // The desktop program

  /** Between any two steps the program may die, and other things happen. */
  private async step(): Promise<void> {
    this.clock += 10_000
    if (this.delayed.length && this.chance(0.12)) await this.deliverDelayed()
    if (this.fault(0.03, 'the service restarts')) this.publisher = this.startService()
    if (this.fault(0.04, 'the desktop program dies')) throw new Killed()
    if (this.fault(0.04, 'the power fails')) {
      this.publisher = this.startService()
      throw new Killed()
    }
    if (this.chance(0.06)) await this.meddle()
  }

  /** A second window or a phone, in which the person edits, or presses something that is offered. */
  private async meddle(): Promise<void> {
    const publication = this.pick(this.listed())
    if (!publication) return
    const offered = postSteps(publication)
    const hidden = guarded.filter(
      (step) => !offered.includes(step) && !(step === 'trash' && publication.trashedAt),
    )
    // Whoever has an older page open presses what is no longer offered, too.
    if (this.chance(0.2) && hidden.length > 0) {
      const step = this.pick(hidden)
      const before = JSON.stringify(this.store.list('publication'))
      await this.take(publication, step)
      if (before !== JSON.stringify(this.store.list('publication'))) {
        throw new Wrong(`"${step}" works although it isn't offered: ${before}`)
      }
      return
    }
    const step = this.pick([...offered, 'edit', 'prepare'] as const)
    if (step === 'edit') {
      this.edit(this.version === 0 ? 1 : 0)
      this.say('  ~ the slideshow is edited')
    } else if (step === 'prepare') await this.press(() => this.prepare())
    else if (await this.take(publication, step)) this.say(`  ~ another window: ${step}`)
  }

  private edit(version: number): void {
    this.version = version
    this.store.put('draft', versions[version] as ReturnType<typeof aDraft>)
  }

  /** What the pages draw their buttons from. */
  private listed(): Listed[] {
    const seen = this.look() as unknown as Listed[]
    return seen.map((publication) => {
      const slideshow = this.publisher.slideshowOf(publication)
      return { ...publication, ...(slideshow && { slideshow }) }
    })
  }

  /** Presses the button of a step. */
  private async take(publication: Listed, step: PostStep, channel?: SlideshowChannelId): Promise<boolean> {
    const { id, fingerprint } = publication
    const base = { workspaceId: 'main', fingerprint }
    const library = createPublicationLibrary({
      store: this.store,
      video: withoutVideo,
      now: () => new Date(this.clock).toISOString(),
      history: () => this.publisher.history(),
      workspaceFor: () => null,
      slideshowOf: this.publisher.slideshowOf,
      plannedTimes: () => new Map(),
    })
    const scheduledAt = new Date(this.clock + 2 * minute).toISOString()
    const channels = channel ? [channel] : preselectedRepublishChannels(publication, this.listed())
    const actions: Partial<Record<PostStep, () => unknown>> = {
      send: () => this.publisher.desktopStart(id, this.release(publication)),
      continue: () =>
        this.publisher.desktopResume(id, {
          ...base,
          confirm: CONFIRMATIONS.resume,
          channels: channel && [channel],
        }),
      plan: () => {
        const stored = this.store.get<StoredPublication>('publication', id)
        const wish = { reviewToken: stored?.reviewToken, scheduledAt, mode: 'auto-at-slot' }
        return this.publisher.schedule(id, wish)
      },
      cancel: () => publication.status !== 'uncertain' && this.publisher.cancel(id),
      stop: () => this.publisher.abandonDesktop(id, base),
      renew: () => this.prepare(),
      again: () =>
        channels.length > 0 &&
        this.publisher.republish(id, {
          ...base,
          requestId: randomUUID(),
          channels,
          confirm: CONFIRMATIONS.republish,
          contentReviewed: true,
        }),
      trash: () => library.trash({ ids: [id], trashed: true }, 'main'),
      restore: () => library.trash({ ids: [id], trashed: false }, 'main'),
    }
    const action = actions[step]
    return action ? this.press(action) : false
  }

  private slidesOf(id: string): string {
    return String(this.store.get<StoredPublication>('publication', id)?.imageHashes)
  }

  /** A post is on its way: it must be what its owner confirmed, and still wants. */
  private assertWanted(id: string): void {
    const publication = this.store.get<StoredPublication>('publication', id)
    if (publication?.status !== 'publishing') return
    const { trashedAt, replacedBy } = publication
    if (trashedAt) throw new Wrong('a post is sent out of the trash')
    if (replacedBy) throw new Wrong('a replaced version is sent')
    if (this.publisher.slideshowOf(publication)) throw new Wrong('an edited post is sent')
  }

  private release({
    reviewToken,
    accountTargets,
  }: Pick<Listed, 'reviewToken' | 'accountTargets'>): JsonRecord {
    return { workspaceId: 'main', reviewToken, confirm: CONFIRMATIONS.publish, accountTargets }
  }

  private async report(id: string, event: JsonRecord): Promise<void> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        await this.ask(`${event.platform} ${event.status}`, (publisher) =>
          publisher.desktopProgress(id, event),
        )
        return
      } catch (error) {
        if (!(error instanceof Lost) || attempt === 3) throw error
      }
    }
  }

  /** Oldest first. What the service knows already is dropped, what it doesn't believe is reported as unclear. */
  private async flush(runEnded: boolean): Promise<void> {
    while (this.outbox.length) {
      const { id, body } = this.outbox[0] as OutboxEvent
      try {
        await this.report(id, runEnded ? { ...body, runEnded } : body)
        this.outbox.shift()
      } catch (error) {
        const { code, message } = error as { code?: string; message: string }
        if (error instanceof Lost || code === 'result-later') throw error
        this.say(`  refused: ${message} ${code ?? ''}`)
        if (code === 'result-known') this.outbox.shift()
        else if (body.status === 'uncertain') throw new Error(`The outbox is stuck: ${message}`)
        else {
          const unclear = { ...body, eventId: randomUUID(), status: 'uncertain', error: message }
          this.outbox[0] = { id, body: unclear }
        }
      }
    }
  }

  private async finish(id: string, body: JsonRecord): Promise<void> {
    this.say(`  ${body.platform} ends ${body.status}`)
    this.outbox.push({ id, body: { eventId: randomUUID(), ...body } })
    if (this.chance(0.1)) this.outbox.push({ id, body: { eventId: randomUUID(), ...body } })
    await this.step()
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.flush(false)
      } catch (error) {
        const isLater = (error as { code?: string }).code === 'result-later'
        if (!(error instanceof Lost || isLater) || attempt === 3) throw error
      }
    }
  }

  private async runChannel(claim: DesktopClaim, platform: SlideshowChannelId): Promise<PlatformReceipt> {
    const { publicationId: id, workspaceId, desktopToken } = claim
    const key = `${id}:${platform}`
    if (this.attempts.has(key) || this.confirmed.has(key)) {
      throw new Stopped('Für den gewählten Kanal wurde bereits ein Sendeversuch gestartet.')
    }
    const progress = async (status: string) => {
      if (status === 'submitting') {
        this.attempts.add(key)
        await this.step()
      }
      const eventId = randomUUID()
      await this.report(id, { eventId, workspaceId, desktopToken, platform, status })
    }
    await progress('preparing')
    await this.step()
    await this.ask('manifest', (publisher) =>
      publisher.desktopManifest(id, {
        workspaceId,
        desktopToken,
        platform,
        accountProfileId: accounts[platform].profileId,
      }),
    )
    const slides = this.slidesOf(id)
    this.assertWanted(id)
    await this.step()
    if (this.chance(0.15)) throw new Stopped('Die Slide-Anzahl stimmt nicht.')
    if (platform === 'tiktok' && this.chance(0.12)) {
      // Asked for a sound, the person posts by hand.
      const post = this.receive('tiktok', slides, 'public')
      post.byHand = true
      await this.step()
      await progress('submitting')
      if (this.chance(0.5)) return this.receipt(post, 'verified-post')
      throw new Stopped('TikTok-Upload-Seite wurde verlassen.')
    }
    await progress('submitting')
    await this.step()
    const receipt = this.click(platform, slides)
    await this.step()
    return receipt
  }

  private async runClaim(claim: DesktopClaim): Promise<void> {
    const { publicationId: id, workspaceId, desktopToken, channels } = claim
    for (const platform of channels) {
      const base = { workspaceId, desktopToken, platform }
      const key = `${id}:${platform}`
      let ending: JsonRecord
      try {
        const receipt = await this.runChannel(claim, platform)
        const status = receipt.signal === 'verified-pending-post' ? 'pending-review' : 'published'
        ending = { ...base, status, receipt }
      } catch (error) {
        if (error instanceof Killed || error instanceof Wrong) throw error
        const wasSent = this.attempts.has(key) || this.confirmed.has(key)
        ending = {
          ...base,
          status: wasSent ? 'uncertain' : 'blocked',
          error: (error as Error).message || 'Keine Antwort.',
          ...(wasSent ? { autoConfirm: true } : {}),
        }
      }
      await this.finish(id, ending)
      if (ending.status === 'published') this.attempts.delete(key)
      if (ending.status === 'published' || ending.status === 'pending-review') this.confirmed.add(key)
    }
  }

  /** False when the service refuses it for good. */
  private async publish(publication: Listed): Promise<boolean> {
    const { id } = publication
    this.say(`publish ${id.slice(0, 4)}`)
    if (this.outbox.length) {
      this.say('  refused: a result waits')
      return true
    }
    let isClaimed = false
    try {
      const claim = await this.ask('claim', (publisher) =>
        publisher.desktopStart(id, this.release(publication)),
      )
      isClaimed = true
      await this.runClaim(claim)
    } catch (error) {
      if (error instanceof Wrong) throw error
      if ((error as Error).message.includes('stuck')) throw error
      this.say(`  stopped: ${(error as Error).message || (error as Error).constructor.name}`)
      // What it only knew in memory is gone.
      if (error instanceof Killed) this.confirmed.clear()
      return isClaimed || error instanceof Lost || error instanceof Killed
    }
    return true
  }

  // The person

  private async prepare(channels: readonly SlideshowChannelId[] = ['tiktok', 'instagram']) {
    this.captions += 1
    const pictures = [2 * this.version + 1, 2 * this.version + 2]
    // Also with a login that was made anew, and always with another search for music.
    const request = await aReviewedRequest({
      musicQuery: `Jazz ${this.captions}`,
      images: await Promise.all(pictures.map((number) => aSlidePicture(number))),
      channels,
      accountTargets: Object.fromEntries(channels.map((channel) => [channel, accounts[channel]])),
    })
    return this.publisher.prepare(request)
  }

  private isDone(channel: SlideshowChannelId): boolean {
    return this.look().some(({ channels }) =>
      ['published', 'reported'].includes(String(channels[channel]?.status)),
    )
  }

  /** Twenty minutes later: hanging posts have arrived or never will, and the desktop program has caught up. */
  private async wait(): Promise<void> {
    this.clock += 20 * minute
    // The person may close the program and open it again, also on another Mac: the service alone must suffice.
    if (this.chance(0.4)) this.confirmed.clear()
    if (this.isMoved) this.attempts.clear()
    if (this.fault(0.05, 'the clock is set back')) this.clock -= 60 * minute
    for (const post of this.posts) {
      if (post.visible === 'arriving') post.visible = this.chance(0.5) ? 'public' : 'never'
      if (post.visible === 'review') post.visible = this.chance(0.7) ? 'public' : 'review'
    }
    while (this.delayed.length) await this.deliverDelayed()
    await this.flush(true).catch((error: unknown) => {
      const isLater = (error as { code?: string }).code === 'result-later'
      if (!(error instanceof Lost || isLater)) throw error
    })
  }

  /** Does the next thing that the publications offer for a channel. */
  private async next(channel: SlideshowChannelId): Promise<unknown> {
    const publications = this.listed()
    const running = publications.find(({ status }) => status === 'publishing')
    if (running) {
      this.say(`end the lost run of ${running.id.slice(0, 4)}`)
      return this.take(running, 'stop')
    }
    const planned = publications.find(({ status }) => status === 'scheduled')
    if (planned) return this.take(planned, 'cancel')
    const postOf = (publication: Listed) => this.existing(channel, String(publication.imageHashes))
    const stateIn = ({ channels }: Listed) => channels[channel]?.status
    // Whoever was told that the app looks for the post doesn't report it.
    const isReported = this.outbox.some(({ body }) => body.platform === channel)
    const byHand = publications.find((publication) => {
      const state = stateIn(publication)
      return state && state !== 'uncertain' && postOf(publication)?.byHand
    })
    if (byHand && !isReported) {
      this.say(`${channel}: posted by hand`)
      const { id, fingerprint } = byHand
      const report = { platform: channel, fingerprint, confirm: CONFIRMATIONS.postedByHand }
      if (await this.press(() => this.publisher.reportManual(id, report))) return
    }
    for (const publication of publications) {
      const isOffered = channelSteps(publication, channel).includes('send')
      if (isOffered && (await this.publish(publication))) return
    }
    for (const publication of publications) {
      const { id, status, fingerprint } = publication
      const state = stateIn(publication)
      const post = postOf(publication)
      const offered = channelSteps(publication, channel)
      const isOpen = state === 'uncertain' || state === 'pending-review'
      if (status !== 'blocked' && status !== 'uncertain') continue
      if (isOpen && post) {
        this.say(`${channel}: the post is there (${post.visible})`)
        if (post.visible === 'review') return
        const receipt = this.receipt(post, 'verified-post')
        const found = { workspaceId: 'main', fingerprint, platform: channel, receipt }
        if (await this.press(() => this.publisher.reconcile(id, found))) return
      }
      if (isOpen && !post && offered.includes('again')) {
        this.say(`${channel}: nothing there, post ${id.slice(0, 4)} again`)
        if (await this.take(publication, 'again', channel)) return
      }
      if (offered.includes('continue')) {
        this.say(`${channel}: go on with ${id.slice(0, 4)}`)
        if (await this.take(publication, 'continue', channel)) return
      }
    }
    const trashed = publications.find((one) => one.trashedAt && stateIn(one))
    if (trashed && (await this.take(trashed, 'restore'))) return this.say(`${channel}: out of the trash`)
    // The others may be out already.
    this.say(`${channel}: prepare anew`)
    await this.press(() => this.prepare([channel]))
  }

  private async press(action: () => unknown): Promise<boolean> {
    try {
      await action()
      return true
    } catch (error) {
      if (error instanceof Killed) {
        this.publisher = this.startService()
        return true
      }
      this.say(`  refused: ${(error as Error).message}`)
      return false
    }
  }

  /** Lives until both channels are settled. Throws when the person is left with nothing to do. */
  async live(): Promise<void> {
    const open = () => (['instagram', 'tiktok'] as const).filter((channel) => !this.isDone(channel))
    for (let round = 0; round < 80 && open().length; round += 1) {
      const channel = this.pick(open())
      if (this.chance(0.3)) await this.meddle()
      await this.next(channel)
      this.assertHonest()
      await this.wait()
      this.assertHonest()
    }
    if (open().length) throw new Error(`no way on for ${open().join(' and ')}`)
  }

  /** Nothing may be called sent that isn't there. */
  private assertHonest(): void {
    for (const { channels } of this.look()) {
      for (const [channel, { status, url }] of Object.entries(channels)) {
        if (status !== 'published' && status !== 'pending-review') continue
        const isThere = this.posts.some(
          (post) => post.channel === channel && post.visible !== 'never' && (!url || post.url === url),
        )
        if (!isThere) throw new Error(`${channel} is called ${status} but has no such post`)
      }
    }
  }
}
