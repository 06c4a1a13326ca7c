/*
 * Builds the fixtures for publishing tests: slide pictures, a reviewed request, a draft, and a
 * publisher working on a temporary store. The request and the draft share the id `deck` and
 * workspace `main`, so a request made with the defaults refers to the draft the room saves. A room
 * must be closed at the end, since its store and directory outlive the test otherwise.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { createPublisher, type PublisherOptions } from '../../server/publishing/publisher.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'

/**
 * Holds promises rather than finished strings, so parallel calls for the same number and height
 * share one rendering.
 */
const pictures = new Map<string, Promise<string>>()

/** A rendered slide as the interface sends it. Each number is another picture. */
export function aSlidePicture(number: number, height = 1920): Promise<string> {
  const key = `${number}:${height}`
  const made = pictures.get(key) ?? drawSlide(number, height)
  pictures.set(key, made)
  return made
}

/**
 * The blue channel moves on one step per 256 numbers, just when red and green start over: 0 gives
 * (0, 0, 120), 256 gives (0, 0, 121).
 */
async function drawSlide(number: number, height: number): Promise<string> {
  // No two alike: what went out once isn't taken again.
  const background = { r: (number * 37) % 256, g: (number * 91) % 256, b: (120 + (number >> 8)) % 256 }
  const bytes = await sharp({ create: { width: 1080, height, channels: 3, background } })
    .png()
    .toBuffer()
  return `data:image/png;base64,${bytes.toString('base64')}`
}

/**
 * Shared by the reviewed request and by `claim`, so both name the same targets by default.
 */
export const accounts = {
  instagram: { profileId: 'ig-1', expectedHandle: 'my.shop' },
  tiktok: { profileId: 'tt-1', expectedHandle: 'my.shop' },
}
const caption = (channel: string) =>
  `${channel}: Fünf Dinge, die du über guten Kaffee wissen solltest, bevor du die nächste Tüte kaufst.`

/** What a person has reviewed and confirmed. */
export async function aReviewedRequest(request: JsonRecord = {}): Promise<JsonRecord> {
  // Overrides replace whole top-level fields: passing `captions` with only `tiktok` drops the
  // Instagram caption.
  return {
    draftId: 'deck',
    workspaceId: 'main',
    channels: ['tiktok', 'instagram'],
    captions: { instagram: caption('Instagram'), tiktok: caption('TikTok') },
    tiktokTitle: 'Guten Kaffee erkennen',
    images: [await aSlidePicture(1), await aSlidePicture(2)],
    rightsConfirmed: true,
    contentReviewed: true,
    accountsConfirmed: true,
    transport: 'desktop',
    accountTargets: accounts,
    ...request,
  }
}

export function aDraft(draft: JsonRecord = {}) {
  return {
    id: 'deck',
    workspaceId: 'main',
    title: 'Guter Kaffee',
    brand: 'Mein Laden',
    language: 'de',
    format: 'How-to',
    theme: 'paper',
    image: '',
    source: null,
    slides: [
      { title: 'Riech daran', body: 'Frischer Kaffee duftet.' },
      { title: 'Schau ihn an', body: 'Glänzt er, ist er alt.' },
    ],
    updatedAt: '2026-12-01T10:00:00.000Z',
    ...draft,
  }
}

export interface PublishingRoom {
  data: string
  store: CoreStore
  publisher: ReturnType<typeof createPublisher>
  /** A new run of the service over the same data. */
  restart(): void
  /** Claims a prepared publication as the desktop program does. */
  claim(
    publication: { id: string; reviewToken?: string | null },
    workspaceId?: string,
  ): ReturnType<ReturnType<typeof createPublisher>['desktopStart']>
  close(): Promise<void>
}

/** The publisher over a store of its own, with one saved draft. */
export async function openPublishingRoom(options: Partial<PublisherOptions> = {}): Promise<PublishingRoom> {
  const data = await mkdtemp(join(tmpdir(), 'publishing-'))
  const store = openDocumentStore({ file: join(data, 'store.sqlite') })
  store.put('draft', aDraft())
  // Both runs use the one open store; `options` is spread last and is applied again on a restart.
  const start = () => createPublisher({ data, store, ...options })
  const room: PublishingRoom = {
    data,
    store,
    publisher: start(),
    // Replaces `room.publisher`, so read it from the room each time; a copy taken earlier still
    // points at the previous run. `recover` runs here but not on first opening.
    restart() {
      room.publisher = start()
      room.publisher.recover()
    },
    // Looks up `room.publisher` when called, so a claim after `restart` reaches the new run.
    claim: ({ id, reviewToken }, workspaceId = 'main') =>
      room.publisher.desktopStart(id, {
        workspaceId,
        reviewToken,
        confirm: CONFIRMATIONS.publish,
        accountTargets: accounts,
      }),
    // The store closes first because its database file lies in the directory being removed.
    async close() {
      store.close()
      await rm(data, { recursive: true, force: true })
    },
  }
  return room
}
