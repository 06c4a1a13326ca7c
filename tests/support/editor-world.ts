import { fileURLToPath } from 'node:url'
import { Canvas } from '@napi-rs/canvas'
import { expect, vi } from 'vitest'
import type { AppController } from '../../src/app/controller/app-types.ts'
import { createApp } from '../../src/app/controller/create-app.ts'
import { careForOpenDraft } from '../../src/app/open-draft/care-for-open-draft.ts'
import { hasUnsavedEdits } from '../../src/app/open-draft/open-draft.ts'
import { deviceStorage } from '../../src/app/open-draft/saving-commands.ts'
import { unsavedDrafts } from '../../src/app/open-draft/unsaved-drafts.ts'
import { type AutosaveStatus, autosaveStatus } from '../../src/clients/draft-autosave.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { DesktopClaim } from '../../src/models/publishing/desktop-run.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import {
  type Behaviour,
  FAKE_KEY,
  type FakeProviders,
  type ProviderRequest,
  startFakeProviders,
} from './fake-providers.ts'
import { openStreams } from './live-streams.ts'
import { makePost } from './make-post.ts'
import { installNodeCanvas } from './node-canvas.ts'
import { type EditorHands, openEditor } from './open-editor.ts'
import { type RunningService, startService } from './start-service.ts'

export type Task = 'shorter' | 'translate' | 'rewrite'

/** A window of the interface without its page, on the real service, with an AI that answers when it is told to. */
export interface EditorWorld {
  app: AppController
  hands: EditorHands
  id: string
  other: Draft
  /** What an AI was paid for. */
  paid: readonly Task[]
  /** How many requests found no service. */
  unheard(): number
  /** Another window, or a phone. */
  elsewhere<Answer = Draft>(path: string, body?: object): Promise<Answer>
  status(): AutosaveStatus
  /** From now on, saves are answered once the returned function is called; or the AI answers, or nothing gets through. */
  holds(what: 'saves' | 'AI' | 'everything'): () => void
  /** Lets the desktop program begin to post it. */
  send(): Promise<void>
  /** Every slideshow, with what waits on this device for its turn, and how its post is. */
  stored(): Promise<string>
  close(): Promise<void>
}

export interface EditorHouse {
  open(titles: readonly string[]): Promise<EditorWorld>
  elsewhere: EditorWorld['elsewhere']
  end(): Promise<void>
}

const routeProviders = fileURLToPath(new URL('./route-providers.ts', import.meta.url))
/**
 * Sums up a slideshow in one line: slides titled One and Two give `One, Two`.
 */
const titlesOf = (slides: unknown) => (slides as { title: string }[]).map(({ title }) => title).join(', ')

/** What a browser has, as far as the open slideshow needs it. */
function pretendPage(): EventTarget[] {
  // Called twice below, so that the two storages do not share entries. A missing key gives null,
  // as in a browser.
  const storage = () => {
    const entries = new Map<string, string>()
    return {
      getItem: (key: string) => entries.get(key) ?? null,
      setItem: (key: string, value: string) => void entries.set(key, value),
      removeItem: (key: string) => void entries.delete(key),
      clear: () => entries.clear(),
    }
  }
  vi.stubGlobal('location', { hash: '#studio', origin: 'http://127.0.0.1' })
  vi.stubGlobal('localStorage', storage())
  vi.stubGlobal('sessionStorage', storage())
  vi.stubGlobal('window', Object.assign(new EventTarget(), { matchMedia: () => ({ matches: false }) }))
  // Gives a canvas whatever element is asked for.
  const createElement = () => new Canvas(1, 1)
  const querySelectorAll = () => []
  vi.stubGlobal(
    'document',
    Object.assign(new EventTarget(), { hidden: false, createElement, querySelectorAll }),
  )
  // An empty class is enough for `instanceof HTMLElement` to be false; without the name, the check
  // would throw.
  vi.stubGlobal('HTMLElement', class {})
  vi.stubGlobal('history', { state: null, pushState() {}, replaceState() {} })
  // The streams the app opens are collected here, so that `holds` can send them an event later.
  return openStreams()
}

