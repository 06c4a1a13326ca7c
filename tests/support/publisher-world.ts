import { randomUUID } from 'node:crypto'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { createPublisher, type Publisher } from '../../server/publishing/publisher.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { DesktopClaim, PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { accounts, aDraft, aReviewedRequest } from './publishing.ts'

// A small world in which one slideshow is posted: a service and a desktop program that are killed at any step, a
// network that loses, repeats and delays, two platforms with moods, and a person who follows what is offered.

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
/** The person closed the composer, or it failed; `sent` says what the desktop program believes. */
class Stopped extends Error {}

interface Post {
  channel: SlideshowChannelId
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

  private existing(channel: SlideshowChannelId): Post | undefined {
    return this.posts.find((post) => post.channel === channel && post.visible !== 'never')
  }

  private receive(channel: SlideshowChannelId, visible: Post['visible']): Post {
    if (this.existing(channel)) throw new Error(`${channel} got the slides twice`)
    const number = this.posts.length + 1
    const id = (BigInt(Math.floor(this.clock / 1000)) << 32n) + BigInt(number)
    const url =
      channel === 'tiktok'
        ? `https://www.tiktok.com/@my.shop/photo/${id}`
        : `https://www.instagram.com/p/C${number}/`
    const post: Post = { channel, url, postedAt: this.clock, visible }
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
  private click(channel: SlideshowChannelId): PlatformReceipt {
    const moods: Moods[] = ['accepts', 'accepts', 'refuses', 'hangs', 'loses its answer', 'says nothing']
    const mood = this.pick(channel === 'tiktok' ? [...moods, 'reviews'] : moods)
    this.say(`  ${channel} ${mood}`)
    switch (mood) {
      case 'accepts': {
        const receipt = this.receipt(this.receive(channel, 'public'), 'explicit-success')
        return this.chance(0.3) ? { ...receipt, url: null } : receipt
      }
      case 'reviews':
        return this.receipt(this.receive(channel, 'review'), 'verified-pending-post')
      case 'loses its answer':
        this.receive(channel, 'public')
        break
      case 'hangs':
        this.receive(channel, 'arriving')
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

  /** A second window, in which the person clicks what is there. Refusals are fine. */
  private async meddle(): Promise<void> {
    const publications = this.look()
    const publication = this.pick(publications)
    if (!publication) return
    const { id, fingerprint, reviewToken } = publication
    const base = { workspaceId: 'main', fingerprint }
    const clicks: Record<string, () => unknown> = {
      resume: () => this.publisher.desktopResume(id, { ...base, confirm: CONFIRMATIONS.resume }),
      'prepare again': () => this.prepare(),
      claim: () => this.publisher.desktopStart(id, this.release(reviewToken)),
      plan: () =>
        this.publisher.schedule(id, {
          reviewToken,
          scheduledAt: new Date(this.clock + 2 * minute).toISOString(),
        }),
    }
    const name = this.pick(Object.keys(clicks))
    try {
      await clicks[name]?.()
      this.say(`  ~ another window: ${name}`)
    } catch (error) {
      if (error instanceof Killed) this.publisher = this.startService()
    }
  }

  private release(reviewToken: unknown): JsonRecord {
    return {
      workspaceId: 'main',
      reviewToken,
      confirm: CONFIRMATIONS.publish,
      accountTargets: accounts,
    }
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
    await this.step()
    if (this.chance(0.15)) throw new Stopped('Die Slide-Anzahl stimmt nicht.')
    if (platform === 'tiktok' && this.chance(0.12)) {
      // Asked for a sound, the person posts by hand.
      const post = this.receive('tiktok', 'public')
      post.byHand = true
      await this.step()
      await progress('submitting')
      if (this.chance(0.5)) return this.receipt(post, 'verified-post')
      throw new Stopped('TikTok-Upload-Seite wurde verlassen.')
    }
    await progress('submitting')
    await this.step()
    const receipt = this.click(platform)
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
        if (error instanceof Killed || (error as Error).message.includes('twice')) throw error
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
  private async publish({ id, reviewToken }: { id: string; reviewToken?: unknown }): Promise<boolean> {
    this.say(`publish ${id.slice(0, 4)}`)
    if (this.outbox.length) {
      this.say('  refused: a result waits')
      return true
    }
    let isClaimed = false
    try {
      const claim = await this.ask('claim', (publisher) =>
        publisher.desktopStart(id, this.release(reviewToken)),
      )
      isClaimed = true
      await this.runClaim(claim)
    } catch (error) {
      if ((error as Error).message.includes('twice')) throw error
      if ((error as Error).message.includes('stuck')) throw error
      this.say(`  stopped: ${(error as Error).message || (error as Error).constructor.name}`)
      // What it only knew in memory is gone.
      if (error instanceof Killed) this.confirmed.clear()
      return isClaimed || error instanceof Lost || error instanceof Killed
    }
    return true
  }

  // The person

  private async prepare() {
    this.captions += 1
    // Also with a login that was made anew, and always with another search for music.
    const request = await aReviewedRequest({ musicQuery: `Jazz ${this.captions}` })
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
    const publications = this.look()
    const running = publications.find(({ status }) => status === 'publishing')
    if (running) {
      this.say(`end the lost run of ${running.id.slice(0, 4)}`)
      return this.press(() => this.publisher.abandonDesktop(running.id, { workspaceId: 'main' }))
    }
    const planned = publications.find(({ status }) => status === 'scheduled')
    if (planned) return this.press(() => this.publisher.cancel(planned.id))
    const post = this.existing(channel)
    const stateIn = ({ channels }: (typeof publications)[number]) => channels[channel]?.status
    // Whoever was told that the app looks for the post doesn't report it.
    const isReported = this.outbox.some(({ body }) => body.platform === channel)
    if (
      post?.byHand &&
      !isReported &&
      !publications.some((publication) => stateIn(publication) === 'uncertain')
    ) {
      this.say(`${channel}: posted by hand`)
      const { id, fingerprint } = publications.find((publication) => stateIn(publication)) ?? {}
      const report = { platform: channel, fingerprint, confirm: CONFIRMATIONS.postedByHand }
      if (await this.press(() => this.publisher.reportManual(String(id), report))) return
    }
    for (const publication of publications) {
      if (publication.status !== 'ready' || stateIn(publication) !== 'ready') continue
      if (await this.publish(publication)) return
    }
    for (const publication of publications) {
      const { id, status, fingerprint } = publication
      const state = stateIn(publication)
      const base = { workspaceId: 'main', fingerprint, platform: channel }
      const isOpen = state === 'uncertain' || state === 'pending-review'
      if (status !== 'blocked' && status !== 'uncertain') continue
      if (isOpen && post) {
        this.say(`${channel}: the post is there (${post.visible})`)
        if (post.visible === 'review') return
        const receipt = this.receipt(post, 'verified-post')
        if (await this.press(() => this.publisher.reconcile(id, { ...base, receipt }))) return
      }
      if (isOpen && !post) {
        this.say(`${channel}: nothing there, post ${id.slice(0, 4)} again`)
        const request = {
          ...base,
          requestId: randomUUID(),
          channels: [channel],
          confirm: CONFIRMATIONS.republish,
          contentReviewed: true,
        }
        if (await this.press(() => this.publisher.republish(id, request))) return
      }
      if (state === 'blocked' || state === 'ready') {
        this.say(`${channel}: go on with ${id.slice(0, 4)}`)
        const resume = { ...base, confirm: CONFIRMATIONS.resume, channels: [channel] }
        if (await this.press(() => this.publisher.desktopResume(id, resume))) return
      }
    }
    this.say(`${channel}: prepare anew`)
    await this.press(() => this.prepare())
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
