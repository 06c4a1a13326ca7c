import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { recallSentPosts, withSentNotes } from './sent-notes.ts'
import { withoutVideo } from './video-services.ts'

type States = Record<'tiktok' | 'instagram', string>

interface Move {
  move: string
  copied: States
  /** What went out since, in the order in which it was stored. */
  since: States[]
  /** Of a computer that went on from the copy by itself. */
  elsewhere?: States
  found: States
}
const ready = { tiktok: 'ready', instagram: 'ready' }
const half = { tiktok: 'published', instagram: 'blocked' }
const whole = { tiktok: 'published', instagram: 'published' }
const deleted = { tiktok: 'published', instagram: 'deleted' }
const moves: Move[] = [
  { move: 'before it was sent', copied: ready, since: [half, whole], found: whole },
  { move: 'between its channels', copied: half, since: [whole], found: whole },
  {
    move: 'and gone on with elsewhere',
    copied: ready,
    since: [half],
    elsewhere: { tiktok: 'blocked', instagram: 'published' },
    found: whole,
  },
  {
    move: 'before it was sent, and deleted on one channel',
    copied: ready,
    since: [whole, deleted],
    found: deleted,
  },
  { move: 'before it was deleted on one channel', copied: whole, since: [deleted], found: whole },
  { move: 'before its deletion was taken back', copied: deleted, since: [whole], found: whole },
]
const stateOf = (status: string) =>
  status === 'deleted' ? { status: 'published', deletedAt: '2026-12-31T10:00:00.000Z' } : { status }
test.each(moves)(
  'a data folder that was copied $move, and is put over the newer one, knows where the post is out',
  async ({ copied, since, elsewhere, found }) => {
    const home = await mkdtemp(join(tmpdir(), 'radarez-notes-'))
    onTestFinished(() => rm(home, { recursive: true, force: true }))
    const [data, copy] = [join(home, 'data'), join(home, 'copy')]
    /** Its Short is noted from the start. */
    const post = { id: 'tides', draftId: 'tides', youtubeEnabled: true, status: 'blocked' }
    async function inside(folder: string, work: (store: ReturnType<typeof openDocumentStore>) => void) {
      const store = openDocumentStore({ file: join(folder, 'library.sqlite'), log: () => {} })
      work(store)
      store.close()
    }
    const keep = (folder: string, states: States[]) =>
      inside(folder, (store) => {
        const noted = withSentNotes(store, folder)
        for (const { tiktok, instagram } of states) {
          const channels = { tiktok: stateOf(tiktok), instagram: stateOf(instagram) }
          noted.put('publication', { ...post, channels })
        }
      })
    await mkdir(join(data, 'publications', post.id), { recursive: true })
    await keep(data, [copied])
    await cp(data, copy, { recursive: true })
    await keep(data, since)
    if (elsewhere) await keep(copy, [elsewhere])
    await cp(copy, data, { recursive: true })

    await inside(data, (store) => {
      recallSentPosts(store, data, withoutVideo, new Set())
      const { channels } = store.get<StoredPublication>('publication', post.id) ?? {}
      expect(channels).toEqual({ tiktok: stateOf(found.tiktok), instagram: stateOf(found.instagram) })
    })
  },
)