/** The model writes so that its words tell who wrote them: short, NEW, or in another language. */
function answerTo({ body }: ProviderRequest): { task?: Task; answer: object } {
  // The shape of the answer that is asked for tells the tasks apart: `options` means shorter,
  // `items` means translate. What is left counts as a rewrite, so a new kind of question has to be
  // handled by `takes` or it ends up in `paid` as one.
  const { properties = {} } = body.text?.format?.schema ?? {}
  // The slide texts sit in the request as JSON inside a JSON string. Without the backslashes, the
  // pattern below can find their keys and texts.
  const said = JSON.stringify(body).replaceAll('\\', '')
  if (properties.options) return { task: 'shorter', answer: { options: ['Short'] } }
  if (properties.items) {
    // A text `Hot` comes back as `HOT` under the same key. The pattern ends a text at the first
    // quotation mark, so test texts should contain none.
    const fields = [...said.matchAll(/"key":\s*"([^"]+)",\s*"text":\s*"([^"]*)"/g)]
    return {
      task: 'translate',
      answer: { items: fields.map(([, key, text]) => ({ key, text: text?.toUpperCase() })) },
    }
  }
  // The post's description is written ahead.
  if (said.includes('Write original social captions')) return { answer: {} }
  return { task: 'rewrite', answer: { slides: ['New 1', 'New 2'].map((title) => ({ title, body: '' })) } }
}

