import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { mayBeOut } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelRecord } from '../../src/models/publishing/publication-types.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { parseDocument, readableDocument } from '../core/parse-document.ts'
import { stoppedStatus } from './desktop-claim.ts'
import { deliveryOf } from './publication-store.ts'
import type { VideoServices } from './video-services.ts'

// What was sent is also noted beside its pictures. A library that was put back from a backup doesn't know of the posts
// since then, and would send them a second time.

/** Where the files of each kind lie. */
const folders = { publication: 'publications', 'channel-post': 'channel-posts' } as const
type SentKind = keyof typeof folders

const isSentKind = (kind: string): kind is SentKind => Object.hasOwn(folders, kind)

/** The channels to which a post was sent, or may have been. */
function sentTo({ channels, status }: JsonRecord): [string, ChannelRecord][] {
  // A post of a channel that is reached without a browser has no others.
  const states = channels ?? { one: { status: status === 'sending' ? 'submitting' : status } }
  return Object.entries(states as Record<string, ChannelRecord>).filter(([, state]) => mayBeOut(state))
}

/** Those on which it is out, or may be: on some, its owner may have deleted it since, or found it again. */
const outOn = (post: JsonRecord): string[] =>
  sentTo(post).flatMap(([channel, { deletedAt }]) => (deletedAt ? [] : [channel]))

/** A Short goes its own way: its work, which lies beside the library, knows how far it got. */
const isNoted = (post: JsonRecord) => sentTo(post).length > 0 || post.youtubeEnabled === true

const shortsOut: readonly string[] = ['uploading', 'uploaded', 'processing', 'published', 'upload-ambiguous']

/** One note of a post, with what only another one of it says is out. */
function joined(note: JsonRecord, other: JsonRecord): JsonRecord {
  const only = outOn(other).filter((channel) => !outOn(note).includes(channel))
  const post = { ...other, ...note }
  if (only.length === 0) return post
  const states = other.channels as StoredPublication['channels']
  const left = Object.entries(states).filter(([channel]) => only.includes(channel))
  const channels = { ...(note.channels as typeof states), ...Object.fromEntries(left) }
  return { ...post, channels, status: stoppedStatus(channels) }
}

/** None where there is no such folder. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function createNotes(data: string) {
  const folderOf = (kind: SentKind, id: string) => join(data, folders[kind], id)
  /** A power cut may leave empty ones. */
  function filesOf(kind: SentKind, id: string): string[] {
    const names = namesIn(folderOf(kind, id)).filter((name) => /^sent\b.*\.json$/.test(name))
    return names.map((name) => join(folderOf(kind, id), name)).filter((file) => statSync(file).size > 0)
  }

  return {
    /** Never fails: the library itself has it. */
    keep(kind: SentKind, post: JsonRecord & { id: string }): void {
      try {
        const folder = folderOf(kind, post.id)
        const earlier = filesOf(kind, post.id)
        // Named by what is out: a backup that is copied over the data folder replaces none that knows more.
        const file = join(folder, `${['sent', ...outOn(post)].join('-')}.json`)
        const isKept = isNoted(post) && existsSync(folder)
        if (isKept) {
          writeFileSync(`${file}.new`, JSON.stringify(post), { mode: 0o600 })
          renameSync(`${file}.new`, file)
        }
        for (const other of earlier) if (!isKept || other !== file) rmSync(other, { force: true })
      } catch {
        // The disk is full or read-only.
      }
    },
    has: (kind: SentKind, id: string): boolean => filesOf(kind, id).length > 0,
    read(kind: SentKind, id: string): JsonRecord | null {
      try {
        const notes = filesOf(kind, id)
          .map((file) => parseDocument(id, readFileSync(file, 'utf8')))
          .filter((note) => note !== null)
        const [fullest, ...others] = notes.sort((a, b) => outOn(b).length - outOn(a).length)
        return fullest ? others.reduce(joined, fullest) : null
      } catch {
        return null
      }
    },
    ids: (kind: SentKind): string[] => namesIn(join(data, folders[kind])),
  }
}

