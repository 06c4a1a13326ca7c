import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { claimedChannels } from '../../server/publishing/desktop-claim.ts'
import type { Publisher } from '../../server/publishing/publisher.ts'
import type { WorkRecord } from '../../server/youtube/workflow-records.ts'
import {
  channelsWithSlides,
  preselectedRepublishChannels,
  sendRequest,
} from '../../src/clients/publication-recovery.ts'
import { AppError, assertNever, messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { drawnContentHash } from '../../src/models/drafts/drawn-content.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { isReportedDeleted } from '../../src/models/publishing/deletion-state.ts'
import type { DesktopClaim, PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import {
  COMPUTER_ONLY,
  channelSteps,
  type PostStep,
  postState,
  postSteps,
} from '../../src/models/publishing/post-steps.ts'
import { newsUntil } from '../../src/models/publishing/publication-evidence.ts'
import type { AccountTargets, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { AccountTarget } from '../../src/models/publishing/publication-types.ts'
import { type Answer, type Door, PostingService } from './posting-service.ts'
import { accounts, aDraft, aReviewedRequest, aSlidePicture } from './publishing.ts'
import { SHORTS_CHANNEL, ShortsInTurn } from './shorts-in-turn.ts'

// A small world in which one slideshow is posted: a service and a desktop program that are killed at any step, a
// network that loses, repeats and delays, two platforms and YouTube with moods, and a person who corrects the slides
// between attempts, and presses whatever is offered at any moment.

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
const guarded: readonly PostStep[] = [
  'send',
  'continue',
  'plan',
  'cancel',
  'stop',
  'again',
  'link',
  'trash',
  'deleted',
  'found',
]
/** So refuses a service that is busy, or a computer that is closed: a moment later the same works. */
const passing = ['publisher-busy', 'daily-cap']
const channelsOf = ({ channels }: Pick<StoredPublication, 'channels'>) =>
  Object.keys(channels) as SlideshowChannelId[]

/** For the log. */
const sketch = ({
  status,
  scheduledAt,
  trashedAt,
  replacedBy,
  channels,
  planned,
  slideshow,
}: Partial<Listed>) =>
  JSON.stringify({
    status,
    ...Object.fromEntries(Object.entries(channels ?? {}).map(([name, state]) => [name, state?.status])),
    scheduledAt,
    trashedAt,
    replacedBy,
    planned: planned?.state,
    slideshow,
  })

/** Where the program still looks for the post. */
const searchedChannel = ({ channels }: Pick<StoredPublication, 'channels'>) =>
  channelsOf({ channels }).find((channel) => {
    const { status, autoConfirm } = channels[channel] ?? {}
    return status === 'uncertain' && autoConfirm?.status === 'checking'
  })

/** What the person sees of a publication. */
type Listed = ListedPublication & StoredPublication

/** The slideshow after each of its edits. */
const versions = ['', 'Heute', 'Morgen'].map((note) =>
  aDraft({ slides: aDraft().slides.map((slide) => ({ ...slide, body: `${slide.body} ${note}`.trim() })) }),
)

interface Post {
  channel: SlideshowChannelId
  account: string
  /** Names the slides that it shows. */
  slides: string
  url: string
  postedAt: number
  /** The publication that brought it. */
  from: string
  /** `arriving`: the platform took it and shows it later, or never. */
  visible: 'public' | 'review' | 'arriving' | 'never'
  /** Its owner removed it from the platform. */
  deleted?: true
  /** The person posted it, and knows. */
  byHand?: true
}

/** A video on YouTube. */
interface Short extends Pick<Post, 'from' | 'slides' | 'postedAt'> {
  id: string
}

/** A button that another window or a phone still shows, with the posts that it knew of then. */
interface OldButton {
  publication: Listed
  step: 'send' | 'continue' | 'again'
  channel: SlideshowChannelId
  posts: readonly Listed[]
}

interface OutboxEvent {
  id: string
  body: JsonRecord
}

/** Of the library. */
interface Row {
  kind: string
  document: { id: string }
}

/** The notes lie beside the pictures. */
interface Copy {
  rows: readonly Row[]
  notes: ReadonlyMap<string, string>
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
  private readonly shorts: Short[] = []
  /** Whether its owner wants a Short, too. */
  private readonly hasShort: boolean
  /** Whether its owner sends corrected slides between the attempts. Which ones are newer, a clock that is right tells. */
  private readonly corrects: boolean
  private readonly youtube: ShortsInTurn
  private readonly random: () => number
  private readonly store: CoreStore
  private readonly service: PostingService
  /** The service died in the middle of an answer. */
  private isDead = false
  /** The desktop program posts. */
  private isSending = false
  private isClosed = false
  private readonly signedOut = new Set<SlideshowChannelId>()
  private signedInAt: string | undefined
  /** The accounts as they are connected now. New posts go to the first of each channel. */
  private connected: Readonly<Record<SlideshowChannelId, readonly AccountTarget[]>> = {
    instagram: [accounts.instagram],
    tiktok: [accounts.tiktok],
  }
  /** They had left the brand for a while. */
  private readonly gone = new Set<string>()
  /** Where each post was to go at first, by its id. */
  private readonly reviewed = new Map<string, Partial<Record<string, string>>>()
  /** Posts with a time, with the channels that they had then, and their last start. */
  private plans = new Map<string, Pick<StoredPublication, 'startedAt'> & { channels: SlideshowChannelId[] }>()
  /** Posts whose time was taken back. */
  private readonly lifted = new Set<string>()
  /** Posts whose owner asked for that, also when no answer came. */
  private readonly calledOff = new Set<string>()
  /** Posts that were stopped on their way. */
  private readonly stopped = new Set<string>()
  private clock = Date.parse('2026-12-01T10:00:00Z')
  private faults: number
  /** Files of the desktop program: they outlive it. */
  private outbox: OutboxEvent[] = []
  private attempts = new Set<string>()
  private readonly confirmed = new Set<string>()
  /** Requests that a slow network still carries. */
  private readonly delayed: (() => unknown)[] = []
  private readonly oldButtons: OldButton[] = []
  private captions = 0
  private version = 0
  /** Counts the edits. */
  private edition = 0
  /** Which edit each post shows, by its id. */
  private readonly editions = new Map<string, number>()
  /** How the slideshow looked when a post got its time, or was to. */
  private readonly plannedVersions = new Map<string, number[]>()
  private readonly sentAsShown = new Set<string>()
  /** Whether the desktop program keeps losing its own record of what it sent. */
  private readonly isMoved: boolean
  private readonly data: string
  /** The post that all worlds begin with. */
  private readonly first: string
  /** A backup of the library, if there is one. */
  private copy?: Copy
  /** It was put back once. */
  private isOlderCopy = false

  constructor({ seed, data, prepared }: WorldOptions) {
    this.random = randomFrom(seed)
    this.faults = Math.floor(this.random() * 14)
    this.isMoved = this.chance(0.5)
    this.data = data
    this.first = prepared.id
    this.store = openDocumentStore({ file: ':memory:' })
    this.store.put('draft', aDraft())
    this.hasShort = this.chance(0.5)
    this.corrects = this.chance(0.6)
    const first = {
      ...prepared,
      ...this.shortWish(this.hasShort),
      createdAt: new Date(this.clock).toISOString(),
    }
    this.store.put('publication', first)
    this.youtube = new ShortsInTurn({
      publicationOf: (id) => this.store.get<StoredPublication>('publication', id),
      now: () => new Date(this.now()).toISOString(),
      upload: (publication) => this.upload(publication),
    })
    const put = <T extends { id: string }>(kind: string, document: T): T => {
      if (this.isDead || this.fault(0.03, 'the service dies before a write')) this.die()
      const stored = this.store.put(kind, document)
      if (this.fault(0.03, 'the service dies after a write')) this.die()
      return stored
    }
    const video = this.youtube.services
    this.service = new PostingService({ data, store: this.store, put, now: () => this.now(), video })
  }

  async close(): Promise<void> {
    this.faults = 0
    this.isDead = false
    await this.service.close()
    this.store.close()
    this.forgetPosts()
  }

  /** The next world has the same folder: it must not find what this one has sent. */
  private forgetPosts(): void {
    const folder = join(this.data, 'publications')
    for (const file of this.notes().keys()) rmSync(file)
    for (const id of readdirSync(folder)) if (id !== this.first) rmSync(join(folder, id), { recursive: true })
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

  /** Time passes with each look at the clock: what was sent off is later than what had been prepared by then. */
  private now(): number {
    this.clock += 1
    return this.clock
  }

  private get publisher(): Publisher {
    return this.service.publisher
  }

  private die(): never {
    this.isDead = true
    throw new Killed()
  }

  private restart(): void {
    this.isDead = false
    try {
      this.service.start()
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.restart()
    }
  }

  /** What the pages show. Planned publications fall due with it, so even this may be the service's last act. */
  private look(): ReturnType<Publisher['history']> {
    try {
      return this.publisher.history()
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.restart()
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
        if (this.chance(0.5)) this.restart()
        throw new Lost()
      }
      if (this.fault(0.15, `${name}: repeated later`)) this.delayed.push(() => operation(this.publisher))
      return answer
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.restart()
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
      if (error instanceof Killed) this.restart()
    }
  }

  /** All but what phones have asked for: they are paired anew then. */
  private rows(): Row[] {
    const rows = this.store.database
      .prepare("SELECT kind, value FROM docs WHERE kind NOT LIKE 'mobile%'")
      .all()
    return rows.map(({ kind, value }) => ({ kind: String(kind), document: JSON.parse(String(value)) }))
  }

  private notes(): Map<string, string> {
    const folder = join(this.data, 'publications')
    const files = readdirSync(folder).flatMap((id) =>
      readdirSync(join(folder, id)).map((name) => join(folder, id, name)),
    )
    const own = files.filter((file) => basename(file).startsWith('sent'))
    return new Map(own.map((file) => [file, readFileSync(file, 'utf8')]))
  }

  private makeCopy(): void {
    this.say('  . a backup')
    this.copy = { rows: this.rows(), notes: this.notes() }
  }

  /** While the program is closed, its owner puts the library back, or copies the whole backup over the data folder. */
  private putCopyBack(): void {
    const { copy } = this
    if (!copy) return
    const isWhole = this.chance(0.5)
    this.say(`  ! an older copy of ${isWhole ? 'everything' : 'the library'} is put back`)
    if (isWhole) for (const [file, note] of copy.notes) writeFileSync(file, note)
    for (const { kind, document } of this.rows()) this.store.removeDoc(kind, document.id)
    for (const { kind, document } of copy.rows) this.store.put(kind, document)
    const slides = JSON.stringify(this.store.get<Draft>('draft', 'deck')?.slides)
    this.version = versions.findIndex((version) => JSON.stringify(version.slides) === slides)
    this.edition += 1
    this.delayed.length = 0
    this.oldButtons.length = 0
    this.plans.clear()
    this.isOlderCopy = true
    this.service.isOlderCopy = true
    this.restart()
  }

  // The platforms

  /** The post that an account got with the slides of a publication. */
  private existing(channel: SlideshowChannelId, id: string): Post | undefined {
    const slides = this.slidesOf(id)
    const account = this.accountOf(id, channel)
    return this.posts.find(
      (post) =>
        post.channel === channel &&
        post.account === account &&
        post.slides === slides &&
        post.visible !== 'never' &&
        !post.deleted,
    )
  }

  private receive(channel: SlideshowChannelId, from: string, visible: Post['visible']): Post {
    const slides = this.slidesOf(from)
    const account = this.accountOf(from, channel)
    if (this.existing(channel, from)) throw new Wrong(`${channel} got the slides twice`)
    const isNewer = (post: Post) =>
      post.channel === channel &&
      post.account === account &&
      post.visible !== 'never' &&
      !post.deleted &&
      this.editionOf(post.from) > this.editionOf(from)
    if (this.corrects && !this.isWanted(from)) this.assertNotCorrected(from, this.posts.findLast(isNewer))
    const number = this.posts.length + 1
    const id = (BigInt(Math.floor(this.clock / 1000)) << 32n) + BigInt(number)
    const url =
      channel === 'tiktok'
        ? `https://www.tiktok.com/@${account}/photo/${id}`
        : `https://www.instagram.com/p/C${number}/`
    const post: Post = { channel, account, slides, from, url, postedAt: this.clock, visible }
    this.posts.push(post)
    this.say(`  > ${channel} has the post (${visible})`)
    return post
  }

  private receipt(post: Post, signal: PlatformReceipt['signal'], id: string): PlatformReceipt {
    return {
      confirmed: true,
      account: post.account,
      profileId: this.approvedProfile(id, post.channel),
      signal,
      url: post.url,
      contentMatched: true,
      verification:
        signal === 'verified-pending-post'
          ? { source: 'tiktok-studio-row', captionMatched: true, public: false, underReview: true }
          : null,
    }
  }

  private accountOf(id: string, channel: SlideshowChannelId): string {
    const publication = this.store.get<StoredPublication>('publication', id)
    return String(publication?.accountTargets?.[channel]?.expectedHandle)
  }

  private isSignedIn(id: string, channel: SlideshowChannelId): boolean {
    const account = this.accountOf(id, channel)
    const isThere = this.connected[channel].some(({ expectedHandle }) => expectedHandle === account)
    return isThere && !this.signedOut.has(channel)
  }

  /** Its account may have been connected anew since. */
  private approvedProfile(id: string, channel: SlideshowChannelId): string {
    const publication = this.store.get<StoredPublication>('publication', id)
    return String(publication?.accountTargets?.[channel]?.profileId)
  }

  /** The one final click. */
  private click(channel: SlideshowChannelId, id: string): PlatformReceipt {
    if (this.stopped.has(id)) throw new Wrong('a post goes out after its owner stopped it')
    const moods: Moods[] = ['accepts', 'accepts', 'refuses', 'hangs', 'loses its answer', 'says nothing']
    const mood = this.pick(channel === 'tiktok' ? [...moods, 'reviews'] : moods)
    this.say(`  ${channel} ${mood}`)
    switch (mood) {
      case 'accepts': {
        const receipt = this.receipt(this.receive(channel, id, 'public'), 'explicit-success', id)
        return this.chance(0.3) ? { ...receipt, url: null } : receipt
      }
      case 'reviews':
        return this.receipt(this.receive(channel, id, 'review'), 'verified-pending-post', id)
      case 'loses its answer':
        this.receive(channel, id, 'public')
        break
      case 'hangs':
        this.receive(channel, id, 'arriving')
        break
      default:
    }
    throw new Stopped('Keine eindeutige neue Plattform-Bestätigung erhalten.')
  }

  private shortWish = (isWanted: boolean) =>
    isWanted
      ? ({
          youtubeEnabled: true,
          youtubeChannelId: SHORTS_CHANNEL,
          youtubeStartPolicy: 'after-social-attempts',
        } as const)
      : { youtubeEnabled: false }

  private upload({
    id,
    republishOf,
    youtubeOnlyRepublish,
    createdAt,
  }: StoredPublication): Partial<WorkRecord> {
    const slides = this.slidesOf(id)
    const same = this.shorts.findLast((short) => short.slides === slides)
    const published = (short: Short) => ({
      status: 'published' as const,
      providerVideoId: short.id,
      videoUrl: `https://www.youtube.com/shorts/${short.id}`,
    })
    // The publisher of Shorts finds it by its slides.
    if (same && !republishOf) return published(same)
    if (this.corrects && !this.isWanted(id)) {
      const preparedAt = (of: string) => this.store.get<StoredPublication>('publication', of)?.createdAt ?? ''
      // Whoever sent the earlier one again beside its planned correction wants both, whichever is made first.
      const isWantedBeside = (other: string) => youtubeOnlyRepublish && preparedAt(other) < createdAt
      const isNewer = ({ from }: Short) => this.editionOf(from) > this.editionOf(id) && !isWantedBeside(from)
      this.assertNotCorrected(id, this.shorts.findLast(isNewer))
    }
    if (this.corrects) this.assertNotCorrected(id, same)
    const mood = this.pick(['accepts', 'accepts', 'refuses', 'loses its answer'] as const)
    this.say(`  youtube ${mood} ${id.slice(0, 4)}`)
    if (mood === 'refuses') return { status: 'failed', failurePhase: 'before-upload', error: 'Kein Upload.' }
    const short = { id: `video-${this.shorts.length + 1}`, from: id, slides, postedAt: this.clock }
    this.shorts.push(short)
    return mood === 'accepts' ? published(short) : { status: 'upload-ambiguous', reconcileRequired: true }
  }

  // The desktop program

  /** Between any two steps the program may die, and other things happen. */
  private async step(): Promise<void> {
    this.clock += 10_000
    if (this.chance(0.02)) this.makeCopy()
    if (this.chance(0.3)) this.youtube.advance()
    if (this.delayed.length && this.chance(0.12)) await this.deliverDelayed()
    if (this.fault(0.03, 'the service restarts')) this.restart()
    if (this.fault(0.04, 'the desktop program dies')) throw new Killed()
    if (this.fault(0.04, 'the power fails')) {
      this.restart()
      throw new Killed()
    }
    if (this.chance(0.06)) await this.meddle()
  }

  /** What had yet to be sent gets a time, while the program may still report on the other channel. */
  private async planRest(): Promise<void> {
    const stopped = (await this.listed()).find(
      (post) => post.status === 'uncertain' && postSteps(post).includes('plan'),
    )
    if (!stopped) return
    this.say(`  ~ the rest of ${stopped.id.slice(0, 4)} is planned`)
    await this.takeOffered(stopped, 'plan')
    this.assertPlansKept()
  }

  /** A second window or a phone, in which the person edits, or presses something that is offered. */
  private async meddle(): Promise<void> {
    if (this.chance(0.1)) return this.pressOldButton()
    const publication = this.pick(await this.listed())
    if (!publication) return
    const door: Door = this.chance(0.5) ? 'phone' : 'computer'
    const offered = postSteps(publication)
    const hidden = guarded.filter(
      (step) =>
        !offered.includes(step) &&
        !channelsOf(publication).some((one) => channelSteps(publication, one).includes(step)) &&
        !(step === 'trash' && publication.trashedAt) &&
        // Of two devices that go on with a post at once, the second takes up what the first has opened.
        !(step === 'continue' && publication.status === 'ready' && publication.resumeChannels?.length) &&
        // Nothing is sent by it, whenever it ends.
        !(step === 'cancel' && searchedChannel(publication)),
    )
    // Whoever has an older page open presses what is no longer offered, too.
    if (this.chance(0.2) && hidden.length > 0) {
      const step = this.pick(hidden)
      const before = JSON.stringify(this.store.list('publication'))
      const { body } = await this.take(publication, step, { door })
      if (body.code !== 'gone' && before !== JSON.stringify(this.store.list('publication'))) {
        throw new Wrong(`"${step}" works although it isn't offered: ${sketch(publication)}`)
      }
      return
    }
    const isPlanned = publication.status === 'scheduled'
    if (isPlanned && this.chance(0.3)) return this.sendBeforeItsTime(publication, door)
    const step = this.pick([...offered, 'edit', 'prepare', 'connect', 'plan for both accounts'] as const)
    if (step === 'plan for both accounts')
      return this.planForBoth(this.pick(['tiktok', 'instagram'] as const))
    if (step === 'connect') {
      this.signIn(this.pick(['tiktok', 'instagram'] as const), this.pick(['my.shop', 'second.shop']))
      return
    }
    if (step === 'edit') {
      this.edit()
      return
    }
    if (door === 'phone' && step !== 'prepare' && COMPUTER_ONLY.has(step)) return
    this.say(`  ~ another ${door === 'phone' ? 'phone' : 'window'}: ${step} ${publication.id.slice(0, 4)}`)
    if (step === 'prepare') await this.prepare({ door })
    else await this.takeOffered(publication, step, { door })
  }

  /** Another window has the same slides ready, too, and asks whether to send them. */
  private async prepareBeside(channel: SlideshowChannelId): Promise<void> {
    const { ok, body } = await this.prepare({ channels: [channel] })
    const posts = await this.listed()
    const publication = ok && posts.find(({ id }) => id === body.id)
    if (!publication || !channelSteps(publication, channel).includes('send')) return
    this.say(`  ~ another window has ${publication.id.slice(0, 4)} ready for ${channel}`)
    this.oldButtons.push({ publication, step: 'send', channel, posts })
  }

  /** Somebody comes back to a page that they had left open. Whatever went out since, it must not go out twice. */
  private async pressOldButton(): Promise<void> {
    if (this.isSending) return
    const [button] = this.oldButtons.splice(Math.floor(this.random() * this.oldButtons.length), 1)
    if (!button) return
    const { publication, step, channel, posts } = button
    const door: Door = this.chance(0.5) ? 'phone' : 'computer'
    this.say(`  ~ an old page on the ${door}: ${step} ${publication.id.slice(0, 4)} for ${channel}`)
    if (step === 'send' && door === 'computer') {
      await this.publish(publication)
      return
    }
    const { ok, body } = await this.take(publication, step, { door, channel, posts })
    if (!ok || door === 'phone') return
    // The page sends at once what it has got ready.
    const prepared = (await this.listed()).find(({ id }) => id === body.id)
    if (prepared && postSteps(prepared).includes('send')) await this.publish(prepared)
  }

  /** One slideshow, at a time of its own on each account of a channel. An automation may have planned one of them. */
  private async planForBoth(channel: SlideshowChannelId): Promise<void> {
    for (const expectedHandle of ['my.shop', 'second.shop']) {
      const known = this.connected[channel].find((own) => own.expectedHandle === expectedHandle)
      const account = known ?? { profileId: `${channel}-${this.clock}`, expectedHandle }
      const others = this.connected[channel].filter((own) => own !== known)
      this.connected = { ...this.connected, [channel]: [account, ...others] }
      const automationRunId = this.chance(0.3) ? randomUUID() : undefined
      this.say(`  ~ ${automationRunId ? 'an automation plans' : 'planned'} for ${channel} ${expectedHandle}`)
      const { ok, body } = await this.prepare({ channels: [channel], automationRunId })
      const prepared = ok && (await this.listed()).find(({ id }) => id === body.id)
      const isOpen = prepared && !prepared.planned && postSteps(prepared).includes('plan')
      if (isOpen) await this.take(prepared, 'plan', { automationRunId })
    }
  }

  /** Corrects the slides, or goes back to what they were. */
  private edit(): void {
    this.version = (this.version + (this.chance(0.5) ? 1 : 2)) % versions.length
    this.edition += 1
    this.store.put('draft', versions[this.version] as ReturnType<typeof aDraft>)
    this.say(`  ~ the slideshow is edited: version ${this.version}`)
  }

  /** Of what was made from another post, that one says it. */
  private editionOf(id: string): number {
    const { republishOf } = this.store.get<StoredPublication>('publication', id) ?? {}
    return this.editions.get(id) ?? (republishOf ? this.editionOf(republishOf) : 0)
  }

  /** What its owner has corrected and sent since stays the last word, unless they ask for the earlier one by name. */
  private assertNotCorrected(id: string, newer: Pick<Post, 'from' | 'postedAt'> | undefined): void {
    const { republishOf, createdAt = '' } = this.store.get<StoredPublication>('publication', id) ?? {}
    if (!newer || (republishOf && newer.postedAt <= Date.parse(createdAt))) return
    throw new Wrong(
      `an earlier version goes out after its correction: ${id.slice(0, 4)} after ${newer.from.slice(0, 4)}`,
    )
  }

  /** Its owner sees these slides, or did so when they pressed the button. */
  private isWanted(id: string): boolean {
    return this.sentAsShown.has(id) || this.isPresent(id)
  }

  private isPresent(id: string): boolean {
    const { manifest } = this.store.get<StoredPublication>('publication', id) ?? {}
    return JSON.stringify(manifest?.slides) === JSON.stringify(versions[this.version]?.slides)
  }

  /** What the pages draw their buttons from. */
  private async listed(): Promise<Listed[]> {
    const { body } = await this.request('computer', 'publications')
    return (body.publications as Listed[] | undefined) ?? this.listed()
  }

  /** Whoever gets no answer sees that the service has started again. */
  private async request(door: Door, path: string, body?: JsonRecord): Promise<Answer> {
    const answer = await this.service.ask(door, path, body).catch((error: unknown) => {
      if (!this.isDead) throw error
    })
    if (answer && !this.isDead) return answer
    this.restart()
    return { ok: false, body: { code: 'gone' } }
  }

  /** A button that is there does what it says, unless something else is on its way. */
  private async takeOffered(
    publication: Listed,
    step: PostStep,
    options: { door?: Door; channel?: SlideshowChannelId } = {},
  ): Promise<boolean> {
    const { ok, body } = await this.take(publication, step, options)
    if (ok || body.code === 'gone') return true
    // An earlier attempt waits; whoever asks is led there.
    const waiting = (await this.listed()).find(({ id }) => id === body.publicationId)
    if (waiting && postSteps(waiting).length > 0) return false
    const isPublishing = this.look().some(({ status }) => status === 'publishing')
    const isBusy = this.isSending || isPublishing || passing.includes(String(body.code)) || this.isClosed
    if (!isBusy) throw new Wrong(`"${step}" is offered and refused: ${body.error} ${sketch(publication)}`)
    return false
  }

  /** Presses the button of a step. */
  private async take(
    publication: Listed,
    step: PostStep,
    {
      door = 'computer',
      channel,
      automationRunId,
      posts,
    }: {
      door?: Door
      channel?: SlideshowChannelId
      automationRunId?: string
      /** What the page knows; without it, all that there is. */
      posts?: readonly Listed[]
    } = {},
  ): Promise<Answer> {
    const { id, fingerprint, planned } = publication
    const own = `publications/${id}`
    const isShortAlone = channelsOf(publication).length === 0
    const startShort = (of: string, print: unknown) =>
      this.request(door, `publications/${of}/youtube-start`, {
        fingerprint: print,
        confirm: CONFIRMATIONS.startYoutube,
      })
    const offering = channelsOf(publication).filter((one) => channelSteps(publication, one).includes(step))
    const platform =
      channel ?? (this.pick(offering.length > 0 ? offering : channelsOf(publication)) as SlideshowChannelId)
    const isPhone = door === 'phone'
    if (isPhone) await this.openComputer()
    const nothing: Answer = { ok: true, body: {} }
    const send = (method: string, payload: JsonRecord) =>
      this.request(
        door,
        method === 'prepareAndPublishPublication' ? 'mobile-publications' : 'mobile-commands',
        { requestId: randomUUID(), method, payload: { ...payload, workspaceId: 'main' } },
      )
    const work = async (): Promise<Answer> => {
      switch (step) {
        case 'send':
          if (isShortAlone || (channel as string) === 'youtube') return startShort(id, fingerprint)
          return isPhone
            ? send('publishPublication', sendRequest(publication, 'main'))
            : this.request(door, `${own}/desktop-start`, sendRequest(publication, 'main'))
        case 'continue': {
          const input = {
            workspaceId: 'main',
            fingerprint,
            confirm: CONFIRMATIONS.resume,
            channels: [platform],
          }
          return isPhone
            ? send('prepareAndPublishPublication', { resume: { publicationId: id, input } })
            : this.request(door, `${own}/desktop-resume`, input)
        }
        case 'again': {
          const channels = channel
            ? [channel]
            : preselectedRepublishChannels(publication, await this.listed())
          if (channels.length === 0) return nothing
          const requestId = randomUUID()
          const input = {
            ...(!isPhone && { accountTargets: this.targetsAgain(publication, channels) }),
            fingerprint,
            requestId,
            channels,
            knownUntil: newsUntil(posts ?? (await this.listed())),
            confirm: CONFIRMATIONS.republish,
            contentReviewed: true,
          }
          if (isPhone) {
            return send('prepareAndPublishPublication', { requestId, republish: { sourceId: id, input } })
          }
          const answer = await this.request(door, `${own}/republish`, input)
          const isAlone = answer.ok && channels.join() === 'youtube'
          return isAlone ? startShort(String(answer.body.id), answer.body.fingerprint) : answer
        }
        case 'plan': {
          const slotAt = new Date(this.clock + (2 + Math.floor(this.random() * 40)) * minute).toISOString()
          this.lifted.delete(id)
          // An answer may get lost, and the time is set all the same.
          this.plannedVersions.set(id, [...(this.plannedVersions.get(id) ?? []), this.version])
          // The plan shows an unclear post at its first time, and moves that.
          const unclear = this.store
            .list<{ id: string; publicationId?: string; state?: string }>('schedule-job')
            .find((job) => job.publicationId === id && job.state === 'uncertain')
          const shown = planned ?? (unclear && this.chance(0.7) ? unclear : undefined)
          return shown
            ? this.request(door, `schedule/jobs/${shown.id}/reschedule`, { slotAt, timezone: 'UTC' })
            : this.request(door, 'schedule/jobs', {
                publicationId: id,
                reviewToken: publication.reviewToken ?? null,
                slotAt,
                timezone: 'UTC',
                idempotencyKey: randomUUID(),
                automationRunId,
              })
        }
        case 'cancel': {
          const searched = searchedChannel(publication)
          if (planned) return this.request(door, `schedule/jobs/${planned.id}/cancel`, {})
          if (publication.status === 'scheduled' || !searched) return this.request(door, `${own}/cancel`, {})
          return this.request(door, `${own}/auto-confirm`, {
            platform: searched,
            fingerprint,
            status: 'stopped',
          })
        }
        case 'stop':
          return this.request(door, `${own}/desktop-abandon`, {})
        case 'renew':
          return this.renew(door)
        case 'look':
          return isPhone && platform
            ? send('openAccountProfile', { platform, ...publication.accountTargets?.[platform] })
            : nothing
        case 'reconnect':
          if (!platform) return nothing
          if (isPhone)
            return send('openAccountProfile', { platform, ...publication.accountTargets?.[platform] })
          this.signIn(platform, publication.accountTargets?.[platform]?.expectedHandle)
          return nothing
        case 'link':
          return this.link(publication, platform, door)
        case 'by-hand':
          return this.request(door, `${own}/manual-report`, {
            platform,
            fingerprint,
            confirm: CONFIRMATIONS.postedByHand,
          })
        case 'deleted':
        case 'found':
          return this.request(door, `${own}/channel-deleted`, {
            channel: platform,
            fingerprint,
            isThere: step === 'found',
            confirm: CONFIRMATIONS.channelPostDeleted,
          })
        case 'trash':
        case 'restore':
          return this.request(door, 'publications/trash', { ids: [id], trashed: step === 'trash' })
        default:
          return assertNever(step)
      }
    }
    if (step === 'cancel') this.calledOff.add(id)
    const answer = await work()
    // What is thrown away loses its time, also when it is restored at once.
    if ((step === 'cancel' || step === 'trash') && answer.ok) this.lifted.add(id)
    // Whoever goes on with it after an edit wants it as it is, also once they have signed in for it.
    const isWantedSo = step === 'plan' || step === 'continue'
    if (isWantedSo && answer.ok) this.plannedVersions.set(id, [this.version])
    if (step === 'stop' && answer.ok) this.stopped.add(id)
    if (!answer.ok) this.say(`  refused: ${answer.body.error ?? answer.body.code}`)
    if (isPhone) await this.servePhone()
    return answer
  }

  /** Publishes the slideshow as it is, on the channels that don't have it. */
  private async renew(door: Door): Promise<Answer> {
    const draft = this.store.get<Draft>('draft', 'deck') as Draft
    const present = {
      draftId: draft.id,
      drawnHash: drawnContentHash(draft),
      accountTargets: this.targets(),
      youtubeChannelId: SHORTS_CHANNEL,
    }
    const taken = channelsWithSlides(present, await this.listed())
    const channels = (['tiktok', 'instagram'] as const).filter((channel) => !taken.includes(channel))
    const short = this.hasShort && !taken.includes('youtube')
    return channels.length > 0 ? this.prepare({ door, channels, short }) : { ok: true, body: {} }
  }

  /** The person names the post, and the desktop program has read it. */
  private async link(publication: Listed, platform: SlideshowChannelId, door: Door): Promise<Answer> {
    const post = this.existing(platform, publication.id)
    // Nothing to name.
    const isNamed = this.look().some(({ channels }) => channels[platform]?.url === post?.url)
    if (post?.visible !== 'public' || post.from !== publication.id || isNamed) return { ok: true, body: {} }
    const verification = {
      source: 'linked-post-readback',
      accountMatched: true,
      captionMatched: true,
      postedAt: post.postedAt,
    }
    return this.request(door, `publications/${publication.id}/link-post`, {
      platform,
      fingerprint: publication.fingerprint,
      source: 'recent',
      receipt: { ...this.receipt(post, 'verified-post', publication.id), verification },
    })
  }

  private signIn(
    channel: SlideshowChannelId,
    expectedHandle = String(this.connected[channel][0]?.expectedHandle),
  ): void {
    this.signedOut.delete(channel)
    this.signedInAt = new Date(this.clock).toISOString()
    const others = this.connected[channel].filter((own) => own.expectedHandle !== expectedHandle)
    const known = this.connected[channel].find((own) => own.expectedHandle === expectedHandle)
    // The account may have been removed and connected again.
    const account =
      known && this.chance(0.5) ? known : { profileId: `${channel}-${this.clock}`, expectedHandle }
    // A new one takes the place of the others, or stands beside them.
    const left = known || this.chance(0.5) ? others : []
    for (const other of others) if (!left.includes(other)) this.gone.add(`${channel} ${other.expectedHandle}`)
    this.connected = { ...this.connected, [channel]: [account, ...left] }
    this.say(`  . ${channel} has ${this.connected[channel].map((own) => own.expectedHandle).join(' and ')}`)
  }

  private targets(): Record<SlideshowChannelId, AccountTarget> {
    const [instagram = accounts.instagram] = this.connected.instagram
    const [tiktok = accounts.tiktok] = this.connected.tiktok
    return { instagram, tiktok }
  }

  /** What is sent again goes where it went, if that account is still there. */
  private targetsAgain({ id }: Listed, channels: readonly string[]): AccountTargets | undefined {
    const targets = (['tiktok', 'instagram'] as const)
      .filter((channel) => channels.includes(channel))
      .map((channel) => {
        const own = this.accountOf(id, channel)
        const same = this.connected[channel].find(({ expectedHandle }) => expectedHandle === own)
        return [channel, same ?? this.targets()[channel]]
      })
    return targets.length > 0 ? Object.fromEntries(targets) : undefined
  }

  private slidesOf(id: string): string {
    return String(this.store.get<StoredPublication>('publication', id)?.imageHashes)
  }

  /** A post is on its way: it must be what its owner confirmed, and still wants. */
  private assertWanted(id: string): void {
    const publication = this.store.get<StoredPublication>('publication', id)
    if (publication?.status !== 'publishing') return
    const { trashedAt, replacedBy, republishOf, resumeImmutable } = publication
    if (trashedAt) throw new Wrong('a post is sent out of the trash')
    if (replacedBy) throw new Wrong('a replaced version is sent')
    // Whoever repeats a post or goes on with it wants it as it was.
    if (!this.isPresent(id) && !republishOf && !resumeImmutable) throw new Wrong('an edited post is sent')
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
        // An older copy of the library may never have heard of the run.
        const isUnknown = this.isOlderCopy && body.status === 'uncertain'
        if (code === 'result-known' || isUnknown) this.outbox.shift()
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
    const progress = async (status: string, details: JsonRecord = {}) => {
      if (status === 'submitting') {
        this.attempts.add(key)
        await this.step()
      }
      const eventId = randomUUID()
      await this.report(id, { eventId, workspaceId, desktopToken, platform, status, ...details })
    }
    await progress('preparing')
    if (this.fault(0.05, `${platform} is signed out`)) this.signedOut.add(platform)
    if (!this.isSignedIn(id, platform)) throw new Stopped('login-required')
    await this.step()
    await this.ask('manifest', (publisher) =>
      publisher.desktopManifest(id, {
        workspaceId,
        desktopToken,
        platform,
        accountProfileId: this.approvedProfile(id, platform),
      }),
    )
    this.assertWanted(id)
    await this.step()
    if (this.chance(0.15)) throw new Stopped('Die Slide-Anzahl stimmt nicht.')
    if (platform === 'tiktok' && this.chance(0.12)) {
      // Asked for a sound, the person posts by hand.
      await progress('preparing', { attention: 'music' })
      const post = this.receive('tiktok', id, 'public')
      post.byHand = true
      await this.step()
      await progress('submitting')
      if (this.chance(0.5)) return this.receipt(post, 'verified-post', id)
      throw new Stopped('TikTok-Upload-Seite wurde verlassen.')
    }
    await progress('submitting')
    if (this.fault(0.08, 'the service restarts over the last button')) {
      this.restart()
      await this.planRest()
    }
    await this.step()
    const receipt = this.click(platform, id)
    await this.step()
    return receipt
  }

  private async runClaim(claim: DesktopClaim): Promise<void> {
    this.isSending = true
    try {
      await this.runChannels(claim)
    } finally {
      this.isSending = false
    }
  }

  private async runChannels(claim: DesktopClaim): Promise<void> {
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

  /** The desktop program is asked to send a post, by a page, a phone or the plan. */
  private async claim(id: string, release: JsonRecord): Promise<DesktopClaim> {
    const isBusy = this.outbox.length > 0 || this.isSending
    if (isBusy) throw new AppError('Ein Ergebnis wird noch gespeichert.', { code: 'publisher-busy' })
    const claim = await this.ask('claim', (publisher) => publisher.desktopStart(id, release))
    if (release.isBeforeItsTime && this.lifted.has(id))
      throw new Wrong('a post goes out after it was taken off the plan')
    if (this.isPresent(id)) this.sentAsShown.add(id)
    else this.sentAsShown.delete(id)
    await this.youtube.services.enqueue(id)
    this.stopped.delete(id)
    return claim
  }

  /** Carries out what was claimed, as far as the program lives. */
  private async run(claim: DesktopClaim): Promise<void> {
    try {
      await this.runClaim(claim)
    } catch (error) {
      if (error instanceof Wrong || messageOf(error).includes('stuck')) throw error
      this.say(`  stopped: ${messageOf(error) || (error as Error).constructor.name}`)
      // What it only knew in memory is gone.
      if (error instanceof Killed) this.confirmed.clear()
    }
  }

  /** False when the service refuses it for good. */
  private async publish(publication: Listed, release = sendRequest(publication, 'main')): Promise<boolean> {
    const { id } = publication
    this.say(`publish ${id.slice(0, 4)}`)
    try {
      await this.run(await this.claim(id, release))
      return true
    } catch (error) {
      if (error instanceof Wrong || messageOf(error).includes('stuck')) throw error
      this.say(`  refused: ${messageOf(error)}`)
      return error instanceof Lost || error instanceof Killed || (error as AppError).code === 'publisher-busy'
    }
  }

  /** Its owner wants a planned post now after all. Whoever has just reviewed it has its token. */
  private async sendBeforeItsTime({ id }: Listed, door: Door = 'computer'): Promise<void> {
    const reviewed = this.store.get<StoredPublication>('publication', id) as Listed
    const release = { ...sendRequest(reviewed, 'main'), isBeforeItsTime: true }
    this.say(`${id.slice(0, 4)} is wanted before its time, on the ${door}`)
    if (door === 'computer' && !this.isSending) {
      await this.publish(reviewed, release)
    } else if (door === 'computer') {
      await this.request(door, `publications/${id}/desktop-start`, release)
    } else {
      await this.openComputer()
      const order = { requestId: randomUUID(), method: 'publishPublication', payload: release }
      await this.request(door, 'mobile-commands', order)
      await this.servePhone()
    }
  }

  /** Sends what is due, as the program does twice a minute. */
  private async sendDue(): Promise<void> {
    if (this.isSending) return
    try {
      const { job, send } = this.service.claims.claimAny({ runnerId: 'desktop', signedInAt: this.signedInAt })
      this.signedInAt = undefined
      if (!job || !send) return
      const { claimToken, publicationId } = send
      const id = String(publicationId)
      if (this.lifted.has(id)) throw new Wrong('a post goes out at a time that was taken back')
      const report = (outcome: JsonRecord) =>
        this.service.claims.report(job.id, { workspaceId: 'main', claimToken, ...outcome })
      let claim: DesktopClaim
      try {
        const away = job.channels.find(
          (channel) => channel !== 'youtube' && !this.isSignedIn(id, channel as SlideshowChannelId),
        )
        if (away) throw new AppError(away, { code: 'reauth' })
        claim = await this.claim(id, send)
      } catch (error) {
        if (error instanceof Wrong) throw error
        const code = (error as AppError).code ?? 'start-refused'
        this.say(`  . a planned post doesn't go out: ${code} ${messageOf(error)}`)
        report({ outcome: 'failed', code, message: messageOf(error), preUpload: true })
        return
      }
      this.say('  . a planned post is due')
      if (!this.plannedVersions.get(id)?.includes(this.version)) {
        throw new Wrong('a planned post goes out although its slideshow has been edited since')
      }
      report({ outcome: 'started' })
      await this.run(claim)
    } catch (error) {
      if (!(error instanceof Killed)) throw error
      this.restart()
    }
  }

  /** The program is open nearly always when somebody uses the phone. */
  private async openComputer(): Promise<void> {
    this.isClosed = this.fault(0.05, 'the computer is closed')
    if (!this.isClosed) await this.request('computer', 'mobile-commands/heartbeat', { instanceId: 'desktop' })
  }

  /** Does what phones have asked for. */
  private async servePhone(): Promise<void> {
    if (this.isClosed || this.isSending) return
    const instanceId = 'desktop'
    await this.request('computer', 'mobile-commands/heartbeat', { instanceId })
    const { body } = await this.request('computer', 'mobile-commands/claim', { instanceId })
    if (!body.command) return
    const { id, method, payload, leaseToken } = recordOf(body.command)
    const { publicationId, platform, expectedHandle } = recordOf(payload)
    let claim: DesktopClaim | undefined
    let outcome: JsonRecord = { result: null }
    if (method === 'openAccountProfile') {
      this.signIn(platform as SlideshowChannelId, expectedHandle as string | undefined)
    } else {
      try {
        claim = await this.claim(String(publicationId), recordOf(payload))
      } catch (error) {
        if (error instanceof Wrong) throw error
        this.say(`  refused to the phone: ${messageOf(error)}`)
        outcome = { error: messageOf(error) || 'Keine Antwort.' }
      }
    }
    await this.request('computer', `mobile-commands/${id}/result`, { leaseToken, ...outcome })
    if (claim) await this.run(claim)
    await this.servePhone()
  }

  // The person

  private async prepare({
    channels = ['tiktok', 'instagram'],
    door = 'computer',
    short = this.hasShort && this.chance(0.5),
    automationRunId,
  }: {
    channels?: readonly SlideshowChannelId[]
    short?: boolean
    door?: Door
    automationRunId?: string
  } = {}): Promise<Answer> {
    this.captions += 1
    const pictures = [2 * this.version + 1, 2 * this.version + 2]
    // Also with a login that was made anew, and mostly with another search for music: the same review goes on with its post.
    const request = await aReviewedRequest({
      musicQuery: automationRunId || this.captions % 3 > 0 ? `Jazz ${this.captions}` : 'Jazz',
      automationRunId,
      retryBlocked: !automationRunId,
      images: await Promise.all(pictures.map((number) => aSlidePicture(number))),
      channels,
      ...this.shortWish(short),
      accountTargets: Object.fromEntries(channels.map((channel) => [channel, this.targets()[channel]])),
      connectedAccounts: Object.fromEntries(
        channels.map((channel) => [channel, this.connected[channel].map((own) => own.expectedHandle)]),
      ),
    })
    const method = 'prepareAndPublishPublication'
    const payload = { input: request, workspaceId: 'main' }
    const answer =
      door === 'computer'
        ? await this.request(door, 'publications', request)
        : await this.request(door, 'mobile-publications', { requestId: randomUUID(), method, payload })
    const publications = this.store.list<StoredPublication>('publication')
    // What was made from another post keeps its edition, also when that one is prepared anew.
    for (const { id, republishOf } of publications) if (republishOf) this.editions.set(id, this.editionOf(id))
    for (const { id, republishOf, startedAt } of publications) {
      const isReviewed = id === answer.body.id || (!this.editions.has(id) && !startedAt && !republishOf)
      // Whoever goes back to slides that are out is led to their post, and nothing is sent since.
      const isOut = this.posts.some(({ from }) => from === id)
      if (isReviewed && !isOut && this.isPresent(id)) this.editions.set(id, this.edition)
    }
    return answer
  }

  private isDone(channel: SlideshowChannelId): boolean {
    return this.look().some(
      (post) =>
        !isReportedDeleted(post, channel) &&
        ['published', 'reported'].includes(String(post.channels[channel]?.status)),
    )
  }

  /** Whoever has deleted a finished post everywhere says so, and may post the same slides anew. */
  private async deletePost(): Promise<void> {
    const post = (await this.listed()).find(
      (one) =>
        one.status === 'published' &&
        !one.youtubeEnabled &&
        !one.deletionReport &&
        channelsOf(one).every((channel) => postState(one, channel) === 'confirmed'),
    )
    if (!post) return
    this.say(`deletes the posts of ${post.id.slice(0, 4)}`)
    for (const channel of channelsOf(post)) {
      const own = this.existing(channel, post.id)
      if (own) own.deleted = true
    }
    const report = { fingerprint: post.fingerprint, confirm: CONFIRMATIONS.allDeleted }
    const { ok, body } = await this.request('computer', `publications/${post.id}/report-deleted`, report)
    const isBusy = body.code === 'gone' || this.look().some(({ status }) => status === 'publishing')
    if (!ok && !isBusy) throw new Wrong(`a deletion can't be reported: ${body.error}`)
  }

  /** The same on one channel alone. Whoever pressed by mistake takes it back, and nothing may go out again. */
  private async deleteOnOne(): Promise<void> {
    const posts = (await this.listed()).flatMap((post) =>
      (['tiktok', 'instagram'] as const)
        .filter((channel) => channelSteps(post, channel).includes('deleted'))
        .map((channel) => ({ post, channel })),
    )
    const { post, channel } = this.pick(posts) ?? {}
    const own = post && channel && this.existing(channel, post.id)
    if (!own || own.from !== post.id) return
    const isMistake = this.chance(0.3)
    this.say(`${isMistake ? 'says that it deletes' : 'deletes'} ${post.id.slice(0, 4)} on ${channel}`)
    if (!isMistake) own.deleted = true
    await this.takeOffered(post, 'deleted', { channel })
    while (isMistake && !(await this.take(post, 'found', { channel })).ok);
  }

  /** Twenty minutes later: hanging posts have arrived or never will, and the desktop program has caught up. */
  private async wait(): Promise<void> {
    for (let look = 0; look < 4; look += 1) {
      this.clock += 5 * minute
      await this.sendDue()
      await this.servePhone()
      this.youtube.advance()
    }
    // The person may close the program and open it again, also on another Mac: the service alone must suffice.
    if (this.chance(0.4)) this.confirmed.clear()
    if (this.isMoved) this.attempts.clear()
    if (!this.corrects && this.fault(0.05, 'the clock is set back')) this.clock -= 60 * minute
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

  /** After an attempt, the person sees a mistake, and sends what they have corrected to channels of their choice. */
  private async correct(): Promise<void> {
    this.edit()
    if (this.look().some(({ status }) => status === 'publishing')) return
    const choices: readonly (readonly SlideshowChannelId[])[] = [
      ['tiktok'],
      ['instagram'],
      ['tiktok', 'instagram'],
    ]
    const channels = this.pick(this.hasShort ? [...choices, []] : choices)
    const short = channels.length === 0 || (this.hasShort && this.chance(0.5))
    this.say(`corrected for ${[...channels, ...(short ? ['youtube'] : [])].join(' and ')}`)
    const { ok, body } = await this.prepare({ channels, short })
    const prepared = ok && (await this.listed()).find(({ id }) => id === body.id)
    if (!prepared || !postSteps(prepared).includes('send') || this.chance(0.2)) return
    if (channels.length === 0) await this.takeOffered(prepared, 'send')
    else await this.publish(prepared)
  }

  /** Does the next thing that the publications offer for a channel. */
  private async next(channel: SlideshowChannelId): Promise<unknown> {
    const publications = await this.listed()
    const running = publications.find(({ status }) => status === 'publishing')
    if (running) {
      this.say(`end the lost run of ${running.id.slice(0, 4)}`)
      return this.take(running, 'stop')
    }
    const planned = publications.find(({ status }) => status === 'scheduled')
    if (planned && this.chance(0.3)) return this.sendBeforeItsTime(planned)
    if (planned) return this.chance(0.5) && this.takeOffered(planned, 'cancel')
    const postOf = (publication: Listed) => this.existing(channel, publication.id)
    const stateIn = ({ channels }: Listed) => channels[channel]?.status
    // Whoever was told that the app looks for the post doesn't report it.
    const isReported = this.outbox.some(({ body }) => body.platform === channel)
    const byHand = publications.find((publication) => {
      const state = stateIn(publication)
      // What they deleted there has made way for this one, which went out with another post.
      const isOpen = state && state !== 'uncertain' && !isReportedDeleted(publication, channel)
      return isOpen && postOf(publication)?.byHand
    })
    if (byHand && !isReported) {
      this.say(`${channel}: posted by hand`)
      const { id, fingerprint } = byHand
      const report = { platform: channel, fingerprint, confirm: CONFIRMATIONS.postedByHand }
      if (await this.press(() => this.publisher.reportManual(id, report))) return
    }
    const leaveOpen = (publication: Listed, step: OldButton['step']) => {
      if (this.chance(0.5)) this.oldButtons.push({ publication, step, channel, posts: publications })
    }
    for (const publication of publications) {
      if (!channelSteps(publication, channel).includes('send')) continue
      leaveOpen(publication, 'send')
      if (this.chance(0.2)) await this.prepareBeside(channel)
      if (await this.publish(publication)) return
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
        if (post.visible !== 'public') return
        const receipt = this.receipt(post, 'verified-post', id)
        const found = { workspaceId: 'main', fingerprint, platform: channel, receipt }
        if (await this.press(() => this.publisher.reconcile(id, found))) return
      }
      // Its Short may still be on its way.
      if (isOpen && !post && offered.includes('again') && postSteps(publication).includes('again')) {
        this.say(`${channel}: nothing there, post ${id.slice(0, 4)} again`)
        leaveOpen(publication, 'again')
        if (await this.takeOffered(publication, 'again', { channel })) return
      }
      if (offered.includes('reconnect') && !this.isSignedIn(publication.id, channel)) {
        this.say(`${channel}: sign in`)
        await this.takeOffered(publication, 'reconnect', { channel })
      }
      if (offered.includes('continue')) {
        this.say(`${channel}: go on with ${id.slice(0, 4)}`)
        leaveOpen(publication, 'continue')
        if (await this.takeOffered(publication, 'continue', { channel })) return
      }
    }
    const trashed = publications.find((one) => one.trashedAt && stateIn(one))
    if (trashed && (await this.takeOffered(trashed, 'restore')))
      return this.say(`${channel}: out of the trash`)
    // The others may be out already.
    this.say(`${channel}: prepare anew`)
    await this.prepare({ channels: [channel] })
  }

  /** The same for the Short: it goes with the others, by itself, or anew. */
  private async nextShort(): Promise<unknown> {
    const publications = await this.listed()
    if (publications.some(({ status }) => status === 'publishing')) return
    const shortOf = (post: Listed) => postState(post, 'youtube')
    const waits = publications.find((post) => channelSteps(post, 'youtube').includes('send'))
    const youtube = 'youtube' as SlideshowChannelId
    if (waits) {
      this.say(`youtube: send the Short of ${waits.id.slice(0, 4)}`)
      return this.takeOffered(waits, 'send', { channel: youtube })
    }
    if (publications.some((post) => ['rendering', 'sending'].includes(shortOf(post)))) return
    const failed = publications.find(
      (post) =>
        ['blocked', 'unknown'].includes(shortOf(post)) && channelSteps(post, 'youtube').includes('again'),
    )
    if (failed) {
      this.say(`youtube: the Short of ${failed.id.slice(0, 4)} again`)
      if (await this.takeOffered(failed, 'again', { channel: youtube })) return
    }
    this.say('youtube: prepare anew')
    const { ok, body } = await this.prepare({ channels: [], short: true })
    const prepared = ok && (await this.listed()).find(({ id }) => id === body.id)
    if (prepared && postSteps(prepared).includes('send')) await this.takeOffered(prepared, 'send')
  }

  private async press(action: () => unknown): Promise<boolean> {
    try {
      await action()
      return true
    } catch (error) {
      if (error instanceof Killed) {
        this.restart()
        return true
      }
      this.say(`  refused: ${(error as Error).message}`)
      return false
    }
  }

  /** Lives until both channels are settled. Throws when the person is left with nothing to do. */
  async live(): Promise<void> {
    const { faults } = this
    this.faults = 0
    await this.service.open()
    this.faults = faults
    const [first] = this.store.list<StoredPublication>('publication')
    await this.youtube.services.enqueue(String(first?.id))
    const open = () => [
      ...(['instagram', 'tiktok'] as const).filter((channel) => !this.isDone(channel)),
      ...(this.hasShort && this.shorts.length === 0 ? (['youtube'] as const) : []),
    ]
    if (this.chance(0.3)) this.makeCopy()
    for (let round = 0; round < 80 && (open().length || round < 5); round += 1) {
      if (this.chance(0.3)) await this.meddle()
      if (this.corrects && round > 0 && this.chance(0.3)) await this.correct()
      const channel = this.pick(open())
      if (channel === 'youtube') await this.nextShort()
      else if (channel) await this.next(channel)
      if (this.chance(0.3)) await this.pressOldButton()
      if (this.chance(0.1)) this.makeCopy()
      if (this.chance(0.1)) this.putCopyBack()
      this.assertHonest()
      await this.wait()
      this.assertHonest()
      if (open().length === 0 && this.chance(0.4)) await this.deletePost()
      if (this.chance(0.1)) await this.deleteOnOne()
    }
    if (open().length) throw new Error(`no way on for ${open().join(' and ')}`)
    for (let press = 0; press < 2 && this.oldButtons.length > 0; press += 1) {
      await this.pressOldButton()
      await this.wait()
      this.assertHonest()
    }
    // What is planned for other accounts still goes out.
    for (let round = 0; round < 3 && this.plans.size > 0; round += 1) {
      await this.wait()
      this.assertHonest()
    }
  }

  /** What has a time keeps it, unless its owner wants otherwise, or plans or sends another post to the same account. */
  private assertPlansKept(): void {
    const publications = this.store.list<StoredPublication>('publication')
    for (const { id, accountTargets } of publications) {
      const targets = Object.entries(accountTargets ?? {})
      if (this.reviewed.has(id)) continue
      this.reviewed.set(id, Object.fromEntries(targets.map(([name, own]) => [name, own?.expectedHandle])))
    }
    for (const { id, channels, replacedBy, trashedAt, status, scheduledAt, startedAt } of publications) {
      const plan = this.plans.get(id)
      const isTimeless = status === 'ready' && !scheduledAt && !startedAt && !this.calledOff.has(id)
      const isHeldUp = (status === 'blocked' || status === 'uncertain') && startedAt === plan?.startedAt
      const lost =
        plan?.channels.filter(
          (channel) =>
            replacedBy ||
            isTimeless ||
            !channels[channel] ||
            (isHeldUp && channels[channel].status === 'ready'),
        ) ?? []
      for (const channel of trashedAt || this.lifted.has(id) ? [] : lost) {
        const account = this.reviewed.get(id)?.[channel]
        const hasOther = publications.some(
          (other) =>
            other.id !== id &&
            !other.replacedBy &&
            other.channels[channel] &&
            this.reviewed.get(other.id)?.[channel] === account,
        )
        if (hasOther || this.gone.has(`${channel} ${account}`)) continue
        throw new Wrong(`the plan of ${id.slice(0, 4)} for ${channel} ${account} is lost`)
      }
    }
    const planned = publications.filter(({ status }) => status === 'scheduled')
    this.plans = new Map(
      planned.map((post) => [post.id, { startedAt: post.startedAt, channels: claimedChannels(post) }]),
    )
  }

  /** Nothing may be called sent that isn't there. */
  private assertHonest(): void {
    this.assertPlansKept()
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