export async function startEditorHouse(
  /** What else the AI is asked, and how it takes that. */
  takes?: (request: ProviderRequest) => object | Behaviour | undefined,
): Promise<EditorHouse> {
  installNodeCanvas()
  // Kept before the global is replaced further down; `ask` needs the real one to reach the
  // service.
  const { fetch } = globalThis
  const streams = pretendPage()
  const fakes: FakeProviders = await startFakeProviders()
  const service: RunningService = await startService({
    env: {
      FAKE_PROVIDERS: fakes.url,
      RADAREZ_AI_STUB: '',
      NODE_OPTIONS: `--import=${routeProviders}`,
    },
  })
  await service.request('/api/ai/credentials', { body: { provider: 'openai', apiKey: FAKE_KEY } })
  // A hold is in force as long as its promise is in here.
  const held: Partial<Record<'saves' | 'AI' | 'everything', Promise<void>>> = {}
  let paid: Task[] = []
  let unheard = 0
  fakes.behave = (request) => {
    if (request.method === 'GET') return 'good'
    // `takes` is asked first. A string is used as the behaviour itself, and an object is sent as
    // the model's answer. Neither counts as paid or waits for a hold on the AI.
    const taken = takes?.(request)
    if (typeof taken === 'string') return taken
    const { task, answer } = taken ? { answer: taken } : answerTo(request)
    // Noted when the question arrives, so a held request shows in `paid` before it is answered.
    if (task) paid.push(task)
    // Others may have asked while this one waited: each gets its own answer.
    const until = Promise.resolve(task && held.AI).then(() => {
      fakes.answer = JSON.stringify(answer)
    })
    // The fake replies once `until` has settled. Without a task or a hold that is almost at once.
    return { status: 200, until }
  }
  const ask = async (path: string, init: RequestInit = {}) => {
    const headers = new Headers(init.headers)
    // The pretended page has an origin without a port, so the service's own address is set on each
    // request.
    headers.set('Origin', service.url)
    return fetch(service.url + path, { ...init, headers })
  }
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    // Nothing reaches the service here. The request fails at once with the kind of error a browser
    // gives without a connection, and is not sent again on release.
    if (held.everything) {
      unheard++
      throw new TypeError('Failed to fetch')
    }
    const path = String(address).replace(/^https?:\/\/[^/]+/, '')
    const reply = await ask(path, init)
    // The service has stored the draft by now and only its reply is held back. This is the state
    // in which another window already sees a save that the app still waits for.
    if (path === '/api/drafts' && init.method === 'POST') await held.saves
    return reply
  })
  // Goes through `ask` and not the replaced `fetch`, so it gets through during any hold and is not
  // counted as unheard. With a body it posts, without one it reads.
  const read = async <Answer>(path: string, body?: object): Promise<Answer> => {
    const init = body && {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    const reply = await ask(`/api/${path}`, init)
    expect(reply.status, path).toBeLessThan(300)
    return (await reply.json()) as Answer
  }
  const idsThere = async () => {
    const { drafts } = await read<{ drafts: Draft[] }>('state')
    return drafts.filter(({ example }) => !example).map(({ id }) => id)
  }

  return {
    elsewhere: read,
    async open(titles) {
      // A new array and not an emptied one: an earlier world keeps its own list.
      paid = []
      // Otherwise unsaved slideshows that an earlier world left on the device would turn up in
      // this one.
      localStorage.clear()
      const other = await read<Draft>('drafts', { title: 'Other', slides: [{ title: 'Other' }] })
      // Read after `other` is saved and before the main slideshow is, so that `stored` leaves out
      // the first and shows the second.
      const earlier = await idsThere()
      const slides = titles.map((title) => ({ title, body: '' }))
      const pendingTranslation = { from: 'en', to: 'de' }
      const { id } = await read<Draft>('drafts', {
        title: titles[0],
        brand: 'Loma',
        idea: 'Brewing tea',
        language: 'en',
        pendingTranslation,
        slides,
      })
      const app = createApp({ id: 'main', name: 'Loma' })
      const close = careForOpenDraft(app)
      /** Only one post is sent at a time. */
      let endSending: (() => Promise<unknown>) | undefined
      await app.commands.refresh()
      await app.commands.openDraftById(id)
      return {
        app,
        id,
        other,
        paid,
        // Counts from the start of the house and is not reset by `open`. In a later world, compare
        // it with the count before the step.
        unheard: () => unheard,
        async close() {
          // This is the function from `careForOpenDraft`, not the method itself.
          close()
          // Reports the post as blocked if `send` was called. Without this it would still be under
          // way when the next world wants to send.
          await endSending?.()
        },
        hands: openEditor(app),
        elsewhere: read,
        status: () =>
          autosaveStatus({ enabled: true, dirty: hasUnsavedEdits(app.get()), ...app.get().autosave }),
        holds(what) {
          const { promise, resolve } = Promise.withResolvers<void>()
          held[what] = promise
          return () => {
            // If the same thing was held again meanwhile, the newer hold stays in force and just
            // those waiting for this one go on.
            if (held[what] === promise) delete held[what]
            resolve()
            // The service greets everyone when it is back.
            if (what === 'everything') {
              // Comes after the hold is lifted, because listeners run during the dispatch and
              // their requests must get through.
              for (const stream of streams) stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
            }
          }
        },
        async send() {
          const { post } = await makePost(service, 'How to brew tea calmly', {
            draftId: id,
            channels: ['tiktok'],
          })
          const claim = { ...sendRequest(post, 'main'), publicationId: post.id }
          const path = `publications/${post.id}`
          const { desktopToken } = await read<DesktopClaim>(`${path}/desktop-start`, claim)
          const event = { eventId: post.id, workspaceId: 'main', desktopToken, platform: 'tiktok' }
          // Only prepared here. The post stays under way until `close`, so a test can see how the
          // editor behaves meanwhile.
          endSending = () => read(`${path}/desktop-progress`, { ...event, status: 'blocked', error: 'Full.' })
        },
        async stored() {
          // Whatever was added since opening, copies made by the app included.
          const ids = (await idsThere()).filter((other) => !earlier.includes(other))
          const drafts = await Promise.all(ids.map((other) => read<Draft>(`drafts/${other}`)))
          const waiting = unsavedDrafts(deviceStorage('main')).map(({ payload }) => titlesOf(payload.slides))
          // A slideshow in the trash is still listed, with a mark.
          const there = drafts.map((draft) => titlesOf(draft.slides) + (draft.trashedAt ? ' (trash)' : ''))
          const { publications } = await read<{ publications: ListedPublication[] }>('publications')
          const posts = publications.filter(({ draftId }) => draftId === id).map(({ status }) => status)
          const kept = waiting.map((words) => `${words} (here)`)
          // Stored slideshows come first, sorted so that the listing order does not matter, then
          // those waiting on the device, then the statuses of the posts. One stored slideshow with
          // an unsaved change reads `One, Two + One, 2 (here)`.
          return [...there.toSorted(), ...kept, ...posts].join(' + ')
        },
      }
    },
    async end() {
      // Gives back the real globals, `fetch` among them, before the servers stop.
      vi.unstubAllGlobals()
      await service.stop()
      await fakes.stop()
    },
  }
}
