/*
 * Fills the library file under a data folder with records of work that ended badly, by writing to
 * the document store directly. Jobs and creations are added anew for two workspaces, while posts
 * are made by changing publications the library already holds. Those changes share one pool: a
 * publication that is ready and unplanned is used up once its status changes, so each step takes
 * from what the step before left. With an empty pool, the post steps write nothing.
 */
import { join } from 'node:path'
import { type DocumentStore, openDocumentStore } from '../../../server/core/document-store.ts'
import type { Publication } from '../../../src/models/publishing/publication-types.ts'

/**
 * ISO time in UTC, counted back from the moment of the call: `ago(2)` lies 7,200,000 ms in the
 * past.
 */
const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()

/** Work that failed, was stopped or waits for its person, as weeks of use leave it in two brands. */
export function storeTroubles(data: string): void {
  // Runs before the store below is opened, because it opens and closes the same file itself. It
  // also takes its ready post first, so `storePosts` finds only the remaining ones.
  storeUnclearPost(data)
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  for (const workspaceId of ['main', 'feinkost']) {
    putWork(store, workspaceId)
    storeCreations(store, workspaceId)
  }
  storePosts(store)
  store.close()
}

function putWork(store: DocumentStore, workspaceId: string): void {
  // The first draft listed for this workspace, or undefined if it has none. The copy job is then
  // left out, while the sticker job and the channel post are stored without a draft.
  const draftId = store.list('draft').find((draft) => draft.workspaceId === workspaceId)?.id
  // `fields` is spread last and can replace the defaults: the copy job swaps the prefixed id for
  // that of its draft.
  const put = (kind: string, name: string, fields: object) => {
    const [createdAt, updatedAt] = [ago(3), ago(2)]
    store.put(kind, { id: `${workspaceId}-${name}`, workspaceId, createdAt, updatedAt, ...fields })
  }
  const search = { target: 20, minViews: 50_000, userInitiated: true, jobKind: 'research' }
  const said = (text: string) => ({ events: [{ at: ago(2), text }] })
  put('job', 'captcha', {
    ...search,
    keyword: 'quiet mornings',
    status: 'paused',
    pauseReason: 'captcha',
    ...said('TikTok fragt nach einer Sicherheitsprüfung.'),
  })
  put('job', 'broken', { ...search, keyword: 'cold water', status: 'error', ...said('fetch failed') })
  put('job', 'stopped', { ...search, keyword: 'linen towels', status: 'cancelled' })
  put('sticker-job', 'sticker', {
    status: 'failed',
    draftId,
    prompt: 'A small bird',
    error: 'Das hat nicht geklappt.',
  })
  // It bears the name of its slideshow.
  if (draftId)
    put('copy-job', 'copy', { id: draftId, status: 'failed', title: 'Post copy', error: 'fetch failed' })
  put('channel-post', 'sky', { status: 'uncertain', channel: 'bluesky', draftId, format: 'images' })
}

function storeCreations(store: DocumentStore, workspaceId: string): void {
  const common = { workspaceId, creationKind: 'idea', sourceId: null, slideCount: 5, language: 'en' }
  const times = { createdAt: ago(4), updatedAt: ago(1) }
  const put = (name: string, fields: object) =>
    store.put('adaptation-job', {
      id: `${workspaceId}-${name}`,
      idea: `Made of wool: ${name}`,
      title: `Made of wool: ${name}`,
      ...common,
      ...times,
      ...fields,
    })
  put('stopped', { status: 'cancelled', cancelledAt: ago(1) })
  put('signed-out', {
    status: 'blocked',
    error: 'text',
    errorDetail: 'Melde dich mit ChatGPT an, um diese KI-Aktion zu nutzen.',
    recovery: 'signin',
  })
  put('out-of-credit', {
    status: 'blocked',
    error: 'text',
    errorDetail: 'Der KI-Anbieter hat den Key abgelehnt.',
    recovery: 'key',
  })
  put('cut-off', { status: 'blocked', error: 'native-process-unknown', drawingCutOff: true })
}

/** Posts that are ready to go and have no time yet. */
function readyPosts(store: DocumentStore): Publication[] {
  // A publication with a schedule job counts as planned, even if its own status still says ready.
  const planned = store.list('schedule-job').map(({ publicationId }) => publicationId)
  const posts = store.list<Publication>('publication')
  return posts.filter(({ id, status }) => status === 'ready' && !planned.includes(id))
}

/** Nobody knows whether it is live. */
export function storeUnclearPost(data: string): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  const lost = {
    status: 'uncertain',
    phase: 'submit',
    error: 'Keine Antwort nach dem letzten Klick.',
    updatedAt: ago(5),
  }
  const [post] = readyPosts(store)
  // `channels` is replaced as a whole, so TikTok is the one channel left on this post. With its
  // status no longer `ready`, `readyPosts` stops returning it.
  if (post) store.put('publication', { ...post, status: 'uncertain', channels: { tiktok: lost } })
  store.close()
}

function storePosts(store: DocumentStore): void {
  // With three ready posts at the start, one is uncertain by now and these are the other two. With
  // two, `half` is undefined and its write is skipped.
  const [stopped, half] = readyPosts(store)
  const updatedAt = ago(5)
  const url = 'https://www.tiktok.com/@loma.mornings/photo/7512345678901234999'
  const published = { status: 'published', url, confirmation: 'explicit-success', updatedAt }
  const failed = {
    status: 'blocked',
    phase: 'upload',
    error: 'Instagram hat die Anmeldung beendet.',
    updatedAt,
  }
  // Stopped as a whole: its channels stay as they were, unlike those of `half`, where one channel
  // got through and the other did not.
  if (stopped) store.put('publication', { ...stopped, status: 'blocked', cancelledAt: updatedAt })
  if (half)
    store.put('publication', {
      ...half,
      status: 'blocked',
      channels: { tiktok: published, instagram: failed },
    })
}