/** A post was removed for good. Of its files, only the notes of what was sent stay. */
export async function removePictures(data: string, publicationId: string): Promise<void> {
  const folder = join(data, folders.publication, publicationId)
  const pictures = namesIn(folder).filter((name) => !/^(?:sent|short-begun)\b/.test(name))
  await Promise.all(pictures.map((name) => rm(join(folder, name), { recursive: true, force: true })))
}

/** The store for whoever sends. */
export function withSentNotes<Store extends DocumentStore>(store: Store, data: string): Store {
  const notes = createNotes(data)
  return {
    ...store,
    put<T extends { id: string }>(kind: string, document: T): T {
      const stored = store.put(kind, document)
      if (isSentKind(kind)) notes.keep(kind, stored as unknown as JsonRecord & { id: string })
      return stored
    },
    removeDoc(kind: string, id: string): void {
      store.removeDoc(kind, id)
      const sent = kind === 'publication' ? notes.read(kind, id) : null
      // Its texts go for good.
      if (sent) notes.keep('publication', { id, ...deliveryOf(sent as unknown as StoredPublication) })
    },
  }
}

/** What the library lacks of a post that it doesn't know. Without its slideshow, nothing could be sent again. */
function missedRecord(store: DocumentStore, kind: SentKind, sent: JsonRecord): [string, JsonRecord] | null {
  const draft = readableDocument(store, 'draft', String(sent.draftId))
  if (!draft) return null
  if (kind === 'channel-post') return [kind, sent]
  if (store.get('publication-purge-tombstone', String(sent.id))) return null
  if (sent.captions !== undefined) return [kind, sent]
  // What was removed for good stays so.
  const { workspaceId } = draft as JsonRecord
  return ['publication-purge-tombstone', { workspaceId, createdAt: new Date().toISOString(), sent }]
}

function shortsThatLeft({ history }: Pick<VideoServices, 'history'>): ReadonlySet<string> {
  try {
    const left = history().filter(({ status }) => shortsOut.includes(status))
    return new Set(left.map(({ publicationId }) => publicationId))
  } catch {
    // Their file is damaged, and no Short leaves until it is whole.
    return new Set()
  }
}

/**
 * Tells an older copy of the library what was sent since, and names in `missed` the posts that it knew nothing of.
 * Returns a line for the log.
 */
export function recallSentPosts(
  store: DocumentStore,
  data: string,
  video: Pick<VideoServices, 'history' | 'isForgotten'>,
  missed: Set<string>,
): string | undefined {
  const notes = createNotes(data)
  const withShort = shortsThatLeft(video)
  let recalled = 0
  for (const kind of Object.keys(folders) as SentKind[]) {
    const known = new Map(store.list<JsonRecord & { id: string }>(kind).map((post) => [post.id, post]))
    for (const post of known.values()) {
      if (isNoted(post) && !notes.has(kind, post.id)) notes.keep(kind, post)
    }
    for (const id of notes.ids(kind)) {
      const post = known.get(id)
      if (post && outOn(post).length === Object.keys(post.channels ?? { one: null }).length) continue
      const sent = notes.read(kind, id)
      if (!sent) continue
      const out = outOn(sent)
      const isNews = post
        ? out.some((channel) => !outOn(post).includes(channel)) || sentTo(sent).length > sentTo(post).length
        : sentTo(sent).length > 0 || withShort.has(id) || video.isForgotten(id)
      if (!isNews) continue
      const record = post ? ([kind, joined(sent, post)] as const) : missedRecord(store, kind, sent)
      if (!record) continue
      store.put(record[0], { ...record[1], id })
      if (!post) missed.add(id)
      recalled += 1
    }
  }
  return recalled > 0 ? `Posts that this copy of the library didn't know of: ${recalled}` : undefined
}
