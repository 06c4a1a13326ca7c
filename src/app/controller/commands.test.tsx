import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { keepIdea, releaseTypedIdeas } from '../../clients/kept-idea.ts'
import { endPlan, isPlanned, joinPlan, tellFailure } from '../../clients/lasting-plans.ts'
import { beginPageWork } from '../../clients/page-work.ts'
import type { BrandState } from '../../clients/state-reader.ts'
import {
  readWorkspaceView,
  saveWorkspaceView,
  scopedStorage,
  setActiveWorkspace,
} from '../../clients/workspace-scope.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { startedPublication } from '../../features/publications/publication-events.ts'
import { enterModalStack } from '../../kit/modal-stack.ts'
import { ToastHost } from '../../kit/toasts.tsx'
import { getCurrentLocale, setCurrentLocale } from '../../locales/translate.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { hasPendingImages } from '../../models/editor/slide-operations.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { normalizeBrief } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import { leaveFor, openWithin } from '../../screens/settings/settings-section.ts'
import { careForOpenDraft } from '../open-draft/care-for-open-draft.ts'
import { createDraftSetters } from '../open-draft/draft-setters.ts'
import { followStoredDraft } from '../open-draft/follow-stored-draft.ts'
import { keepDraftSaved } from '../open-draft/keep-draft-saved.ts'
import { saveKeptEdits } from '../open-draft/kept-edits.ts'
import { answerSlide, answerSlides } from '../open-draft/late-answer.ts'
import { briefFields, changeDraft, draftPayload } from '../open-draft/open-draft.ts'
import { openDraftAtStart } from '../open-draft/open-draft-at-start.ts'
import { keepOpenIdea } from '../open-draft/saving-commands.ts'
import { type DraftPayload, stashUnsavedDraft, unsavedDrafts } from '../open-draft/unsaved-drafts.ts'
import { usePublicationEvents } from '../runners/publication-events.ts'
import type { AppController, AppState } from './app-types.ts'
import { createAssistantTools } from './assistant-tools.ts'
import { followBrandState } from './brand-state-loop.ts'
import { createApp } from './create-app.ts'
import { followCreation } from './follow-creation.ts'
import { rememberView } from './navigation-commands.ts'
import StudioPage from './StudioPage.tsx'

type Answer = (body: JsonRecord) => unknown
/** So often a request is repeated until its answer counts as lost. */
const LOST = 4

let app: AppController
/** What the service answers, by path. */
let service: Record<string, Answer>
let sent: { path: string; body: JsonRecord; brand: string | null }[]
const ends: (() => void)[] = []

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  sent = []
  service = {
    'public-adapt?active=1': () => ({ job: null }),
    // A page that asks for the keys would else keep everything after it from starting.
    'ai/credentials': () => ({ configured: { openai: true } }),
  }
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    const path = String(input).replace(/^.*\/api\//, '')
    const body = init?.body ? JSON.parse(String(init.body)) : {}
    sent.push({ path, body, brand: new Headers(init?.headers).get('X-Dividaro-Workspace') })
    const answer = await service[path]?.(body)
    if (answer instanceof Response) return answer
    return answer === undefined
      ? Response.json({ error: `Nichts unter ${path}` }, { status: 404 })
      : Response.json(answer)
  })
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [], vault: [], jobs: [] } as unknown as BrandState, ready: true })
  ends.push(keepDraftSaved(app), followCreation(app))
})
afterEach(() => {
  for (const end of ends.splice(0)) end()
  vi.restoreAllMocks()
})

const aDraft = (id: string, titles: string[]) =>
  ({
    id,
    title: id,
    updatedAt: '',
    language: 'en',
    slides: titles.map((title) => ({ title, body: '' })),
  }) as Draft
const titles = () => app.get().draft.slides.map(({ title }) => title)
const bodiesOf = (path: string) => sent.filter((request) => request.path === path).map(({ body }) => body)

/** The service replaces a draft only for an editor that has seen it. */
function storeDrafts(draft: Draft): Record<string, JsonRecord> {
  const stored: Record<string, JsonRecord> = { [draft.id]: { ...draft } }
  service.drafts = (body) => {
    const id = String(body.id)
    const known = stored[id]
    if (known && known.updatedAt !== body.basedOn) {
      return Response.json({ error: 'Geändert', code: 'draft-changed', draft: known }, { status: 409 })
    }
    stored[id] = { ...body, updatedAt: `save ${sent.length}` }
    return stored[id]
  }
  return stored
}

function type(title: string, index = 0): void {
  const { draft } = app.get()
  const slides = draft.slides.map((slide, at) => (at === index ? { ...slide, title } : slide))
  app.update({ draft: { ...draft, slides } })
}

test('a save whose answer was lost is repeated for the same draft', async () => {
  const stored = new Map<unknown, JsonRecord>()
  let isLost = true
  service.drafts = (body) => {
    stored.set(body.id, body)
    if (isLost) throw new TypeError('Failed to fetch')
    return { ...body, updatedAt: '' }
  }
  const { draft } = app.get()
  app.update({ draft: { ...draft, slides: aDraft('new', ['Birds']).slides } })
  await expect(app.commands.saveDraft()).rejects.toThrow('nicht erreichbar')
  isLost = false
  type('Bird calls')
  const saved = await app.commands.saveDraft()
  expect([...stored.keys()]).toEqual([saved.id])
  expect(app.commands.hasUnsavedEdits()).toBe(false)
})

test('a new slideshow keeps the name it was made under when its brand is renamed', async () => {
  service.drafts = (body) => ({ ...body, updatedAt: 'saved' })
  app.update({
    brandForm: { brand: 'Loma' },
    draft: { ...app.get().draft, slides: aDraft('new', ['Tea']).slides },
  })
  expect((await app.commands.saveDraft()).brand).toBe('Loma')
  // Another name on its slides would stop a post that is planned of it.
  app.update({ brandForm: { brand: 'Loma Skin' } })
  expect(app.commands.hasUnsavedEdits()).toBe(false)
})

test('new texts are for the brand as the service knows it, not as it was called when the slideshow was made', async () => {
  const draft = { ...aDraft('d1', ['Birds']), brand: 'Tea & Co' }
  storeDrafts(draft)
  app.commands.loadDraft(draft)
  app.update({ brandForm: { brand: 'Loma' } })
  expect(app.commands.hasUnsavedEdits()).toBe(false)
  service['studio/generate'] = () => ({ slides: [{ title: 'Tea', body: '' }] })
  await app.commands.generate({ ai: false })
  expect(JSON.stringify(bodiesOf('studio/generate'))).not.toContain('Tea & Co')
})

test('edits whose answer was lost no longer wait on the device once another window shows that they arrived', async () => {
  app.commands.loadDraft(aDraft('d1', ['One']))
  type('Mine')
  service.drafts = () => {
    throw new TypeError('Failed to fetch')
  }
  await expect(app.commands.saveDraft()).rejects.toThrow('nicht erreichbar')
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).length
  expect(kept()).toBe(1)
  app.commands.joinStoredDraft({ ...aDraft('d1', ['Mine']), updatedAt: 'later' })
  expect([kept(), app.commands.hasUnsavedEdits()]).toEqual([0, false])
})

test('a save that is cut off when the page is left takes nothing from what was typed since', async () => {
  const cut = Promise.withResolvers<unknown>()
  service.drafts = () => (bodiesOf('drafts').length === 1 ? cut.promise : new Promise(() => {}))
  app.commands.loadDraft(aDraft('d1', ['One']))
  type('Mine')
  const saving = app.commands.saveDraft()
  await expect.poll(() => bodiesOf('drafts').length).toBe(1)
  type('Mine, and more')
  window.dispatchEvent(new Event('pagehide'))
  cut.reject(new TypeError('Failed to fetch'))
  await expect(saving).rejects.toThrow('nicht erreichbar')
  const [kept] = unsavedDrafts(scopedStorage(localStorage, 'main'))
  expect(kept?.payload.slides).toMatchObject([{ title: 'Mine, and more' }])
})

test('a page that is hidden during a save keeps what it shows on the device, until that has arrived', async () => {
  const answer = Promise.withResolvers<unknown>()
  const stored = storeDrafts(aDraft('d1', ['One']))
  const store = service.drafts!
  service.drafts = (body) => answer.promise.then(() => store(body))
  app.commands.loadDraft(aDraft('d1', ['One']))
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).map(({ payload }) => payload.slides)
  const hide = () => document.dispatchEvent(new Event('visibilitychange'))
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  type('Sent')
  const saving = app.commands.saveDraft()
  await vi.waitFor(() => expect(bodiesOf('drafts')).toHaveLength(1))
  await new Promise((later) => setTimeout(later, 5))
  hide()
  expect(kept()).toMatchObject([[{ title: 'Sent' }]])
  type('Typed since')
  hide()
  expect(kept()).toMatchObject([[{ title: 'Typed since' }]])
  type('Sent')
  hide()
  answer.resolve(null)
  await saving
  // Left there, it would meet what others write next.
  expect(kept()).toEqual([])
  expect(stored.d1).toMatchObject({ slides: [{ title: 'Sent' }] })
})

test('whoever types on after a save whose answer was lost keeps one slideshow', async () => {
  const stored = new Map<unknown, JsonRecord>()
  let isLost = false
  service.drafts = (body) => {
    const known = stored.get(body.id)
    if (known && known.updatedAt !== body.basedOn) {
      return Response.json({ error: 'Geändert', code: 'draft-changed', draft: known }, { status: 409 })
    }
    stored.set(body.id, { ...body, idea: String(body.idea).trim(), updatedAt: String(sent.length) })
    if (isLost) throw new TypeError('Failed to fetch')
    return stored.get(body.id)
  }
  const { draft } = app.get()
  const { slides } = aDraft('new', ['Birds'])
  app.update({ draft: { ...draft, topic: 'Bird calls ', briefTouched: true, slides } })
  await app.commands.saveDraft()
  isLost = true
  type('Birds at')
  await expect(app.commands.saveDraft()).rejects.toThrow('nicht erreichbar')
  isLost = false
  type('Birds at dawn')
  await app.commands.saveDraft()
  expect([...stored.values()]).toMatchObject([{ slides: [{ title: 'Birds at dawn' }] }])
})

test('edits of a draft that is left while the service is away wait on the device and come back with it', async () => {
  const [one, other] = [aDraft('d1', ['One']), aDraft('d2', ['Other'])]
  await app.commands.openDraft(one)
  type('Edited')
  await app.commands.openDraft(other)
  expect([titles(), app.commands.hasUnsavedEdits()]).toEqual([['Other'], false])

  await app.commands.openDraft(one)
  expect([titles(), app.commands.hasUnsavedEdits()]).toEqual([['Edited'], true])
  service.drafts = (body) => ({ ...body, updatedAt: '' })
  expect(await app.commands.flushOpenDraft()).toBe(true)
  await app.commands.openDraft(other)
  await app.commands.openDraft(one)
  expect([titles(), app.commands.hasUnsavedEdits()]).toEqual([['One'], false])
})

test('a brand that was opened while the service was away shows as soon as it is back', async () => {
  for (const end of ends.splice(0)) end()
  const streams = openStreams()
  app.update({ brandState: null, ready: false })
  const refresh = vi.spyOn(app.commands, 'refresh').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  ends.push(followBrandState(app), () => vi.unstubAllGlobals())
  await expect.poll(() => app.get().error).toContain('Failed to fetch')
  refresh.mockResolvedValue(undefined as never)
  streams[0]?.dispatchEvent(new MessageEvent('hello', { data: '{"bootId":"b","stateRevision":1}' }))
  // Long before it would look by itself.
  await expect.poll(() => refresh.mock.calls.length, { timeout: 8000 }).toBe(2)
})

test('what a phone heard of and could not read shows as soon as its network is back', async () => {
  for (const end of ends.splice(0)) end()
  const streams = openStreams()
  const refresh = vi.spyOn(app.commands, 'refresh').mockResolvedValue(undefined as never)
  ends.push(followBrandState(app), () => vi.unstubAllGlobals())
  await expect.poll(() => refresh.mock.calls.length).toBe(1)
  refresh.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  for (const [index, frame] of ['change', 'hello'].entries()) {
    streams[0]?.dispatchEvent(new MessageEvent(frame, { data: '{"bootId":"b","stateRevision":2}' }))
    await expect.poll(() => refresh.mock.calls.length, { timeout: 8000 }).toBe(index + 2)
  }
})

test('whoever could not reach the service to go on with a slideshow reads that until it answers', async () => {
  const stopped = { job: { id: 'c1', status: 'cancelled', missingPhotos: 1 } }
  service['public-adapt?jobId=c1'] = () => stopped
  service['public-adapt'] = () => Promise.reject(new TypeError('Failed to fetch'))
  app.creationJob.adopt(stopped)
  await app.commands.retryCreation()
  expect(app.get().error).toContain('nicht erreichbar')
  vi.spyOn(app.commands, 'refresh').mockResolvedValue(undefined as never)
  ends.push(followBrandState(app))
  await expect.poll(() => app.get().error).toBe('')
})

test('the open slideshow hears of others at once while the next one is made', async () => {
  for (const end of ends.splice(0)) end()
  const streams = openStreams()
  service['public-adapt?jobId=next'] = () => ({ job: { id: 'next', status: 'running' } })
  app.creationJob.adopt({ job: { id: 'next', status: 'running' } })
  const refresh = vi.spyOn(app.commands, 'refresh').mockResolvedValue(undefined as never)
  ends.push(followBrandState(app), () => vi.unstubAllGlobals())
  await expect.poll(() => refresh.mock.calls.length).toBe(1)
  streams[0]?.dispatchEvent(new MessageEvent('change', { data: '{"bootId":"b","stateRevision":2}' }))
  await expect.poll(() => refresh.mock.calls.length).toBe(2)
})

test('a slideshow opens where the user lets websites keep nothing', () => {
  vi.spyOn(window, 'localStorage', 'get').mockImplementation(() => {
    throw new DOMException('denied', 'SecurityError')
  })
  app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('d1', ['One']))
  expect(titles()).toEqual(['One'])
})

const troubles = [
  { name: 'is away', answer: undefined, says: /sobald Radarez wieder erreichbar/ },
  { name: 'refuses them', answer: 'Liegt im Papierkorb.', says: /nur auf diesem Gerät.*Liegt im Papierkorb/ },
]
for (const { name, answer, says } of troubles) {
  test(`whoever leaves edits behind while the service ${name} is told what becomes of them`, async () => {
    service.drafts = () => {
      if (answer) return Response.json({ error: answer }, { status: 409 })
      throw new TypeError('Failed to fetch')
    }
    const warn = vi.spyOn(app.commands, 'warn')
    await app.commands.openDraft(aDraft('d1', ['One']))
    type('Edited')
    await app.commands.openDraft(aDraft('d2', ['Other']))
    expect(warn.mock.lastCall?.map((part) => JSON.stringify(part)).join()).toMatch(says)
  })
}

test('an interface that breaks keeps what was typed last, for when it is drawn again', async () => {
  await app.commands.openDraft(aDraft('d1', ['One']))
  type('Edited')
  for (const end of ends.splice(0)) end()
  app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('d1', ['One']))
  expect([titles(), app.commands.hasUnsavedEdits()]).toEqual([['Edited'], true])
})

test('whoever writes on a slide stays on it when another window adds one before it and writes on it, too', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  app.update({ draft: { ...app.get().draft, slideIndex: 1 } })
  type('Mine', 1)
  const theirs = aDraft('d1', ['New', 'One', 'Two'])
  Object.assign(theirs.slides[2]!, { body: 'Theirs' })
  app.commands.joinStoredDraft({ ...theirs, updatedAt: 'later' })
  expect([titles(), app.get().draft.slideIndex]).toEqual([['New', 'One', 'Mine'], 2])
})

test('a slide keeps what belongs to it when another window has the slideshow translated', () => {
  const pendingTranslation = { from: 'en', to: 'es' } as const
  app.commands.loadDraft({ ...aDraft('d1', ['Old radios', 'Clean the dial']), pendingTranslation })
  const { editor, slides } = app.get().draft
  const keys = editor.slideKeys.follow(slides)
  app.commands.joinStoredDraft({ ...aDraft('d1', ['Radios viejas', 'Limpia el dial']), updatedAt: 'later' })
  expect(editor.slideKeys.follow(app.get().draft.slides)).toEqual(keys)
})

test('a creation that goes on tells the open editor which slides wait for their picture', async () => {
  const stored = aDraft('d1', ['One', 'Two'])
  stored.slides[1]!.imagePrompt = 'Tea'
  app.commands.loadDraft(structuredClone(stored))
  type('Mine')
  stored.slides[1]!.imagePending = 'c1:1'
  app.commands.joinStoredDraft({ ...stored, updatedAt: 'later' })
  // Without the mark, it could be posted before its picture is there.
  expect(hasPendingImages(app.get().draft.slides)).toBe(true)
  expect(titles()).toEqual(['Mine', 'Two'])
  // It has ended without that picture.
  const { imagePending: _ended, ...two } = stored.slides[1]!
  app.commands.joinStoredDraft({ ...stored, slides: [stored.slides[0]!, two], updatedAt: 'still later' })
  expect(hasPendingImages(app.get().draft.slides)).toBe(false)
})

test('a slideshow that becomes two while its pictures are made gets them in both', async () => {
  const stored = aDraft('d1', ['One', 'Two'])
  stored.slides[1]!.imagePending = 'c1:1'
  storeDrafts({ ...aDraft('d1', ['Theirs', 'Two']), updatedAt: 'later' })
  const making = { job: { id: 'c1', status: 'running' }, draft: stored }
  service['public-adapt?jobId=c1'] = () => making
  app.creationJob.adopt(making)
  app.commands.loadDraft(stored)
  type('Mine')
  expect((await app.commands.saveDraft()).id).not.toBe('d1')
  const draft = { ...aDraft('d1', ['Theirs', 'Two']), lateImages: { 'c1:1': '/media/two.png' } }
  app.creationJob.adopt({ ...making, draft })
  expect(app.get().draft.slides).toMatchObject([{ title: 'Mine' }, { image: '/media/two.png' }])
})

test.each([
  ['only looked', null],
  ['wrote on another slide', 0],
  ['wrote on that slide', 1],
])('a late picture that was removed elsewhere stays away where a window had missed it and %s', (_, at) => {
  const early = aDraft('d1', ['One', 'Two'])
  early.slides[1]!.imagePending = 'c1:1'
  app.commands.loadDraft(early)
  if (at !== null) type('Mine', at)
  const lateImages = { 'c1:1': '/media/two.png' }
  app.commands.joinStoredDraft({ ...aDraft('d1', ['One', 'Two']), lateImages, updatedAt: 'later' })
  expect(app.get().draft.slides.map(({ image }) => image || '')).toEqual(['', ''])
})

test('what another window saves while a save waits for its answer shows once that is there', async () => {
  const answer = Promise.withResolvers<unknown>()
  service.drafts = () => answer.promise
  ends.push(followStoredDraft(app))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  type('Mine')
  const saving = app.commands.saveDraft()
  await expect.poll(() => bodiesOf('drafts').length).toBe(1)
  const theirs = { ...aDraft('d1', ['Mine', 'Theirs']), updatedAt: '2' }
  service['drafts/d1'] = () => theirs
  const { brandState } = app.get()
  app.update({ brandState: { ...brandState!, drafts: [draftCard(theirs)] } })
  answer.resolve({ ...aDraft('d1', ['Mine', 'Two']), updatedAt: '1' })
  await saving
  await expect.poll(titles).toEqual(['Mine', 'Theirs'])
  expect(app.get().brandState?.drafts).toMatchObject([{ updatedAt: '2' }])
})

test('what another window saves while a slideshow is read for this one shows at once', async () => {
  ends.push(followStoredDraft(app))
  const newer = { ...aDraft('d1', ['Mine']), updatedAt: 'later' }
  service['drafts/d1'] = () => newer
  app.commands.placeDrafts([newer])
  app.commands.loadDraft(aDraft('d1', ['Old']))
  await expect.poll(titles).toEqual(['Mine'])
})

test('what another window saves while texts are written anew stays, beside the new ones', async () => {
  ends.push(followStoredDraft(app))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const theirs = { ...aDraft('d1', ['One', 'Theirs']), updatedAt: '2' }
  service['drafts/d1'] = () => theirs
  service['studio/generate'] = async () => {
    const { brandState } = app.get()
    app.update({ brandState: { ...brandState!, drafts: [draftCard(theirs)] } })
    await expect.poll(titles).toEqual(['One', 'Theirs'])
    return { slides: ['Uno', 'Due'].map((title) => ({ title, body: '' })) }
  }
  expect(await app.commands.generate({ ai: false })).toBe(true)
  expect(titles()).toEqual(['Uno', 'Theirs'])
})

test('edits that stayed on the device are joined with what others changed since', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  type('Mine')
  await app.commands.openDraft(aDraft('d2', ['Other']))
  const theirs = { ...aDraft('d1', ['One', 'Theirs']), updatedAt: 'later' }
  const stored = storeDrafts(theirs)
  app.commands.loadDraft(theirs)
  expect(titles()).toEqual(['Mine', 'Theirs'])

  app.commands.loadDraft(aDraft('d2', ['Other']))
  ends.push(saveKeptEdits(app))
  await expect.poll(() => unsavedDrafts(scopedStorage(localStorage, 'main'))).toEqual([])
  expect(Object.values(stored)).toMatchObject([{ slides: [{ title: 'Mine' }, { title: 'Theirs' }] }])
})

test('edits that stayed on the device and meet others in the same words outlive what is written there next', async () => {
  const base = aDraft('birds', ['Birds'])
  const stored = storeDrafts({ ...aDraft('birds', ['Theirs']), updatedAt: 'theirs' })
  service['drafts/birds'] = () => stored.birds
  stashUnsavedDraft(localStorage, { ...base, basedOn: '', base, slides: aDraft('birds', ['Mine']).slides })
  await app.commands.openDraftById('birds')
  type('Theirs, longer')
  await app.autosaver.flush()
  ends.push(saveKeptEdits(app))
  const titlesOf = ({ slides }: JsonRecord) => (slides as Slide[]).map(({ title }) => title).join()
  await expect.poll(() => Object.values(stored).map(titlesOf)).toEqual(['Theirs, longer', 'Mine'])
})

test('edits that stayed on the device outlive a draft that is deleted for good elsewhere', async () => {
  app.commands.loadDraft(aDraft('d1', ['One']))
  type('Mine')
  await app.commands.openDraft(aDraft('d2', ['Other']))
  const saved: JsonRecord[] = []
  service.drafts = (body) => {
    if (body.id === 'd1') return Response.json({ error: 'Weg', code: 'draft-purged' }, { status: 409 })
    saved.push(body)
    return { ...body, updatedAt: 'now' }
  }
  ends.push(saveKeptEdits(app))
  await expect.poll(() => unsavedDrafts(scopedStorage(localStorage, 'main'))).toEqual([])
  expect(saved).toMatchObject([{ slides: [{ title: 'Mine' }] }])
})

test('edits that stayed on the device are saved in their brand, beside what others made since', async () => {
  const stored = storeDrafts({ ...aDraft('d1', ['Theirs']), updatedAt: 'later' })
  const kept = { ...aDraft('d1', ['Mine']), basedOn: 'before' }
  stashUnsavedDraft(scopedStorage(localStorage, 'sea'), kept as unknown as DraftPayload)
  const workspaces = [{ id: 'main' }, { id: 'sea' }]
  app.update(({ brandState }) => ({ brandState: { ...brandState, workspaces } as unknown as BrandState }))
  const warn = vi.spyOn(app.commands, 'warn')
  ends.push(saveKeptEdits(app))
  const slides = () => Object.values(stored).map((draft) => (draft as unknown as Draft).slides[0]?.title)
  await expect.poll(slides).toEqual(['Theirs', 'Mine'])
  await expect.poll(() => unsavedDrafts(scopedStorage(localStorage, 'sea'))).toEqual([])
  await expect.poll(() => warn.mock.calls.length).toBe(1)
  const saves = sent.filter(({ path }) => path === 'drafts')
  expect(saves.map(({ brand }) => brand)).toEqual(['sea', 'sea'])
})

test('a draft that goes into the trash leaves the editor, saved as it was', async () => {
  service.drafts = (body) => ({ ...body, updatedAt: '' })
  service['drafts/trash'] = ({ id }) => ({ ...aDraft(String(id), ['Edited']), trashedAt: 'now' })
  await app.commands.openDraft(aDraft('d1', ['One']))
  type('Edited')
  await app.commands.trashDraft(aDraft('d1', ['One']))
  expect(sent.map(({ path }) => path).slice(-2)).toEqual(['drafts', 'drafts/trash'])
  expect(app.get().draft).toMatchObject({ slides: [], step: 'brief', draftId: null })
  await app.commands.openDraft(app.get().brandState!.drafts[0]!)
  expect(titles()).toEqual([])
  // Its notice leads on, and asks before typed words go.
  await render(<ToastHost />)
  service['drafts/trash'] = ({ id }) => ({ ...aDraft(String(id), ['Edited']), trashedAt: null })
  service['drafts/d1'] = () => aDraft('d1', ['Edited'])
  const asked = vi.fn(async () => {
    closeDialog()
    return true
  })
  const closeDialog = enterModalStack(document.createElement('div'), asked)
  await page.getByRole('button', { name: 'Wiederherstellen', includeHidden: true }).click()
  await vi.waitFor(() => expect(titles()).toEqual(['Edited']))
  expect(asked).toHaveBeenCalledOnce()
})

test('of several slideshows thrown away one after the other, each goes, also if their brand is left', async () => {
  let answer = () => {}
  service['drafts/trash'] = ({ id }) =>
    new Promise((resolve, reject) => {
      vi.mocked(fetch).mock.lastCall?.[1]?.signal?.addEventListener('abort', reject)
      answer = () => resolve({ ...aDraft(String(id), ['One']), trashedAt: 'now' })
    })
  const moves = ['d1', 'd2'].map((id) => app.commands.trashDraft({ id }))
  const asked = () => bodiesOf('drafts/trash').map(({ id }) => id)
  await vi.waitFor(() => expect(asked()).toEqual(['d1']))
  onTestFinished(() => setActiveWorkspace({ id: 'main', name: 'Loma' }))
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  answer()
  await vi.waitFor(() => expect(asked()).toEqual(['d1', 'd2']))
  answer()
  expect(await Promise.all(moves)).toEqual([true, true])
})

test('whoever restores or opens a slideshow that was deleted for good elsewhere sees it no longer', async () => {
  const gone = draftCard(aDraft('gone', ['One']))
  const state = () => ({ tag: 'new', since: null, fields: { drafts: [] }, lists: {} })
  Object.assign(service, { 'state?parts=': state, 'state?parts=&since=new': state })
  for (const ask of [() => app.commands.trashDraft(gone, false), () => app.commands.openDraft(gone)]) {
    app.update(({ brandState }) => ({ brandState: { ...brandState!, drafts: [gone] } }))
    await ask()
    await vi.waitFor(() => expect(app.get().brandState!.drafts).toEqual([]))
  }
})

test('what is written in a slideshow that is deleted for good elsewhere goes on as one of its own, with its name and film', async () => {
  service.drafts = (body) =>
    body.id === 'd1'
      ? Response.json({ error: 'Gelöscht', code: 'draft-purged' }, { status: 409 })
      : { ...body, updatedAt: 'now' }
  const film = { schema: 'radarez-video-project' }
  service['video-studio/project/d1'] = () => ({ project: film })
  app.commands.loadDraft({ ...aDraft('d1', ['One']), title: 'One' })
  type('Mine')
  const saved = await app.commands.saveDraft()
  expect(saved.id).not.toBe('d1')
  expect(saved.title).toBe('Mine')
  expect(titles()).toEqual(['Mine'])
  await vi.waitFor(() =>
    expect(bodiesOf(`video-studio/project/${saved.id}`)).toMatchObject([{ project: film }]),
  )
})

test('new texts come in around what was edited meanwhile, incomplete ones not at all', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  service['studio/generate'] = () => {
    type('My own', 1)
    const { editor, slides } = app.get().draft
    changeDraft(app, editor, { slides: slides.toReversed() })
    return { slides: ['Uno', 'Due'].map((title) => ({ title, body: `${title}.` })) }
  }
  expect(await app.commands.generate({ ai: false })).toBe(true)
  expect(titles()).toEqual(['My own', 'Uno'])
  expect(app.get().draft.slides.map(({ body }) => body)).toEqual(['Due.', 'Uno.'])

  service['studio/generate'] = () => ({ slides: [{ title: 'Alone', body: '' }] })
  expect(await app.commands.generate({ ai: false })).toBe(false)
  expect(titles()).toEqual(['My own', 'Uno'])
  expect(app.get().error).toContain('nicht alle 2 Slides')
})

/** It is on its way until `answer` is given. */
async function beginTranslation() {
  const translated = { ...aDraft('d1', ['Uno', 'Due']), updatedAt: 'later', language: 'es' }
  const answer = Promise.withResolvers<unknown>()
  service['drafts/translate'] = () => answer.promise
  const template = { ...aDraft('d1', ['One', 'Two']), pendingTranslation: { from: 'en', to: 'es' } }
  app.commands.loadDraft(template)
  const translation = app.commands.translateDraft()
  await vi.waitFor(() => expect(bodiesOf('drafts/translate')).toHaveLength(1))
  return { template, translation, translated, answer }
}

test('a translation that is on its way is asked for once, and leaves what was typed in its last moment', async () => {
  const { template, translation, translated, answer } = await beginTranslation()
  app.commands.loadDraft(aDraft('d2', ['Other']))
  app.commands.loadDraft(template)
  expect(app.get().draft.translation.status).toBe('running')
  await app.commands.translateDraft()
  type('My own', 1)
  // Saved now, it would cost the translation.
  window.dispatchEvent(new Event('blur'))
  answer.resolve({ draft: translated })
  await translation
  expect(titles()).toEqual(['Uno', 'My own'])
  await app.autosaver.flush()
  expect(bodiesOf('drafts')).toMatchObject([{ slides: [{ title: 'Uno' }, { title: 'My own' }] }])
  expect(app.get().draft).toMatchObject({ pendingTranslation: null, translation: { status: 'idle' } })
  expect(bodiesOf('drafts/translate')).toHaveLength(1)
})

test('a slideshow that is being translated is not exported or sent in its first language, at the cost of the translation', async () => {
  const { answer, translation, translated } = await beginTranslation()
  service.drafts = (body) => ({ ...body, updatedAt: 'saved' })
  type('My own', 1)
  await app.commands.exportSlides()
  // It would still stand there once that is over.
  expect(app.get().error).toBe('')
  // As the publishing panel does.
  await expect(app.commands.saveDraft()).rejects.toThrow('gerade übersetzt')
  expect(bodiesOf('drafts')).toEqual([])
  answer.resolve({ draft: translated })
  await translation
  expect(titles()).toEqual(['Uno', 'My own'])

  // Nor in the words that its assistant is about to replace.
  await app.commands.writeAside(() => app.commands.exportSlides())
  expect(bodiesOf('drafts')).toEqual([])
})

test('new texts that wait for a translation can be stopped at once, and are not asked for later', async () => {
  const { answer, translation, translated } = await beginTranslation()
  const writing = app.commands.generate({ ai: false })
  expect(app.get().draft.studioBusy).toBe(true)
  app.commands.stopWriting()
  expect(await writing).toBe(false)
  expect(app.get().draft).toMatchObject({ studioBusy: false, translation: { status: 'running' } })
  answer.resolve({ draft: translated })
  await translation
  expect(titles()).toEqual(['Uno', 'Due'])
  expect(bodiesOf('studio/generate')).toEqual([])
})

test.each([
  ['comes', ['Uno', 'My']],
  ['fails', ['One', 'My']],
  ['has failed', ['One', 'My']],
])(
  'words that AI shortens after their slideshow was left wait for its translation, which %s',
  async (end, words) => {
    const { answer, translation, translated } = await beginTranslation()
    const stored = storeDrafts(aDraft('d1', ['One', 'Two']))
    type('My own', 1)
    const { editor, slides } = app.get().draft
    await app.commands.openDraft(aDraft('d2', ['Other']))
    const shorten = () => answerSlide(app, editor, slides[1]!, (slide) => ({ ...slide, title: 'My' }))
    if (end !== 'has failed') await shorten()
    // Any save would cost it.
    expect(bodiesOf('drafts')).toEqual([])
    if (end === 'comes') stored.d1 = translated
    answer.resolve(
      end === 'comes' ? { draft: translated } : Response.json({ error: 'Nein.' }, { status: 502 }),
    )
    await translation
    ends.push(saveKeptEdits(app))
    const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main'))
    await vi.waitFor(() => expect(kept()).toEqual([]))
    if (end === 'has failed') await shorten()
    expect(Object.keys(stored)).toEqual(['d1'])
    expect(stored.d1).toMatchObject({ slides: words.map((title) => ({ title })) })
  },
)

test('a slideshow that is named by its cover still is when AI words that anew after it was left', async () => {
  const stored = storeDrafts({ ...aDraft('d1', ['One', 'Two']), title: 'One' })
  app.commands.loadDraft(stored.d1 as unknown as Draft)
  const { editor, slides } = app.get().draft
  await app.commands.openDraft(aDraft('d2', ['Other']))
  await answerSlide(app, editor, slides[0]!, (slide) => ({ ...slide, title: 'Uno' }))
  expect(stored.d1).toMatchObject({ title: 'Uno', slides: [{ title: 'Uno' }, { title: 'Two' }] })
})

test('words that AI shortens leave what was typed on a later visit during the same translation', async () => {
  const { template, answer, translation, translated } = await beginTranslation()
  const stored = storeDrafts(aDraft('d1', ['One', 'Two']))
  const { editor, slides } = app.get().draft
  const leave = () => app.commands.openDraft(aDraft('d2', ['Other']))
  await leave()
  await app.commands.openDraft(template)
  type('My own', 0)
  await leave()
  await answerSlide(app, editor, slides[1]!, (slide) => ({ ...slide, title: 'My' }))
  stored.d1 = translated
  answer.resolve({ draft: translated })
  await translation
  ends.push(saveKeptEdits(app))
  await expect.poll(() => stored.d1).toMatchObject({ slides: [{ title: 'My own' }, { title: 'My' }] })
})

test('what is typed during a translation outlives a crash, though nobody has left the field', async () => {
  const { answer, translation, translated } = await beginTranslation()
  type('My', 1)
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).map(({ payload }) => payload.slides)
  await vi.waitFor(() => expect(kept()).toMatchObject([[{ title: 'One' }, { title: 'My' }]]))
  storeDrafts(translated)
  answer.resolve({ draft: translated })
  await translation
  await app.autosaver.flush()
  expect(kept()).toEqual([])
})

test('what is typed while new texts are written outlives a crash, though nobody has left the field', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const writing = app.commands.generate({ ai: false })
  type('My', 1)
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).map(({ payload }) => payload.slides)
  await vi.waitFor(() => expect(kept()).toMatchObject([[{ title: 'One' }, { title: 'My' }]]))
  texts.resolve({ slides: ['New', 'Newer'].map((title) => ({ title, body: '' })) })
  await writing
  expect(titles()).toEqual(['New', 'My'])
})

test('a slideshow’s idea outlives a crash while it is edited', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  changeDraft(app, app.get().draft.editor, { step: 'brief', topic: 'Tea, for gamers' })
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).map(({ payload }) => payload.idea)
  await vi.waitFor(() => expect(kept()).toEqual(['Tea, for gamers']))
})

test('what was typed during a translation is saved when its slideshow is left where the device keeps nothing', async () => {
  const { answer, translation, translated } = await beginTranslation()
  const stored = storeDrafts(aDraft('d1', ['One', 'Two']))
  type('My', 1)
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  expect(await app.commands.flushOpenDraft()).toBe(true)
  expect(stored.d1?.slides).toMatchObject([{ title: 'One' }, { title: 'My' }])
  answer.resolve({ draft: translated })
  await translation
})

test('a slideshow that goes on as one of its own is offered a translation, and that of the other is not paid for', async () => {
  service.drafts = (body) =>
    body.id === 'd1'
      ? Response.json({ error: 'Gelöscht', code: 'draft-purged' }, { status: 409 })
      : { ...body, updatedAt: 'now' }
  const pendingTranslation = { from: 'en', to: 'es' } as const
  app.commands.loadDraft({ ...aDraft('d1', ['One']), pendingTranslation })
  type('Mine')
  await app.commands.translateDraft()
  expect(app.get().draft).toMatchObject({ pendingTranslation, translation: { status: 'idle' } })
  expect(bodiesOf('drafts/translate')).toEqual([])
})

test('what was typed and taken back while it could not be saved stays away', async () => {
  app.commands.loadDraft(aDraft('d1', ['One']))
  type('Mine')
  await app.autosaver.flush()
  const kept = () => unsavedDrafts(scopedStorage(localStorage, 'main')).length
  expect(kept()).toBe(1)
  type('One')
  expect(kept()).toBe(0)
})

test('what is taken back while its save is on its way stays away, though its slideshow is left at once', async () => {
  const answer = Promise.withResolvers<unknown>()
  const stored = storeDrafts(aDraft('d1', ['One']))
  const store = service.drafts!
  service.drafts = (body) => answer.promise.then(() => store(body))
  app.commands.loadDraft(aDraft('d1', ['One']))
  type('Mine')
  const saving = app.commands.saveDraft()
  await vi.waitFor(() => expect(bodiesOf('drafts')).toHaveLength(1))
  type('One')
  const left = app.commands.flushOpenDraft().then(() => app.commands.loadDraft(aDraft('d2', ['Other'])))
  answer.resolve(undefined)
  await Promise.all([saving, left])
  expect(stored.d1?.slides).toMatchObject([{ title: 'One' }])
})

test('an idea gets all its slides while the service is away, no name that its brand never had, and none of its notes for the AI', async () => {
  service['studio/generate'] = () => {
    throw new TypeError('Failed to fetch')
  }
  await app.commands.createPost('Three soups for cold days')
  const benefit = 'Warm meals. Audience: neighbours. Tone: kind.'
  app.update({ brandForm: { brand: 'My brand', benefit } as never })
  expect(await app.commands.generate({ ai: false, slideCount: 5 })).toBe(true)
  const { slides, caption } = app.get().draft
  // The idea stands alone on the first one.
  const [, ...texts] = slides
  expect(slides.every(({ title }) => title)).toBe(true)
  expect(texts.map(({ body }) => Boolean(body))).toEqual([true, true, true, true])
  // Which three nobody has said yet.
  expect(titles()[0]).toBe('Soups for cold days')
  expect([caption, ...slides.map(({ body }) => body)].join()).not.toContain('My brand')
  expect(caption).toMatch(/Warm meals\.$/)
})

test('texts that arrive after another draft was opened are stored in their own', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const stored = storeDrafts(aDraft('d1', ['One']))
  app.commands.loadDraft(aDraft('d1', ['One']))
  const writing = app.commands.generate({ ai: false })
  app.commands.loadDraft(aDraft('d2', ['Other']))
  texts.resolve({ slides: [{ title: 'Late', body: '' }] })
  expect([await writing, titles(), app.get().error]).toEqual([false, ['Other'], ''])
  expect(stored).toMatchObject({ d1: { slides: [{ title: 'Late' }] } })
})

const lateFailures: [what: string, path: string, begin: () => Promise<unknown>][] = [
  ['texts could not be written', 'studio/generate', () => app.commands.generate({ ai: false })],
  ['it was not translated', 'drafts/translate', () => app.commands.translateDraft()],
]
test.for(lateFailures)(
  'why %s is told with the name of the slideshow, once another one is open',
  async ([, path, begin]) => {
    await render(<ToastHost />)
    const answer = Promise.withResolvers<Response>()
    service[path] = () => answer.promise
    const left = { ...aDraft(`Left ${path}`, ['One']), pendingTranslation: { from: 'en', to: 'es' } }
    app.commands.placeDrafts([left])
    app.commands.loadDraft(left)
    const work = begin()
    app.commands.loadDraft(aDraft('d2', ['Other']))
    answer.resolve(Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 }))
    await work
    await expect.element(page.getByText(`Guthaben aufgebraucht. · Left ${path}`)).toBeVisible()
  },
)

test('why several variants could not be written is told, once another idea was begun', async () => {
  await render(<ToastHost />)
  const answer = Promise.withResolvers<Response>()
  service['studio/generate'] = () => answer.promise
  await app.commands.createPost('Bird calls at night')
  const work = app.commands.generate({ ai: true, variants: 3 })
  await app.commands.createPost('Three soups for cold days')
  answer.resolve(Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 }))
  await work
  await expect.element(page.getByText('Guthaben aufgebraucht. · Bird calls at night')).toBeVisible()
})

const afterTheNextIdea: [what: string, idea: string, leave: () => void][] = [
  ['was typed in its place', 'Bird calls', () => {}],
  ['was typed in its place, and left', 'Fox tracks', () => app.commands.loadDraft(aDraft('d2', ['Other']))],
]
test.for(afterTheNextIdea)(
  'an idea whose texts fail after the next one %s waits for a new slideshow',
  async ([, idea, leave]) => {
    await render(<ToastHost />)
    const answer = Promise.withResolvers<Response>()
    service['studio/generate'] = () => answer.promise
    const { editor } = app.get().draft
    changeDraft(app, editor, { topic: idea, briefTouched: true, format: 'Story' })
    const work = app.commands.generate({ ai: true })
    changeDraft(app, editor, { topic: 'Winter guests' })
    leave()
    const { topic } = app.get().draft
    answer.resolve(Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 }))
    await work
    await expect.element(page.getByText(`Guthaben aufgebraucht. · ${idea}`)).toBeVisible()
    expect(app.get().draft.topic).toBe(topic)
    app.commands.resetEditor()
    await app.commands.createPost()
    expect(app.get().draft).toMatchObject({ topic: idea, format: 'Story' })
  },
)

test.for([
  { topic: 'Owls in town', next: 'loads the page anew' },
  { topic: 'Foxes in town', next: 'reads why' },
  { topic: 'Hedgehogs in town', next: 'discards it' },
])(
  'an idea that could not be planned, and was typed over, waits for a new slideshow unless its person discards it: “$topic”, whose person $next',
  async ({ topic, next }) => {
    const refusal = Promise.withResolvers<Response>()
    service.storyboards = () => refusal.promise
    const idea = { topic, briefTouched: true, format: 'Mini-Story' }
    const isDiscarded = next === 'discards it'
    changeDraft(app, app.get().draft.editor, idea)
    await app.commands.planStoryboard()
    const { kind, brief, options } = app.get().creation.storyboard!
    const wish = { kind, brief: normalizeBrief(brief, kind), options }
    const planned = joinPlan(wish)
    changeDraft(app, app.get().draft.editor, { topic: 'Winter guests' })
    keepOpenIdea(app)
    refusal.resolve(Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 }))
    await expect(planned).rejects.toThrow('Guthaben aufgebraucht.')
    if (isDiscarded) endPlan(wish, 'main')
    if (next === 'reads why') tellFailure(wish, 'main')
    app.commands.loadDraft(aDraft('d1', ['Winter guests']))
    rememberView(app)
    if (next !== 'reads why') dispatchEvent(new Event('pagehide'))
    app = createApp({ id: 'main', name: 'Loma' })
    await app.commands.createPost()
    expect(app.get().draft).toMatchObject(isDiscarded ? { topic: '' } : idea)
  },
)

test('a slideshow with a template goes on when its brief is left, and ends where it is stopped', async () => {
  service['templates/apply'] = () => new Promise(() => {})
  const apply = async (times: number) => {
    const template = { kind: 'starter', id: 'mindset-late' } as const
    changeDraft(app, app.get().draft.editor, { topic: 'Ruhige Abende', template })
    void app.commands.applyTemplate()
    await vi.waitFor(() => expect(sent.filter(({ path }) => path === 'templates/apply')).toHaveLength(times))
    return vi.mocked(fetch).mock.lastCall?.[1]?.signal
  }
  const left = await apply(1)
  app.commands.resetEditor()
  expect(left?.aborted).toBe(false)

  const stopped = await apply(2)
  expect(app.get().draft.studioBusy).toBe(true)
  app.commands.stopWriting()
  expect(stopped?.aborted).toBe(true)
})

test('whoever chooses a template while their idea is written gets another slideshow with it', async () => {
  service['studio/generate'] = () => new Promise(() => {})
  await app.commands.createPost('Ruhige Abende')
  void app.commands.generate({ ai: false })
  expect(app.get().draft.studioBusy).toBe(true)
  await app.commands.useTemplate({ kind: 'starter', id: 'mindset-late' })
  expect(app.get().draft).toMatchObject({
    topic: 'Ruhige Abende',
    template: { id: 'mindset-late' },
    studioBusy: false,
  })
  await vi.waitFor(() => expect(bodiesOf('studio/generate')).toHaveLength(1))
})

test('the number of slides that an own template brings along goes with it', async () => {
  await app.commands.createPost('Ruhige Abende')
  const { ideaSlideCount } = app.get().draft
  await app.commands.useTemplate({ kind: 'format', id: 'sf-own' }, 'create', 10)
  expect(app.get().draft).toMatchObject({ topic: 'Ruhige Abende', ideaSlideCount: 10 })
  await app.commands.useTemplate({ kind: 'starter', id: 'mindset-late' })
  expect(app.get().draft).toMatchObject({ topic: 'Ruhige Abende', ideaSlideCount })
})

test('a slideshow that is being written anew is paid for once, also by whoever opens it again meanwhile', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  storeDrafts(aDraft('d1', ['One', 'Two']))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const first = app.commands.generate({ ai: false })
  app.commands.loadDraft(aDraft('d2', ['Other']))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const second = app.commands.generate({ ai: false })
  expect(app.get().draft.studioBusy).toBe(true)
  texts.resolve({ slides: ['New', 'Newer'].map((title) => ({ title, body: '' })) })
  expect(await Promise.all([first, second])).toEqual([true, true])
  expect(bodiesOf('studio/generate')).toHaveLength(1)
  expect(titles()).toEqual(['New', 'Newer'])
  expect(app.get().draft.studioBusy).toBe(false)
})

const german = [
  'Das ist dein Abend ohne das Telefon',
  'Leg es weg und lies ein Buch, wie du es früher getan hast',
]
const english = ['This is your evening without the phone', 'Put it away and read the book that you bought']
test.for([
  { what: 'translated by the assistant', of: 'en', slides: german, language: 'de' },
  { what: 'of a French idea, made without an AI,', of: 'fr', slides: english, language: 'fr' },
  { what: 'of a captured post', of: 'de', slides: english, source: { id: 'post-1' }, language: 'de' },
])('slides $what are written anew in "$language"', async ({ of, slides, source, language }) => {
  service['studio/generate'] = () => ({ slides: slides.map((title) => ({ title, body: '' })) })
  const draft = { ...aDraft('d1', slides), language: of }
  storeDrafts(draft)
  app.commands.loadDraft(draft)
  if (source) changeDraft(app, app.get().draft.editor, { source: source as never })
  expect(await app.commands.generate({ ai: false })).toBe(true)
  expect(bodiesOf('studio/generate')).toMatchObject([{ language }])
})

test.each([
  { ai: true, pending: null },
  { ai: false, pending: { from: 'en', to: 'es' } },
])(
  'a template in another language waits for its translation until an AI has written it anew: $ai',
  async ({ ai, pending }) => {
    service['studio/generate'] = () => ({ slides: [{ title: 'Pan en casa', body: '' }] })
    const template = { ...aDraft('d1', ['Bread']), pendingTranslation: { from: 'en', to: 'es' } }
    storeDrafts(template)
    app.commands.loadDraft(template)
    expect(await app.commands.generate({ ai })).toBe(true)
    expect(app.get().draft.pendingTranslation).toEqual(pending)
  },
)

test.for([
  { what: 'idea', other: { topic: 'Candles' } },
  { what: 'structure', other: { format: 'Story' } },
])(
  'whoever opens it again and asks for another $what gets that, and no longer the first texts',
  async ({ what, other }) => {
    const first = aDraft(what, ['One'])
    service['studio/generate'] = () =>
      bodiesOf('studio/generate').length > 1
        ? { slides: [{ title: 'Wax', body: '' }] }
        : new Promise(() => {})
    storeDrafts(first)
    app.commands.loadDraft(first)
    void app.commands.generate({ ai: false })
    await vi.waitFor(() => expect(bodiesOf('studio/generate')).toHaveLength(1))
    const wish = vi.mocked(fetch).mock.lastCall?.[1]?.signal
    app.commands.loadDraft(aDraft('d2', ['Other']))
    app.commands.loadDraft(first)
    changeDraft(app, app.get().draft.editor, other)
    expect(await app.commands.generate({ ai: false })).toBe(true)
    expect(wish?.aborted).toBe(true)
    expect(titles()).toEqual(['Wax'])
  },
)

test('first texts that arrive after another slideshow was begun are saved as one of their own', async () => {
  const texts = Promise.withResolvers<unknown>()
  const stored = storeDrafts(aDraft('earlier', ['Earlier']))
  service['studio/generate'] = () => texts.promise
  await app.commands.createPost('Three soups for cold days')
  const made = app.commands.generate({ ai: false, slideCount: 2 })
  await vi.waitFor(() => expect(bodiesOf('studio/generate')).toHaveLength(1))
  await app.commands.createPost('Bird calls')
  texts.resolve({ slides: ['Soups', 'Leek'].map((title) => ({ title, body: '' })) })
  expect(await made).toBe(false)
  const [, soups] = Object.values(stored)
  expect(soups).toMatchObject({ idea: 'Three soups for cold days', slides: [{ title: 'Soups' }, {}] })
  expect(app.get().draft).toMatchObject({ topic: 'Bird calls', slides: [] })
  // Nobody makes it a second time.
  changeDraft(app, app.get().draft.editor, { topic: '', briefTouched: false })
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('an idea that is typed again while its texts are written comes with its choices, and is paid for once', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const stored = storeDrafts(aDraft('earlier', ['Earlier']))
  const choices = { format: 'Story', ideaSlideCount: 2 }
  await app.commands.createPost('Three soups for cold days')
  changeDraft(app, app.get().draft.editor, choices)
  const made = app.commands.generate({ ai: false })
  await app.commands.createPost('Bird calls')
  await app.commands.createPost('Three soups for cold days')
  expect(app.get().draft).toMatchObject(choices)
  // A moment later, the brief names the style that it has had from the beginning.
  const named = normalizeCreatorOptions({ ...app.get().draft.creatorOptions, preset: 'passend' })
  changeDraft(app, app.get().draft.editor, { creatorOptions: named, topic: 'Three soups for cold days ' })
  const again = app.commands.generate({ ai: false })
  texts.resolve({ slides: ['Soups', 'Leek'].map((title) => ({ title, body: '' })) })
  await Promise.all([made, again])
  expect(bodiesOf('studio/generate')).toHaveLength(1)
  expect(Object.keys(stored)).toHaveLength(2)
})

test('an idea that waits to be made in another language outlives the slideshow in the first', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  storeDrafts(aDraft('earlier', ['Earlier']))
  await app.commands.createPost('Three soups for cold days')
  const english = app.commands.generate({ ai: false, slideCount: 2 })
  await app.commands.createPost('Bird calls')
  await app.commands.createPost('Three soups for cold days')
  changeDraft(app, app.get().draft.editor, { runLanguage: 'fr' })
  await app.commands.createPost('Winter guests')
  texts.resolve({ slides: ['Soups', 'Leek'].map((title) => ({ title, body: '' })) })
  await english
  await app.commands.createPost('Three soups for cold days')
  expect(app.get().draft.runLanguage).toBe('fr')
})

test('texts keep the language that they were asked for in when the interface changes its own meanwhile', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const before = getCurrentLocale()
  await app.commands.createPost('Three soups for cold days')
  const made = app.commands.generate({ slideCount: 2 })
  await vi.waitFor(() => expect(bodiesOf('studio/generate')).toMatchObject([{ language: before }]))
  setCurrentLocale(before === 'en' ? 'de' : 'en')
  texts.resolve({ slides: ['Soups', 'Leek'].map((title) => ({ title, body: '' })) })
  await made
  const { language } = draftPayload(app.get())
  setCurrentLocale(before)
  expect(language).toBe(before)
})

test('whoever wants three versions of an idea while one is written gets them, too', async () => {
  const first = Promise.withResolvers<unknown>()
  const texts = { slides: Array.from({ length: 6 }, () => ({ title: 'Soups', body: '' })) }
  service['studio/generate'] = ({ hookStyle }) => (hookStyle ? texts : first.promise)
  service.drafts = (body) => ({ ...body, id: `draft-${sent.length}`, updatedAt: '' })
  await app.commands.createPost('Three soups for cold days')
  const one = app.commands.generate()
  await app.commands.createPost('Three soups for cold days')
  const three = app.commands.generate({ variants: 3 })
  first.resolve(texts)
  expect(await Promise.all([one, three])).toEqual([false, true])
  const idea = 'Three soups for cold days'
  expect(bodiesOf('drafts')).toMatchObject([{ idea }, { idea }, { idea }, { idea }])
})

const otherWishes = [
  { what: 'language', wish: { runLanguage: 'fr' } },
  { what: 'structure', wish: { format: 'Story' } },
  { what: 'length', wish: { ideaSlideCount: 9 } },
  { what: 'way, without AI,', wish: { ai: false } },
]
test.for(otherWishes)(
  'an idea that is begun anew in another $what becomes a second slideshow',
  async ({ wish }) => {
    const texts = Promise.withResolvers<unknown>()
    service['studio/generate'] = () => texts.promise
    const stored = storeDrafts(aDraft('earlier', ['Earlier']))
    await app.commands.createPost('Three soups for cold days')
    const english = app.commands.generate({ ai: false, slideCount: 2 })
    await app.commands.createPost('Three soups for cold days')
    changeDraft(app, app.get().draft.editor, wish)
    const french = app.commands.generate({ ai: false, slideCount: 2 })
    await vi.waitFor(() => expect(bodiesOf('studio/generate')).toHaveLength(2))
    texts.resolve({ slides: ['Soups', 'Leek'].map((title) => ({ title, body: '' })) })
    expect(await Promise.all([english, french])).toEqual([false, true])
    expect(Object.keys(stored)).toHaveLength(2)
    expect(app.get().draft).toMatchObject({ ...wish, slides: [{ title: 'Soups' }, {}] })
  },
)

const lateAnswers = [
  { name: 'beside what others changed', theirs: ['One', 'Theirs'], gives: ['Late', 'Theirs'] },
  { name: 'on its slide, which others moved', theirs: ['Two', 'One'], gives: ['Two', 'Late'] },
  { name: 'not over what others wrote there', theirs: ['Theirs', 'Two'], gives: ['Theirs', 'Two'] },
  { name: 'not at all when its slide is gone', theirs: ['Two'], gives: ['Two'] },
]
for (const { name, theirs, gives } of lateAnswers) {
  test(`a late answer goes into the slideshow that was left: ${name}`, async () => {
    app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
    const { editor, slides } = app.get().draft
    const stored = storeDrafts({ ...aDraft('d1', theirs), updatedAt: 'later' })
    app.commands.loadDraft(aDraft('d2', ['Other']))
    const change = (slide: Slide) => ({ ...slide, title: 'Late' })
    const isTold = gives.includes('Late') ? 'stored' : null
    expect(await answerSlide(app, editor, slides[0]!, change)).toBe(isTold)
    expect((stored.d1 as unknown as Draft).slides.map(({ title }) => title)).toEqual(gives)
    expect(titles()).toEqual(['Other'])
  })
}

test('a late answer finds its slide in a slideshow that is open again, beside what was typed there', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const { editor, slides } = app.get().draft
  app.commands.loadDraft(aDraft('d2', ['Other']))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  type('Typed', 1)
  const image = '/media/late.png'
  expect(await answerSlide(app, editor, slides[1]!, (slide) => ({ ...slide, image }))).toBe('shown')
  expect(app.get().draft.slides[1]).toMatchObject({ title: 'Typed', image })
  expect(bodiesOf('drafts')).toEqual([])
})

test('the times that slides get from their film are no step to undo, and stay when others are undone', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const { editor } = app.get().draft
  const observe = () => editor.history.observe({ slides: app.get().draft.slides }, editor.key)
  observe()
  type('Mine')
  observe()
  const timed = app.get().draft.slides.map((slide) => ({ ...slide, videoDurationSeconds: 4 }))
  await answerSlides(app, editor, () => timed, { isStep: false })
  editor.history.undo(({ slides }) => changeDraft(app, editor, { slides }))
  expect(app.get().draft.slides).toMatchObject([
    { title: 'One', videoDurationSeconds: 4 },
    { title: 'Two', videoDurationSeconds: 4 },
  ])
})

const keptAnswers: [name: string, refuse: Answer][] = [
  [
    'while the service is away',
    () => {
      throw new TypeError('Failed to fetch')
    },
  ],
  [
    'while its slideshow lies in the trash',
    () => Response.json({ error: 'Im Papierkorb', code: 'draft-trashed' }, { status: 409 }),
  ],
]
test.for(keptAnswers)(
  'answers for a brand that was left reach it, and wait on the device %s',
  async ([, refuse]) => {
    const end = careForOpenDraft(app)
    app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
    const { editor, slides } = app.get().draft
    end()
    const write = (index: number) =>
      answerSlide(app, editor, slides[index]!, (slide) => ({ ...slide, title: `Late ${index}` }))
    service.drafts = refuse
    expect(await write(0)).toBe('stored')
    expect(unsavedDrafts(scopedStorage(localStorage, 'main'))).toHaveLength(1)
    const stored = storeDrafts(aDraft('d1', ['One', 'Two']))
    expect(await write(1)).toBe('stored')
    expect(stored.d1?.slides).toMatchObject([{ title: 'Late 0' }, { title: 'Late 1' }])
  },
)

test('a late answer meets what is typed in a brand that was left and opened again, and never makes a copy', async () => {
  const end = careForOpenDraft(app)
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const { editor, slides } = app.get().draft
  end()
  const asking = app
  const stored = storeDrafts(aDraft('d1', ['One', 'Two']))
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: asking.get().brandState })
  ends.push(careForOpenDraft(app))
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  type('Typed')
  const write = (index: number) =>
    answerSlide(asking, editor, slides[index]!, (slide) => ({ ...slide, title: 'Late' }))
  expect([await write(0), await write(1)]).toEqual([null, 'shown'])
  await app.commands.saveDraft()
  expect(Object.keys(stored)).toEqual(['d1'])
  expect(stored.d1?.slides).toMatchObject([{ title: 'Typed' }, { title: 'Late' }])
})

test('whoever leaves a brand while a slideshow is translated there finds that on the way back, and writes beside it', async () => {
  const leave = careForOpenDraft(app)
  const { template, translation, translated, answer } = await beginTranslation()
  type('My', 1)
  app.update({ page: 'studio' })
  app.commands.changePage('drafts')
  expect(await app.commands.flushOpenDraft()).toBe(true)
  leave()
  app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(template)
  ends.push(careForOpenDraft(app))
  expect([app.get().draft.translation.status, ...titles()]).toEqual(['running', 'One', 'My'])
  type('My own', 1)
  // Saved by now, it would have cost the translation.
  expect(bodiesOf('drafts')).toEqual([])
  answer.resolve({ draft: translated })
  await translation
  expect(titles()).toEqual(['Uno', 'My own'])
  expect(app.get().draft).toMatchObject({ pendingTranslation: null, translation: { status: 'idle' } })
})

test('a slideshow whose brand is left while it is made is saved there, and open on the way back', async () => {
  const stored = storeDrafts(aDraft('earlier', ['Earlier']))
  service['studio/generate'] = () => ({
    slides: ['One', 'Two', 'Three'].map((title) => ({ title, body: '' })),
  })
  const begin = () => {
    const end = careForOpenDraft(app)
    changeDraft(app, app.get().draft.editor, { topic: 'Bird calls', briefTouched: true })
    const making = app.commands.generate({ ai: false, slideCount: 3 })
    end()
    return making
  }
  const open = (id: string) => {
    app = createApp({ id, name: id })
    app.update({ brandState: { drafts: [], vault: [], jobs: [] } as unknown as BrandState })
    ends.push(careForOpenDraft(app))
  }
  for (const end of ends.splice(0)) end()
  const made = begin()
  open('sea')
  await made
  const [, first] = Object.keys(stored)
  expect(readWorkspaceView('main').draftId).toBe(first)
  expect(sent.at(-1)).toMatchObject({ path: 'drafts', brand: 'main' })
  // Nor does the next new slideshow begin with it once more.
  expect(localStorage.getItem('radarez:kept-idea:v1')).toBeNull()

  open('main')
  const again = begin()
  open('main')
  changeDraft(app, app.get().draft.editor, { topic: 'Bird calls', briefTouched: true })
  await again
  expect(app.get().draft).toMatchObject({ step: 'design', slides: [{ title: 'One' }, {}, {}] })
  expect(Object.keys(stored)).toHaveLength(3)

  // Whoever wants the same idea in French by then goes on with that.
  open('main')
  const once = begin()
  open('main')
  const french = { topic: 'Bird calls', briefTouched: true, runLanguage: 'fr' } as const
  changeDraft(app, app.get().draft.editor, french)
  await once
  expect(app.get().draft).toMatchObject({ ...french, slides: [] })
  expect(Object.keys(stored)).toHaveLength(4)
})

test('a slideshow that is made in a brand that was left names that one, whatever else ends there meanwhile', async () => {
  onTestFinished(() => setActiveWorkspace({ id: 'main', name: 'Loma' }))
  service['state?parts='] = () => {
    const brand = sent.at(-1)?.brand
    return { since: null, tag: '1', fields: { drafts: [], settings: { brand } }, lists: {} }
  }
  service.drafts = (body) => ({ ...body, updatedAt: 'saved' })
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  // As after a download that took longer than its person stayed.
  await app.commands.refresh()
  app.update({ draft: { ...app.get().draft, slides: aDraft('new', ['Tea']).slides } })
  expect((await app.commands.saveDraft()).brand).toBe('main')
})

test('another idea that is typed while texts are written waits in its own brand when that is left', async () => {
  const stored = storeDrafts(aDraft('earlier', ['Earlier']))
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  for (const end of ends.splice(0)) end()
  const leave = careForOpenDraft(app)
  const { editor } = app.get().draft
  changeDraft(app, editor, { topic: 'Bird calls', briefTouched: true })
  const making = app.commands.generate({ ai: false, slideCount: 2 })
  changeDraft(app, editor, { topic: 'Winter guests' })
  leave()
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  const sea = createApp({ id: 'sea', name: 'Sea' })
  ends.push(careForOpenDraft(sea))
  texts.resolve({ slides: ['One', 'Two'].map((title) => ({ title, body: '' })) })
  await making
  await sea.commands.createPost()
  setActiveWorkspace({ id: 'main', name: 'Loma' })
  expect(Object.values(stored)[1]).toMatchObject({ idea: 'Bird calls' })
  expect(sea.get().draft.topic).toBe('')
  expect(readWorkspaceView('main').brief).toMatchObject({ topic: 'Winter guests' })
})

test('why not all variants were written is told beside the brand that was opened meanwhile', async () => {
  await render(<ToastHost />)
  const texts = { slides: Array.from({ length: 6 }, () => ({ title: 'Owls', body: '' })) }
  service['studio/generate'] = ({ hookStyle }) =>
    hookStyle === 'question' ? texts : Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 })
  service.drafts = (body) => ({ ...body, id: 'first', updatedAt: '' })
  await app.commands.createPost('Bird calls at dusk')
  ends.push(careForOpenDraft(createApp({ id: 'sea', name: 'Sea' })))
  await app.commands.generate({ ai: true, variants: 3 })
  await expect.element(page.getByText('Guthaben aufgebraucht. · Bird calls at dusk')).toBeVisible()
})

test('news of a brand that was left name it as it is called by now', async () => {
  await render(<ToastHost />)
  app.update({ brandForm: { brand: 'Loma Skin' } })
  ends.push(careForOpenDraft(createApp({ id: 'sea', name: 'Sea' })))
  app.commands.notifySaved(aDraft('d1', ['One']))
  await expect.element(page.getByText(/gespeichert\. · Loma Skin$/)).toBeVisible()
})

test('whoever comes back to a brand while its texts are written waits for them, and pays for no others', async () => {
  storeDrafts(aDraft('earlier', ['Earlier']))
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const begin = () => {
    ends.push(careForOpenDraft(app))
    changeDraft(app, app.get().draft.editor, { topic: 'Bird calls', briefTouched: true, step: 'brief' })
  }
  begin()
  const made = app.commands.generate({ ai: false, slideCount: 2 })
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [], vault: [], jobs: [] } as unknown as BrandState })
  begin()
  const taken = app.commands.takeUpWriting()
  await vi.waitFor(() => expect(app.get().draft.studioBusy).toBe(true))
  expect(await app.commands.generate({ ai: false, slideCount: 2 })).toBe(false)
  texts.resolve({ slides: ['One', 'Two'].map((title) => ({ title, body: '' })) })
  await Promise.all([made, taken])
  expect(app.get().draft).toMatchObject({ studioBusy: false, slides: [{ title: 'One' }, { title: 'Two' }] })
  expect(bodiesOf('studio/generate')).toHaveLength(1)
})

test('of many ideas that were looked through and left, each begins a new slideshow', async () => {
  const ideas = Array.from({ length: 12 }, (_, index) => `Marathon, week ${index + 1}`)
  for (const topic of ideas) keepIdea({ topic })
  const begun: string[] = []
  for (const _ of ideas) {
    await app.commands.createPost()
    begun.unshift(app.get().draft.topic)
    app.commands.resetEditor()
  }
  expect(begun).toEqual(ideas)
})

test('another idea that is typed while the texts are written stays under the hand that types it', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  const stored = storeDrafts(aDraft('earlier', ['Earlier']))
  const save = service.drafts!
  service.drafts = (body) => save({ ...body, id: body.id ?? 'made' })
  const { editor } = app.get().draft
  changeDraft(app, editor, { topic: 'Bird calls', briefTouched: true })
  const making = app.commands.generate({ ai: false, slideCount: 2 })
  await expect.poll(() => bodiesOf('studio/generate')).toHaveLength(1)
  // One from the phone brings its own choices, and takes the place of the first.
  keepIdea({ ...briefFields(app.get().draft), topic: 'Bird calls ' })
  const next = { topic: 'Winter guests', runLanguage: 'fr', format: 'Story' } as const
  changeDraft(app, editor, next)
  texts.resolve({ slides: ['One', 'Two'].map((title) => ({ title, body: '' })) })
  await making
  expect(app.get().draft).toMatchObject({ ...next, editor, slides: [], studioBusy: false })
  expect(Object.values(stored)[1]).toMatchObject({
    idea: 'Bird calls',
    format: 'Passend zum Thema',
    caption: expect.stringMatching(/^Bird calls/),
  })
  // Whoever only mended a word still waits for it, and may have written on it elsewhere by then.
  const made = Object.values(stored)[1]!
  service['drafts/made'] = () => ({ ...made, ...aDraft('made', ['One', 'Two, mended']) })
  ends.push(careForOpenDraft(app))
  await render(<ToastHost />)
  // What they type in a dialog by then doesn't go without a question.
  const asked = vi.fn(async () => {
    closeDialog()
    return true
  })
  const closeDialog = enterModalStack(document.createElement('div'), asked)
  await page.getByRole('button', { name: 'Ansehen', includeHidden: true }).click()
  await expect.poll(titles).toEqual(['One', 'Two, mended'])
  expect(asked).toHaveBeenCalledOnce()
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe(next.topic)
  app.commands.resetEditor()
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('“New slideshow” begins the next one while the texts of another are written', async () => {
  service['studio/generate'] = () => new Promise(() => {})
  await app.commands.createPost('Bird calls')
  void app.commands.generate({ ai: false, slideCount: 2 })
  expect(app.get().draft.studioBusy).toBe(true)
  await app.commands.createPost()
  expect(app.get().draft).toMatchObject({ topic: '', step: 'brief', studioBusy: false })
})

test('the assistant, asked for the idea whose texts are being written, enters it and nothing else', async () => {
  service['studio/generate'] = () => new Promise(() => {})
  await app.commands.createPost('Bird calls')
  changeDraft(app, app.get().draft.editor, { runLanguage: 'fr' })
  void app.commands.generate({ ai: false, slideCount: 2 })
  await createAssistantTools(app).createSlideshow({ idea: 'Bird calls', slideCount: 4 })
  expect(app.get().draft).toMatchObject({ topic: 'Bird calls', runLanguage: 'fr', ideaSlideCount: 4 })
})

test.for([
  ['its cover', { title: 'Bread for €4.20' }, ['Bread for €4.50', '', 'Rye for €5']],
  ['its template', { title: 'Gym notes', starterTemplate: { id: 'gym' } }, ['Rye for €5', '', 'Rye for €6']],
] as const)(
  'a slideshow that is named by %s is called what its cover says now',
  async ([, fields, covers]) => {
    const stored = storeDrafts({ ...aDraft('d1', ['Bread for €4.20', 'Fresh']), ...fields })
    app.commands.loadDraft(stored.d1 as unknown as Draft)
    expect(app.commands.hasUnsavedEdits()).toBe(false)
    for (const cover of covers) {
      const { title } = stored.d1 ?? {}
      type(cover)
      await app.commands.saveDraft()
      // One that is emptied for a moment keeps its name that long.
      expect(stored.d1?.title).toBe(cover || title)
      expect(app.commands.hasUnsavedEdits()).toBe(false)
    }
  },
)

test('a slideshow that is named by its idea keeps that name when its cover is emptied and comes back', async () => {
  const stored = storeDrafts({ ...aDraft('d1', ['Rye for €5']), title: 'Bread', idea: 'Bread' })
  app.commands.loadDraft(stored.d1 as unknown as Draft)
  for (const cover of ['', 'Rye for €5', '', 'Rolls']) {
    type(cover)
    await app.commands.saveDraft()
    expect(stored.d1?.title).toBe('Bread')
  }
})

test('a slideshow that is written anew for another idea is named by it, also when it was left meanwhile', async () => {
  const bread = { title: 'Herbs for balconies', idea: 'Herbs for balconies' }
  const stored = storeDrafts({ ...aDraft('d1', ['Basil', 'Mint']), ...bread })
  for (const [topic, isLeft] of [
    ['Bread without kneading', false],
    ['Cakes without eggs', true],
  ] as const) {
    const texts = Promise.withResolvers<unknown>()
    service['studio/generate'] = () => texts.promise
    app.commands.loadDraft(stored.d1 as unknown as Draft)
    changeDraft(app, app.get().draft.editor, { topic })
    const writing = app.commands.generate()
    await expect.poll(() => bodiesOf('studio/generate').at(-1)).toMatchObject({ topic })
    if (isLeft) app.commands.loadDraft(aDraft('d2', ['Other']))
    texts.resolve({ slides: [`${topic}: one`, 'Two'].map((title) => ({ title, body: '' })) })
    await writing
    // Nothing is made of what is typed next.
    if (!isLeft) createDraftSetters(app, app.get().draft.editor).setTopic('Bicycles')
    if (!isLeft) await app.commands.saveDraft()
    expect(stored.d1).toMatchObject({ title: topic, slides: [{ title: `${topic}: one` }, {}] })
  }
})

test.each([
  { title: 'For the spring fair', becomes: 'For the spring fair' },
  { title: 'Basil', becomes: 'Cress' },
])(
  '"$title", which has no idea, is called "$becomes" once it is written anew, open or left',
  async ({ title, becomes }) => {
    for (const isLeft of [false, true]) {
      const stored = storeDrafts({ ...aDraft('d1', ['Basil', 'Mint']), title })
      const texts = Promise.withResolvers<unknown>()
      service['studio/generate'] = () => texts.promise
      app.commands.loadDraft(stored.d1 as unknown as Draft)
      const asked = bodiesOf('studio/generate').length
      const writing = app.commands.generate()
      await expect.poll(() => bodiesOf('studio/generate').length).toBe(asked + 1)
      if (isLeft) app.commands.loadDraft(aDraft('d2', ['Other']))
      texts.resolve({ slides: ['Cress', 'Dill'].map((heading) => ({ title: heading, body: '' })) })
      await writing
      if (!isLeft) await app.commands.saveDraft()
      expect(stored.d1).toMatchObject({ title: becomes, slides: [{ title: 'Cress' }, {}] })
    }
  },
)

test.each([
  { made: 'a version of a post', title: 'My version', idea: undefined },
  { made: 'one that an earlier version has saved', title: 'My version', idea: 'My version' },
  { made: 'a slideshow from a template', title: 'Three red flags', idea: undefined },
])('$made is about what its cover says, and so are new texts and more of it', async ({ title, idea }) => {
  const stored = storeDrafts({ ...aDraft('d1', ['Three red flags']), title, idea })
  service['drafts/d1'] = () => stored.d1
  app.commands.loadDraft(stored.d1 as unknown as Draft)
  expect([app.get().draft.topic, app.commands.hasUnsavedEdits()]).toEqual(['Three red flags', false])
  type('Candles that tunnel')
  service['studio/generate'] = () => ({ slides: [{ title: 'Candles that tunnel', body: '' }] })
  await app.commands.generate()
  expect(bodiesOf('studio/generate')).toMatchObject([{ topic: 'Candles that tunnel' }])
  await app.commands.saveDraft()
  const post = { draftId: 'd1', title: 'Candles that tunnel', look: null, hookKind: null, format: null }
  await app.commands.makeMore(post)
  expect(app.get().draft.topic).toBe('Candles that tunnel')
})

test('more of a post is about what it said, whatever its slideshow was used for since', async () => {
  const idea = 'Ten ways to keep bread fresh for a week'
  const post = { draftId: 'd1', title: 'Fresh bread all week', look: null, hookKind: null, format: null }
  for (const [title, becomes] of [
    ['Fresh bread all week!', idea],
    ['Fix a flat tyre', post.title],
  ] as const) {
    const draft = { ...aDraft('d1', [title]), title, idea }
    service['drafts/d1'] = () => draft
    await app.commands.makeMore(post)
    expect(app.get().draft.topic).toBe(becomes)
    app.commands.placeDrafts([draft])
    expect(await app.commands.discoverLikeWinner(post)).toBe(becomes)
  }
})

test('an idea that is typed stays, also where it reads like the earlier name of its slideshow', () => {
  app.commands.loadDraft({ ...aDraft('d1', ['Fresh bread']), title: 'Fresh bread' })
  type('Fresh bread all week')
  createDraftSetters(app, app.get().draft.editor).setTopic('Fresh bread')
  expect(draftPayload(app.get())).toMatchObject({ idea: 'Fresh bread' })
})

test('more of a slideshow is in its language, not in that of the brand', async () => {
  service['drafts/d1'] = () => ({ ...aDraft('d1', ['Las mejores olas']), language: 'es' })
  await app.commands.makeMore({ draftId: 'd1', title: '', look: null, hookKind: null, format: null })
  expect(app.get().draft.runLanguage).toBe('es')
})

test('more of a slideshow from a starter template begins with that template', async () => {
  service['drafts/d1'] = () => ({
    ...aDraft('d1', ['Loud mornings']),
    starterTemplate: { id: 'slow-mornings' },
  })
  await app.commands.makeMore({ draftId: 'd1', title: '', look: null, hookKind: null, format: null })
  expect(app.get().draft.template).toEqual({ kind: 'starter', id: 'slow-mornings' })
})

test('a slideshow with images is planned first; three variants are made at once', async () => {
  await app.commands.createPost('Bird calls')
  await app.commands.startCreation()
  expect(app.get().creation).toMatchObject({ studioView: 'storyboard', storyboard: { kind: 'create' } })
  expect(bodiesOf('public-adapt')).toEqual([])

  const styles = () => bodiesOf('public-adapt').map(({ idea, hookStyle }) => `${idea}: ${hookStyle}`)
  const all = ['Bird calls: question', 'Bird calls: statement', 'Bird calls: moment']
  service['public-adapt'] = () => Response.json({ error: 'Gerade nicht.' }, { status: 503 })
  await app.commands.startCreation({ variants: 3 })
  // Another try brings all that were refused.
  const answer = Promise.withResolvers<object>()
  service['public-adapt'] = () => answer.promise
  service['public-adapt?jobId=c1'] = () => ({ job: { id: 'c1', status: 'running' } })
  const again = app.commands.retryCreation()
  // A reload before the first answer must not part them.
  await expect.poll(styles).toEqual([...all, ...all])
  answer.resolve({ job: { id: 'c1', status: 'pending' } })
  await again
})

test('whoever stops one of several variants can stop the others, too, although they had left its brand', async () => {
  const screen = await render(<ToastHost />)
  let status = 'running'
  service['public-adapt'] = ({ hookStyle, jobId, action }) => ({
    job: { id: hookStyle ?? jobId, status },
    ...(Boolean(action) && { variants: ['statement', 'moment'].filter((id) => id !== jobId) }),
  })
  service['public-adapt?jobId=question'] = () => ({ job: { id: 'question', status } })
  app.creationJob.adopt({ job: { id: 'question', status } })
  status = 'cancelled'
  await app.creationJob.cancel()
  await screen.getByRole('button', { name: 'Auch stoppen' }).click()
  const stopped = () => bodiesOf('public-adapt').flatMap(({ action, jobId }) => (action ? [jobId] : []))
  await expect.poll(stopped).toEqual(['question', 'statement', 'moment'])
})

test.each([
  { end: 'stopped', job: { status: 'cancelled' }, topic: 'Bird calls' },
  { end: 'refused', job: { status: 'blocked' }, studioView: 'progress' as const, topic: 'Bird calls' },
  { end: 'refused to an automation', job: { status: 'blocked' }, topic: '' },
  { end: 'stopped with some images', job: { status: 'cancelled', partialDraftId: 'd1' }, topic: '' },
])('the next new slideshow after one that was $end begins with "$topic"', async (creation) => {
  const { job, topic, studioView = 'editor' } = creation
  const choices = { format: 'Schritt für Schritt', slideCount: 9 }
  const followed = { job: { id: 'c1', idea: 'Bird calls', ...choices, ...job } }
  app.update((state) => ({ creation: { ...state.creation, studioView } }))
  service['public-adapt?jobId=c1'] = () => followed
  app.creationJob.adopt(followed)
  await app.commands.createPost()
  const { draft } = app.get()
  expect(draft.topic).toBe(topic)
  // With all that was chosen for it.
  expect(draft).toMatchObject({
    ideaSlideCount: topic ? 9 : 6,
    format: topic ? choices.format : 'Passend zum Thema',
  })
  // Whoever wants another one says so once.
  changeDraft(app, app.get().draft.editor, { topic: '', briefTouched: false })
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('a stopped slideshow that goes on after all takes its idea out of the next one', async () => {
  const stopped = { job: { id: 'c1', idea: 'Bird calls', status: 'cancelled' } }
  service['public-adapt?jobId=c1'] = () => stopped
  service['public-adapt'] = () => ({ job: { ...stopped.job, status: 'pending' } })
  app.creationJob.adopt(stopped)
  await app.commands.createPost()
  await app.commands.retryCreation('c1')
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('whoever turns to something else while their approval is stored has it built, and stays there', async () => {
  service['public-adapt'] = () => ({ job: { id: 'c1', status: 'pending' } })
  await app.commands.createPost('Bird calls')
  await app.commands.startCreation()
  const brief = { topic: 'Bird calls', language: 'de' }
  const approved = { id: 's1', kind: 'create', status: 'approved', brief, slides: [{}, {}], options: {} }
  await app.commands.openDraft(aDraft('other', ['Other']))
  await app.commands.buildStoryboard(approved as unknown as PublicStoryboard)
  expect(titles()).toEqual(['Other'])
  expect(bodiesOf('public-adapt')).toMatchObject([{ storyboardId: 's1', idea: 'Bird calls', slideCount: 2 }])
  // Its idea is no longer one that waits to be used.
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('whoever tries to build a storyboard again that another window has changed sees its words, and approves them', async () => {
  const brief = { topic: 'Bird calls', language: 'de' }
  const board = { id: 's1', kind: 'create', status: 'approved', brief, slides: [{}, {}], options: {} }
  const changed = { ...board, status: 'draft', slides: [{ title: 'New words' }, {}] }
  service['public-adapt'] = () => Response.json({ error: 'Gib zuerst frei.' }, { status: 409 })
  service['storyboards/s1'] = () => ({ storyboard: changed })
  await app.commands.resumeStoryboard(board as unknown as PublicStoryboard)
  await app.commands.buildStoryboard(board as unknown as PublicStoryboard)
  expect(app.get().creation.studioView).toBe('progress')
  await app.commands.retryCreation()
  expect(app.get().creation).toMatchObject({ studioView: 'storyboard', storyboard: { record: changed } })
  expect(bodiesOf('public-adapt')).toHaveLength(1)
})

test('a storyboard that was planned anew shows to whoever comes back, though words from an earlier visit were saved late', async () => {
  const brief = normalizeBrief({ topic: 'Bird calls', slideCount: 1 }, 'create')
  const slides = [{ id: 'a', role: 'hook', title: 'Listen', body: '', imageIdea: '' }]
  const board = { id: 'first', kind: 'create', status: 'draft', brief, slides, options: {}, updatedAt: '1' }
  const late = Promise.withResolvers<unknown>()
  service['storyboards/first'] = ({ slides }) => (slides ? late.promise : { storyboard: board })
  service['storyboards/first/discard'] = () => ({ storyboard: { ...board, status: 'discarded' } })
  service.storyboards = () => ({ storyboard: { ...board, id: 'second', updatedAt: '3' } })
  await app.commands.resumeStoryboard(board as unknown as PublicStoryboard)
  const shown = () => app.get().creation.storyboard?.record

  const visit = await render(<StudioPage app={app} />)
  await visit.getByRole('textbox').first().fill('Listen closely')
  await visit.unmount()
  const next = await render(<StudioPage app={app} />)
  late.resolve({ storyboard: { ...board, updatedAt: '2' } })
  await expect.poll(() => shown()?.updatedAt).toBe('2')
  await next.getByText('Anpassen').click()
  await page.getByRole('textbox', { name: /^Ton/ }).fill('funny')
  // On a narrow page, the sheet of the brief lies over it.
  next
    .getByText('Storyboard neu planen')
    .element()
    .dispatchEvent(new MouseEvent('click', { bubbles: true }))
  await expect.poll(() => bodiesOf('storyboards/first/discard')).toHaveLength(1)
  await next.unmount()
  expect(shown()?.id).toBe('second')
})

test('of two own versions that were being planned when the page was loaded anew, the last one shows, and is built', async () => {
  const { promise: written, resolve: write } = Promise.withResolvers<void>()
  const slides = [{ id: 'a', role: 'hook', title: 'Listen', body: '', imageIdea: '' }]
  service.storyboards = async ({ kind, brief }) => {
    const id = `of-${(brief as JsonRecord).sourceId}`
    const storyboard = { id, kind, status: 'draft', brief, slides, options: {}, updatedAt: '1' }
    service[`storyboards/${id}`] = () => ({ storyboard })
    await written
    return { storyboard }
  }
  const takeUp = (id: string) => {
    service[`posts/${id}`] = () => ({ id })
    const wish = { kind: 'remix', brief: normalizeBrief({ sourceId: id }, 'remix'), options: {} } as const
    void joinPlan(wish)
    return app.commands.takeUpPlan(wish)
  }
  app.update({ page: 'studio' })
  await takeUp('7300000000000000001')
  // On a phone's connection, it is drawn before the next one is there.
  const shown = await render(<StudioPage app={app} />)
  await expect.element(shown.getByText('Das Storyboard wird gerade geschrieben.')).toBeVisible()
  await takeUp('7300000000000000002')
  write()
  await shown.getByRole('button', { name: 'Freigeben und bauen' }).click()
  await expect.poll(() => sent.filter(({ path }) => path.endsWith('/approve'))).toHaveLength(1)
  expect(bodiesOf('storyboards/of-7300000000000000002/approve')).toHaveLength(1)
})

test('an idea that is built after another one was begun is no longer offered for the next slideshow', async () => {
  service['public-adapt'] = () => ({ job: { id: 'c1', status: 'pending' } })
  // As a storyboard keeps it, it has no doubled blank.
  await app.commands.createPost('Bird  calls')
  await app.commands.createPost('Three soups for cold days')
  const brief = { topic: 'Bird calls', language: 'de' }
  const board = { id: 's1', kind: 'create', status: 'approved', brief, slides: [{}, {}], options: {} }
  await app.commands.resumeStoryboard(board as unknown as PublicStoryboard)
  await app.commands.buildStoryboard(board as unknown as PublicStoryboard)
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('Three soups for cold days')
  app.commands.resetEditor()
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('an idea that was built after its brand was left is not begun there any more', async () => {
  service['public-adapt'] = () => ({ job: { id: 'c1', status: 'pending' } })
  await app.commands.createPost('Bird  calls')
  await app.commands.startCreation()
  rememberView(app)
  setActiveWorkspace({ id: 'other', name: 'Other' })
  // That one has no AI.
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  service['ai/providers'] = () => ({ preferences, chatgpt: { signedIn: false } })
  await refreshAiSetup()
  const brief = { topic: 'Bird calls', language: 'de' }
  const approved = { id: 's1', kind: 'create', status: 'approved', brief, slides: [{}, {}], options: {} }
  await app.commands.buildStoryboard(approved as unknown as PublicStoryboard)
  expect(bodiesOf('public-adapt')).toHaveLength(1)
  setActiveWorkspace({ id: 'main', name: 'Loma' })
  expect(readWorkspaceView('main').brief).toBeUndefined()
})

test('what was started for a brand is made for it, though another one is opened before all is sent', async () => {
  await app.commands.createPost('Bird calls')
  service['public-adapt'] = () => {
    setActiveWorkspace({ id: 'other', name: 'Other' })
    return { job: { id: 'c1', status: 'pending' } }
  }
  await app.commands.startCreation({ variants: 3 })
  setActiveWorkspace({ id: 'main', name: 'Loma' })
  const brands = sent.filter(({ path }) => path === 'public-adapt').map(({ brand }) => brand)
  expect(brands).toEqual(['main', 'main', 'main'])
})

test('another try names the slideshow and nothing else, and a refusal is said', async () => {
  service['public-adapt?jobId=c1'] = () => ({ job: { id: 'c1', status: 'blocked', missingPhotos: null } })
  await app.commands.openCreation('c1')
  service['public-adapt'] = () => Response.json({ error: 'Gerade nicht.' }, { status: 503 })
  await app.commands.retryCreation()
  expect(bodiesOf('public-adapt')).toEqual([{ jobId: 'c1' }])
  expect(app.get().error).toBe('Gerade nicht.')
})

test.each([
  { why: 'may not go on with a slideshow yet', says: 'Gerade nicht.' },
  { why: 'lost the service while going on with a slideshow', says: 'Dein Mac ist gerade nicht erreichbar.' },
])('whoever $why tries that one again, not what they had begun before', async ({ says }) => {
  const begun = { job: { id: 'c1', status: 'completed' } }
  const isAway = says !== 'Gerade nicht.'
  service['public-adapt'] = ({ jobId }) => {
    if (jobId && isAway) throw new TypeError('Failed to fetch')
    return jobId ? Response.json({ error: 'Gerade nicht.' }, { status: 409 }) : begun
  }
  service['public-adapt?jobId=c1'] = () => begun
  service['public-adapt?jobId=c2'] = () => {
    if (isAway) throw new TypeError('Failed to fetch')
    return { job: { id: 'c2', status: 'cancelled', missingPhotos: 1 } }
  }
  await app.commands.createPost('Bird calls')
  await app.commands.startCreation({ variants: 2 })
  await app.commands.createPost()
  app.commands.loadDraft(aDraft('d2', ['Two']))
  sent = []
  await app.commands.retryCreation('c2')
  expect(app.get().error).toContain(says)
  await app.commands.retryCreation()
  expect(bodiesOf('public-adapt')).toEqual([{ jobId: 'c2' }, { jobId: 'c2' }])
})

test.each([
  {
    what: 'goes on with another slideshow',
    does: () => app.commands.retryCreation('c2'),
    asks: [{ jobId: 'c2' }],
  },
  { what: 'looks at another one', does: () => app.commands.openCreation('c2'), asks: [] },
  {
    what: 'builds their version of a post',
    does: () =>
      app.commands.startAdaptation({ id: '7300000000000000001' } as ReferencePost, '', {
        remix: { mode: 'format' },
      }),
    asks: [{ sourceId: '7300000000000000001' }],
  },
  {
    what: 'builds a storyboard',
    does: () => app.commands.startCreation({ storyboardId: 's1', idea: 'Soups', slideCount: 2 }),
    asks: [{ storyboardId: 's1' }],
  },
])('an idea is made once by whoever $what while it is sent', async ({ does, asks }) => {
  const answer = Promise.withResolvers<unknown>()
  service['public-adapt'] = ({ idea, jobId }) =>
    idea === 'Bird calls' ? answer.promise : { job: { id: jobId ?? 'c3', status: 'pending' } }
  service['public-adapt?jobId=c2'] = () => ({ job: { id: 'c2', status: 'cancelled', missingPhotos: 1 } })
  await app.commands.createPost('Bird calls')
  const making = app.commands.startCreation({ variants: 2 })
  await vi.waitFor(() => expect(bodiesOf('public-adapt')).toHaveLength(2))
  const other = does()
  await new Promise((resolve) => setTimeout(resolve, 50))
  answer.resolve({ job: { id: 'c1', status: 'pending' } })
  await Promise.all([making, other])
  expect(bodiesOf('public-adapt').slice(2)).toMatchObject(asks)
  expect(app.get().error).toBe('')
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

const arrivals = [
  { name: 'opens where it was started', opens: '', shows: ['Made'] },
  { name: 'leaves a draft alone that was opened since', opens: 'other', shows: ['Other'] },
  { name: 'leaves a storyboard alone that is being planned', opens: 'storyboard', shows: [] },
]
for (const { name, opens, shows } of arrivals) {
  test(`a finished creation ${name}`, async () => {
    let status = 'running'
    const made = aDraft('made', ['Made'])
    const answer = () => ({ job: { id: 'c1', status }, ...(status === 'completed' && { draft: made }) })
    service['public-adapt'] = answer
    service['public-adapt?jobId=c1'] = answer
    await app.commands.createPost('Bird calls')
    await app.commands.startCreation({ variants: 2 })
    if (opens === 'storyboard') await app.commands.startRemixBrief({ id: '7' } as ReferencePost, {})
    else if (opens) await app.commands.openDraft(aDraft(opens, ['Other']))
    // Wishes for the next one may be typed in it.
    app.commands.openDialog({ kind: 'remix-brief', source: { id: '8' } as ReferencePost })
    status = 'completed'
    await expect
      .poll(() => app.get().brandState?.drafts.map(({ id }) => id), { timeout: 3000 })
      .toContain('made')
    expect(titles()).toEqual(shows)
    expect(app.get().dialog.kind).toBe('remix-brief')
  })
}

test('an own version of a post is planned for the brand, not as the slideshow that was open is written', async () => {
  const brandForm = { brand: 'Loma', contentLanguage: 'fr' } as AppState['brandForm']
  app.update({ brandForm })
  app.commands.loadDraft({ ...aDraft('old', ['Birds']), brand: 'My brand' })
  await app.commands.startRemixBrief({ id: '7' } as ReferencePost, {})
  expect(app.get().creation.storyboard?.brief).toMatchObject({ brand: 'Loma', language: 'fr' })
})

test('an idea is told as suits it, not in the structure of the slideshow or the idea that was open', async () => {
  const format = 'Schritt für Schritt'
  app.commands.loadDraft({ ...aDraft('old', ['Birds']), format })
  await app.commands.createPost('Why I became a baker')
  expect(app.get().draft).toMatchObject({ topic: 'Why I became a baker', format: 'Passend zum Thema' })

  changeDraft(app, app.get().draft.editor, { format })
  await app.commands.createPost('Bird calls')
  expect(app.get().draft.format).toBe('Passend zum Thema')
  await app.commands.createPost('Why I became a baker')
  expect(app.get().draft.format).toBe(format)
})

test('whoever begins an own version again finds the plan that waits for them', async () => {
  const source = { id: '7300000000000000001' } as ReferencePost
  const plan = { id: 's1', kind: 'remix', status: 'draft', brief: { sourceId: source.id }, slides: [] }
  const choices = encodeURIComponent(JSON.stringify({ mode: 'format', imageDirection: '' }))
  service[`storyboards/latest?kind=remix&sourceId=${source.id}&choices=${choices}`] = () => ({
    storyboard: plan,
  })
  await app.commands.startRemixBrief(source, { remix: { mode: 'format' } })
  expect(app.get().creation.storyboard?.record).toMatchObject({ id: 's1' })
})

test('an own version that another window built is not planned and paid for again when its brand is opened', async () => {
  const plan = { id: 's1', kind: 'remix', status: 'draft', slides: [], options: {} }
  service.storyboards = () => ({ storyboard: plan })
  await app.commands.startRemixBrief({ id: '7300000000000000001' } as ReferencePost, {})
  const { kind, brief, options } = app.get().creation.storyboard!
  const wish = { kind, brief: normalizeBrief(brief, kind), options }
  await joinPlan(wish)
  service['storyboards/s1'] = () => ({ storyboard: { ...plan, status: 'built' } })
  expect(await app.commands.returnToStoryboard({ kind, brief: { ...brief }, options })).toBe(false)
  expect(isPlanned(wish)).toBe(false)
})

test('an own version that was planned waits for whoever leaves its brand again before it is open', async () => {
  await app.commands.startRemixBrief({ id: '7300000000000000001' } as ReferencePost, {})
  const { kind, options, ...screen } = app.get().creation.storyboard!
  const brief = normalizeBrief(screen.brief, kind)
  const plan = { id: 's1', kind, status: 'draft', brief, slides: [], options }
  service.storyboards = () => ({ storyboard: plan })
  await joinPlan({ kind, brief, options })
  const comeBack = () => {
    rememberView(app)
    app = createApp({ id: 'main', name: 'Loma' })
    app.update({ brandState: { drafts: [] } as unknown as BrandState, page: 'studio' })
    return openDraftAtStart(app)
  }
  service['storyboards/s1'] = () => new Promise(() => {})
  void comeBack()
  service['storyboards/s1'] = () => ({ storyboard: plan })
  await comeBack()
  expect(app.get().creation.storyboard?.record).toMatchObject({ id: 's1' })
})

test('an own version that was written meanwhile is not lost when the service is away on the way back', async () => {
  const plan = { id: 's1', kind: 'remix', status: 'draft', slides: [], options: {} }
  service.storyboards = () => ({ storyboard: plan })
  await app.commands.startRemixBrief({ id: '7300000000000000001' } as ReferencePost, {})
  const { kind, brief, options } = app.get().creation.storyboard!
  const left = { kind, brief: { ...brief }, options }
  await joinPlan({ kind, brief: normalizeBrief(brief, kind), options })
  service['storyboards/s1'] = () => Response.json({ error: 'Gerade nicht.' }, { status: 503 })
  await expect(app.commands.returnToStoryboard(left)).rejects.toThrow('Gerade nicht.')
  service['storyboards/s1'] = () => ({ storyboard: { ...plan, brief } })
  expect(await app.commands.returnToStoryboard(left)).toBe(true)
  expect(app.get().creation.storyboard?.record?.id).toBe('s1')
})

test('whoever goes on with a stopped version leaves what was saved of it, with all they wrote there', async () => {
  service['public-adapt'] = ({ jobId }) => ({ job: { id: jobId, status: 'pending' } })
  service.drafts = (body) => ({ ...body, updatedAt: '2026-01-01T00:00:00.000Z' })
  const stopped = { job: { id: 'c1', status: 'cancelled', partialDraftId: 'part' } }
  service['public-adapt?jobId=c1'] = () => stopped
  app.creationJob.adopt(stopped)
  app.commands.loadDraft(aDraft('part', ['Eins']))
  const { editor, slides } = app.get().draft
  changeDraft(app, editor, { slides: [{ ...slides[0]!, title: 'Von mir' }] })
  await app.commands.retryCreation()
  const posts = sent.filter(({ path }) => path === 'drafts' || path === 'public-adapt')
  expect(posts).toMatchObject([
    { path: 'drafts', body: { id: 'part', slides: [{ title: 'Von mir' }] } },
    { path: 'public-adapt', body: { jobId: 'c1' } },
  ])
  expect(app.get().draft.draftId).toBeNull()
})

test('new texts that were ordered for what was saved of a stopped version arrive before it goes on', async () => {
  const texts = Promise.withResolvers<unknown>()
  service['studio/generate'] = () => texts.promise
  service['public-adapt'] = ({ jobId }) => ({ job: { id: jobId, status: 'pending' } })
  service.drafts = (body) => ({ ...body, updatedAt: 'later' })
  const stopped = { job: { id: 'c1', status: 'cancelled', partialDraftId: 'part' } }
  service['public-adapt?jobId=c1'] = () => stopped
  app.creationJob.adopt(stopped)
  app.commands.loadDraft(aDraft('part', ['Eins']))
  const writing = app.commands.generate({ ai: false })
  // Also from elsewhere.
  app.commands.loadDraft(aDraft('other', ['Other']))
  await app.commands.retryCreation()
  expect(bodiesOf('public-adapt')).toEqual([])
  expect(app.get().error).toContain('Texte für diese Slideshow entstehen gerade')
  texts.resolve({ slides: [{ title: 'New', body: '' }] })
  await writing
  await app.commands.retryCreation()
  const posts = sent.filter(({ path }) => path === 'drafts' || path === 'public-adapt')
  expect(posts).toMatchObject([
    { body: { id: 'part', slides: [{ title: 'New' }] } },
    { body: { jobId: 'c1' } },
  ])
})

test('an idea typed while another one is made has a brief of its own, and keeps it', async () => {
  let status = 'running'
  const made = aDraft('made', ['Made'])
  const answer = () => ({ job: { id: 'c1', status }, ...(status === 'completed' && { draft: made }) })
  service['public-adapt'] = answer
  service['public-adapt?jobId=c1'] = answer
  await app.commands.createPost('Bird calls')
  await app.commands.startCreation({ variants: 2 })
  await app.commands.createPost()
  expect(app.get().draft).toMatchObject({ topic: '', step: 'brief' })
  app.update(({ draft }) => ({ draft: { ...draft, topic: 'Cold water', briefTouched: true } }))
  status = 'completed'
  await expect
    .poll(() => app.get().brandState?.drafts.map(({ id }) => id), { timeout: 3000 })
    .toContain('made')
  expect(app.get().draft).toMatchObject({ topic: 'Cold water', slides: [] })

  // One from elsewhere goes first.
  await app.commands.createPost('Paper boats')
  expect(app.get().draft.topic).toBe('Paper boats')
  await app.commands.startCreation({ variants: 2 })
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('Cold water')
})

test('a slideshow whose creation goes on shows each picture as it comes, and opens when all are there', async () => {
  const slides = [{ title: 'One', body: '', image: '/media/one.png' }]
  const early = { ...aDraft('d1', []), updatedAt: '1', slides: [...slides, { title: 'Two', body: '' }] }
  const whole = {
    ...early,
    updatedAt: '2',
    slides: [...slides, { ...early.slides[1], image: '/media/two.png' }],
  }
  let status = 'running'
  service['public-adapt'] = () => ({ job: { id: 'c1', status }, draft: early })
  service['public-adapt?jobId=c1'] = () => ({ job: { id: 'c1', status }, draft: whole })
  ends.push(careForOpenDraft(app))
  app.commands.loadDraft(early as Draft)

  await app.commands.retryCreation('c1')
  await expect.poll(() => app.get().draft.slides[1]?.image, { timeout: 3000 }).toBe('/media/two.png')
  expect(app.get().creation.studioView).toBe('progress')
  status = 'completed'
  await expect.poll(() => app.get().creation.studioView, { timeout: 3000 }).toBe('editor')
})

test('a slideshow that comes back from the trash to be finished is listed again while its pictures are made', async () => {
  const draft = aDraft('d1', ['One'])
  app.commands.placeDrafts([{ ...draft, trashedAt: '1' }])
  service['public-adapt'] = () => ({ job: { id: 'c1', status: 'running' }, draft })
  const isInTrash = () => app.get().brandState?.drafts.map(({ trashedAt }) => Boolean(trashedAt))
  expect(isInTrash()).toEqual([true])
  await app.commands.retryCreation('c1')
  expect(isInTrash()).toEqual([false])
})

test('a slide whose deletion is undone after its creation ended waits for no picture, and has the one that came', async () => {
  const [one, two, three] = aDraft('d1', ['One', 'Two', 'Three']).slides as [Slide, Slide, Slide]
  const waiting = [one, { ...two, imagePending: 'c1:1' }, { ...three, imagePending: 'c1:2' }]
  const lateImages = { 'c1:2': '/media/three.png' }
  service.drafts = (body) => ({ ...body, slides: [one, two, three], lateImages, updatedAt: '2' })
  app.commands.loadDraft({ ...aDraft('d1', []), slides: [one] })
  changeDraft(app, app.get().draft.editor, { slides: waiting })
  await app.commands.saveDraft()
  expect(app.get().draft.slides).toEqual([one, two, { ...three, image: '/media/three.png' }])
})

test('an export shows the slideshow that it was asked for, whichever is open when it is saved', async () => {
  const saved = Promise.withResolvers<void>()
  service.drafts = async (body) => {
    await saved.promise
    // A phone has added one.
    return { ...body, slides: [...(body.slides as Slide[]), ...aDraft('', ['Three']).slides], updatedAt: '' }
  }
  const files: Blob[] = []
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => {
    files.push(file as Blob)
    return '#'
  })
  const names: string[] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download)
  })
  app.commands.loadDraft({ ...aDraft('d1', ['One', 'Two']), title: 'One' })
  // Translated since it was opened.
  type('Uno')
  const exporting = app.commands.exportSlides()
  app.commands.loadDraft(aDraft('d2', ['Other']))
  saved.resolve()
  await exporting
  expect(await files[0]?.text()).toContain('slide-03.png')
  expect(names).toEqual(['vazuved-research-uno.zip'])

  // Nobody takes a slide for finished whose picture is still on its way.
  const { editor, slides } = app.get().draft
  changeDraft(app, editor, { slides: [{ ...slides[0]!, imagePending: 'c1:0' }] })
  await app.commands.exportSlides()
  expect([files.length, app.get().error]).toEqual([1, 'Bilder werden noch erstellt …'])
})

test('of two images for one slide the later choice stays, whichever arrives last, wherever it moves', async () => {
  app.commands.loadDraft(aDraft('d1', ['One', 'Two']))
  const arrived = { first: Promise.withResolvers<void>(), second: Promise.withResolvers<void>() }
  service.vault = async ({ name }) => {
    await arrived[name as keyof typeof arrived]?.promise
    return { id: name, url: `/media/${name}.png` }
  }
  const canvas = new OffscreenCanvas(1, 1)
  canvas.getContext('2d')
  const picture = await canvas.convertToBlob()
  const choose = (name: string) => {
    const files = [new File([picture], name, { type: 'image/png' })]
    const event = { target: { files, value: name } }
    return app.commands.uploadImage(event as unknown as React.ChangeEvent<HTMLInputElement>, (slide) => slide)
  }
  const uploads = [choose('first'), choose('second')]
  const { editor, slides } = app.get().draft
  changeDraft(app, editor, { slides: slides.toReversed() })
  await choose('third')
  arrived.second.resolve()
  await uploads[1]
  arrived.first.resolve()
  await uploads[0]
  expect(app.get().draft.slides.map(({ image }) => image)).toEqual(['/media/third.png', '/media/second.png'])
  expect(app.get().brandState?.vault).toHaveLength(3)
})

test('pictures that are dropped while the service is away arrive once it is back, the first on the slide', async () => {
  app.commands.loadDraft(aDraft('d1', ['One']))
  const { setTimeout: later } = window
  vi.spyOn(window, 'setTimeout').mockImplementation(((run: () => void) => later(run, 0)) as typeof setTimeout)
  let tries = 0
  service.vault = ({ name }) => {
    tries += 1
    if (tries < 9) throw new TypeError('Failed to fetch')
    return { id: name, url: `/media/${name}.png` }
  }
  const canvas = new OffscreenCanvas(1, 1)
  canvas.getContext('2d')
  const picture = await canvas.convertToBlob()
  const files = ['bread', 'rolls', 'cake'].map((name) => new File([picture], name, { type: 'image/png' }))
  const event = { target: { files, value: '' } } as unknown as React.ChangeEvent<HTMLInputElement>
  await app.commands.uploadImage(event, (slide) => slide)
  expect(app.get().draft.slides[0]?.image).toBe('/media/bread.png')
  expect(app.get().brandState?.vault).toMatchObject([{ id: 'cake' }, { id: 'rolls' }, { id: 'bread' }])
})

test('of several pictures the slide shows the first that is whole, and their person hears of the damaged one', async () => {
  app.commands.loadDraft(aDraft('d1', ['One']))
  service.vault = ({ name }) => ({ id: name, url: `/media/${name}` })
  const canvas = new OffscreenCanvas(1, 1)
  canvas.getContext('2d')
  const contents = ['\x89PNG\r\n\x1a\n and noise', await canvas.convertToBlob()]
  const files = contents.map((content, at) => new File([content], `${at}.png`, { type: 'image/png' }))
  const event = { target: { files, value: '' } } as unknown as React.ChangeEvent<HTMLInputElement>
  await app.commands.uploadImage(event, (slide) => slide)
  expect(app.get().draft.slides[0]?.image).toBe('/media/1.png')
  expect(app.get().error).toBe('Dein Bild konnte nicht gelesen werden.')
})

test('a damaged picture is refused, and the slide keeps the one it has', async () => {
  const draft = aDraft('d1', ['One'])
  app.commands.loadDraft({ ...draft, slides: [{ ...draft.slides[0]!, image: '/media/good.png' }] })
  service.vault = () => ({ id: 'bad', url: '/media/bad.png' })
  const files = [new File(['\x89PNG\r\n\x1a\n and noise'], 'photo.png', { type: 'image/png' })]
  const event = { target: { files, value: 'photo.png' } } as unknown as React.ChangeEvent<HTMLInputElement>
  await app.commands.uploadImage(event, (slide) => slide)
  expect(app.get().error).toBe('Dein Bild konnte nicht gelesen werden.')
  expect(app.get().draft.slides[0]?.image).toBe('/media/good.png')
})

test.each([
  { what: 'a slideshow', path: 'drafts/d1', asks: () => app.commands.openDraftById('d1') },
  {
    what: 'the slideshow that they want more of',
    path: 'drafts/d1',
    asks: () => app.commands.makeMore({ draftId: 'd1', title: '', look: null, hookKind: null, format: null }),
  },
  {
    what: 'a stopped creation',
    path: 'public-adapt?jobId=c1',
    asks: () => app.commands.openCreation('c1'),
  },
  {
    what: 'a storyboard with the post that it follows',
    path: 'posts/a',
    asks: () =>
      app.commands.resumeStoryboard({
        id: 's1',
        kind: 'remix',
        brief: { sourceId: 'a' },
      } as PublicStoryboard),
  },
  {
    what: 'a creation that goes on',
    path: 'public-adapt?jobId=c1',
    asks: () => app.commands.retryCreation('c1'),
    sends: [{ jobId: 'c1' }],
  },
])('whoever goes to another page while $what loads stays there', async ({ path, asks, sends = [] }) => {
  const answer = Promise.withResolvers<unknown>()
  service[path] = () => answer.promise
  service['public-adapt'] = ({ jobId }) => ({ job: { id: jobId, status: 'pending' } })
  const opening = asks()
  await expect.poll(() => sent.some((request) => request.path === path)).toBe(true)
  app.commands.changePage('plan')
  answer.resolve({ ...aDraft('d1', ['One']), job: { id: 'c1', status: 'cancelled', missingPhotos: 1 } })
  await opening
  expect([app.get().page, titles(), app.get().error]).toEqual(['plan', [], ''])
  expect(bodiesOf('public-adapt')).toEqual(sends)

  // Another brand's page has the window by then, and the request has ended.
  const cut = Promise.withResolvers<unknown>()
  service[path] = () => cut.promise
  const asked = asks()
  await expect.poll(() => sent.filter((request) => request.path === path)).toHaveLength(2)
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  cut.reject(new DOMException('', 'AbortError'))
  await asked
  expect([location.hash, bodiesOf('public-adapt')]).toEqual(['#plan', [...sends, ...sends]])
  setActiveWorkspace({ id: 'main', name: 'Loma' })
})

test('of two captured posts opened quickly the second shows, whichever arrives last', async () => {
  const first = Promise.withResolvers<unknown>()
  service['posts/a'] = () => first.promise
  service['posts/b'] = () => ({ id: 'b', caption: 'Whole b' })
  const opening = app.commands.inspectPost({ id: 'a' })
  await app.commands.inspectPost({ id: 'b' })
  first.resolve({ id: 'a', caption: 'Whole a' })
  await opening
  expect(app.get().dialog).toMatchObject({ kind: 'post', post: { caption: 'Whole b' }, loading: false })
})

test('of creations and slideshows opened quickly the last one shows, whichever arrives last', async () => {
  const stopped = (id: string) => ({ job: { id, status: 'cancelled', missingPhotos: 1 } })
  const late = Promise.withResolvers<unknown>()
  service['public-adapt?jobId=c1'] = () => late.promise
  service['public-adapt?jobId=c2'] = () => stopped('c2')
  app.update({ page: 'studio' })
  const opening = app.commands.openCreation('c1')
  await app.commands.openCreation('c2')
  late.resolve(stopped('c1'))
  await opening
  expect(app.creationJob.getState().job?.id).toBe('c2')

  const later = Promise.withResolvers<unknown>()
  service['public-adapt?jobId=c1'] = () => later.promise
  const again = app.commands.openCreation('c1')
  await app.commands.openDraft(aDraft('d1', ['One']))
  later.resolve(stopped('c1'))
  await again
  expect([titles(), app.get().creation.studioView]).toEqual([['One'], 'editor'])

  const draft = Promise.withResolvers<unknown>()
  service['drafts/d2'] = () => draft.promise
  const drafting = app.commands.openDraftById('d2')
  await app.commands.openCreation('c2')
  draft.resolve(aDraft('d2', ['Two']))
  await drafting
  expect([titles(), app.get().creation.studioView]).toEqual([['One'], 'progress'])

  const post = Promise.withResolvers<unknown>()
  service['posts/a'] = () => post.promise
  const board = { id: 's1', kind: 'remix', brief: { sourceId: 'a' } } as PublicStoryboard
  const planning = app.commands.resumeStoryboard(board)
  await expect.poll(() => sent.some(({ path }) => path === 'posts/a')).toBe(true)
  await app.commands.openDraft(aDraft('d3', ['Three']))
  post.resolve({ id: 'a' })
  await planning
  expect([titles(), app.get().creation.studioView]).toEqual([['Three'], 'editor'])
})

test('whoever opens another storyboard while an approval is stored stays there, and the first is built from its own post', async () => {
  const slides = [{ id: 'a', role: 'hook', title: 'Listen', body: '', imageIdea: '' }]
  const [first, second] = ['7300000000000000001', '7300000000000000002'].map((id) => {
    service[`posts/${id}`] = () => ({ id })
    const brief = normalizeBrief({ sourceId: id }, 'remix')
    const options = { mode: 'format' }
    const storyboard = {
      id: `of-${id}`,
      kind: 'remix',
      status: 'draft',
      brief,
      slides,
      options,
      updatedAt: '1',
    }
    service[`storyboards/of-${id}`] = () => ({ storyboard })
    return storyboard as unknown as PublicStoryboard
  })
  const approval = Promise.withResolvers<unknown>()
  service[`storyboards/${first!.id}/approve`] = () => approval.promise
  service['public-adapt'] = () => ({ job: { id: 'c1', status: 'pending' } })
  app.update({ page: 'studio' })
  await app.commands.resumeStoryboard(first!)
  const shown = await render(<StudioPage app={app} />)
  await shown.getByRole('button', { name: 'Freigeben und bauen' }).click()
  await expect.poll(() => bodiesOf(`storyboards/${first!.id}/approve`)).toHaveLength(1)
  await app.commands.resumeStoryboard(second!)
  approval.resolve({ storyboard: { ...first, status: 'approved' } })
  await expect.poll(() => bodiesOf('public-adapt')).toHaveLength(1)
  expect(bodiesOf('public-adapt')).toMatchObject([
    { storyboardId: first!.id, sourceId: first!.brief.sourceId },
  ])
  expect(app.get().creation).toMatchObject({
    studioView: 'storyboard',
    storyboard: { record: { id: second!.id } },
  })
})

test('of two slideshows opened quickly the second shows, though the first one arrives before it', async () => {
  for (const open of [
    (id: string) => app.commands.openDraft(draftCard(aDraft(id, ['One']))),
    (id: string) => app.commands.openDraftById(id),
  ]) {
    const [first, second] = [Promise.withResolvers<unknown>(), Promise.withResolvers<unknown>()]
    service['drafts/d1'] = () => first.promise
    service['drafts/d2'] = () => second.promise
    app.commands.changePage('library')
    app.commands.resetEditor()
    const openings = ['d1', 'd2', 'd2'].map(open)
    first.resolve(aDraft('d1', ['Touched']))
    await openings[0]
    second.resolve(aDraft('d2', ['Meant']))
    await Promise.all(openings)
    expect([app.get().page, titles()]).toEqual(['studio', ['Meant']])
  }
})

test('the pictures of a post load though those of another one with its title wait for their person', async () => {
  const waiting = { id: 'a', keyword: 'My morning', status: 'paused' }
  service.jobs = ({ keyword }) =>
    keyword === waiting.keyword
      ? Response.json({ error: 'Es läuft bereits eine andere Recherche.', job: waiting }, { status: 409 })
      : { id: 'b' }
  service['state?parts='] = () => ({ tag: 'new', since: null, fields: {}, lists: {} })
  const url = 'https://www.tiktok.com/@maker/photo/7300000000000000002'
  await app.commands.captureOriginals({ id: '7300000000000000002', url, caption: 'My morning #fyp' })
  expect(app.get().error).toBe('')
  expect(bodiesOf('jobs').at(-1)).toMatchObject({ postUrls: [url] })
})

test('an idea that was typed when the window closed begins the next new slideshow, once', async () => {
  await app.commands.createPost()
  // Nobody who chose texts alone pays for pictures after a reload. The start page takes longer ideas than a slideshow.
  const idea = { topic: 'Bird calls at dawn, '.repeat(29), generateImages: false }
  app.update(({ draft }) => ({ draft: { ...draft, ...idea, briefTouched: true } }))
  const isLeftUnasked = window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(isLeftUnasked).toBe(true)
  window.dispatchEvent(new Event('pagehide'))
  const reload = () => {
    app = createApp({ id: 'main', name: 'Loma' })
    openDraftAtStart(app)
  }
  reload()
  expect(app.get().draft).toMatchObject(idea)

  window.dispatchEvent(new Event('pagehide'))
  sessionStorage.clear()
  reload()
  await app.commands.createPost()
  expect(app.get().draft).toMatchObject(idea)
  app.commands.resetEditor()
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('a new slideshow is still open after a reload, though nothing was typed yet', async () => {
  const draft = aDraft('d1', ['One'])
  service['drafts/d1'] = () => draft
  await app.commands.createPost()
  rememberView(app)
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [draft] } as unknown as BrandState })
  await openDraftAtStart(app)
  expect([app.get().page, app.get().draft.step, titles()]).toEqual(['studio', 'brief', []])
})

test('an idea that was typed when the window ended without a word begins the next new slideshow, once', async () => {
  const type = (topic: string) => changeDraft(app, app.get().draft.editor, { topic, briefTouched: true })
  await app.commands.createPost()
  type('Bird')
  type('Bird calls')
  // Another window has what was kept by one that is gone, not what is typed here.
  const own = localStorage.getItem('radarez:kept-idea:v1') ?? ''
  const lost = own.replaceAll('Bird calls', 'Winter guests').replace(/"keptBy":"[^"]+"/, '"keptBy":"gone"')
  localStorage.setItem('radarez:kept-idea:v1', JSON.stringify([...JSON.parse(own), ...JSON.parse(lost)]))
  const other = createApp({ id: 'main', name: 'Loma' })
  await releaseTypedIdeas('main')
  await other.commands.createPost()
  expect(other.get().draft.topic).toBe('Winter guests')
  other.commands.resetEditor()
  await other.commands.createPost()
  expect(other.get().draft.topic).toBe('')

  // Whoever gives it up isn't reminded of it.
  type('')
  expect(localStorage.getItem('radarez:kept-idea:v1')).toBeNull()
})

test('a creation that stood still, and was finished elsewhere, no longer stands before its slideshow', async () => {
  for (const end of ends.splice(0)) end()
  const remembered = JSON.stringify({ id: 'j1', status: 'blocked' })
  localStorage.setItem('vazuved-research:public-adapt:active:v2', remembered)
  saveWorkspaceView({ page: 'studio' }, 'main')
  const draft = aDraft('d1', ['One'])
  service['public-adapt?jobId=j1'] = () => ({ job: { id: 'j1', status: 'completed' }, draft })
  service['drafts/d1'] = () => draft
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [draft] } as unknown as BrandState, page: 'studio' })
  ends.push(followCreation(app))
  await openDraftAtStart(app)
  expect(app.get()).toMatchObject({ draft: { draftId: 'd1' }, creation: { studioView: 'editor' } })
})

test.each(['running', 'completed'])(
  'the slideshow that was open before a reload shows, although another one is %s',
  async (status) => {
    for (const end of ends.splice(0)) end()
    const remembered = JSON.stringify({ id: 'j1', status: 'running' })
    localStorage.setItem('vazuved-research:public-adapt:active:v2', remembered)
    saveWorkspaceView({ page: 'studio', draftId: 'own' }, 'main')
    service['public-adapt?jobId=j1'] = () => ({ job: { id: 'j1', status }, draft: aDraft('made', ['Made']) })
    const read = Promise.withResolvers<Draft>()
    service['drafts/own'] = () => read.promise
    app = createApp({ id: 'main', name: 'Loma' })
    app.update({ brandState: { drafts: [] } as unknown as BrandState })
    ends.push(followCreation(app))
    const opened = openDraftAtStart(app)
    await expect.poll(() => app.creationJob.getState().result).toMatchObject({ job: { status } })
    read.resolve(aDraft('own', ['Own']))
    await opened
    expect(app.get()).toMatchObject({ draft: { draftId: 'own' }, creation: { studioView: 'editor' } })
  },
)

test('whoever watches a creation still does after a reload, also if they had another slideshow open', async () => {
  service['public-adapt?jobId=j1'] = () => ({ job: { id: 'j1', status: 'running' } })
  service['drafts/own'] = () => aDraft('own', ['Own'])
  app.commands.loadDraft(aDraft('own', ['Own']))
  await app.commands.openCreation('j1')
  for (const end of ends.splice(0)) end()
  app = createApp({ id: 'main', name: 'Loma' })
  app.update({ brandState: { drafts: [] } as unknown as BrandState })
  ends.push(followCreation(app))
  await openDraftAtStart(app)
  expect(app.get()).toMatchObject({ draft: { draftId: null }, creation: { studioView: 'progress' } })
})

test('the slideshow that was open before a reload shows, although the service starts anew at that moment', async () => {
  saveWorkspaceView({ page: 'studio', draftId: 'd1' }, 'main')
  let tries = 0
  service['drafts/d1'] = () => {
    if (++tries === 1) throw new TypeError('Failed to fetch')
    return aDraft('d1', ['One'])
  }
  app = createApp({ id: 'main', name: 'Loma' })
  // Until then, nobody sees an empty brief in its place.
  expect(app.get().draft.loading).toBe(true)
  app.update({ brandState: { drafts: [] } as unknown as BrandState, page: 'studio' })
  await openDraftAtStart(app)
  expect([titles(), app.get().draft.step]).toEqual([['One'], 'design'])
})

test('a slideshow that was asked for while the computer slept opens once it is back, unless another one was since', async () => {
  const sleeping = new Set(['d1', 'd2'])
  const asleep = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const limit = new AbortController()
    setTimeout(() => limit.abort(new DOMException('', 'TimeoutError')), 50)
    return limit.signal
  })
  const silence = vi.mocked(window.fetch).getMockImplementation()!
  vi.mocked(window.fetch).mockImplementation((input, init) => {
    const isSilent = [...sleeping].some((id) => String(input).endsWith(`drafts/${id}`))
    if (!isSilent) return silence(input, init)
    return new Promise((_resolve, reject) => {
      init?.signal?.addEventListener('abort', () => reject(init.signal?.reason))
    })
  })
  for (const id of sleeping) service[`drafts/${id}`] = () => aDraft(id, [id])
  for (const id of sleeping) {
    await app.commands.openDraft(draftCard(aDraft(id, [id])))
    expect([app.get().error, titles()]).toEqual([UNREACHABLE, []])
  }
  sleeping.clear()
  await vi.waitFor(() => expect(titles()).toEqual(['d2']), { timeout: 5000 })
  expect(asleep).toHaveBeenCalled()
})

test('an idea that was begun waits for the next new slideshow while a draft is open, with what was chosen for it', async () => {
  await app.commands.createPost()
  const creatorOptions = { ...app.get().draft.creatorOptions, scene: 'In a wood' }
  const idea = { topic: 'Bird calls', creatorOptions, ideaSlideCount: 9, ai: false }
  app.update(({ draft }) => ({ draft: { ...draft, ...idea, briefTouched: true } }))
  await app.commands.openDraft(aDraft('d1', ['One']))
  await app.commands.createPost()
  expect(app.get().draft).toMatchObject({ ...idea, step: 'brief', slides: [] })
})

test.each([
  { meant: 'a slideshow without an AI', ai: false, next: true },
  {
    meant: 'photos of their own',
    ai: true,
    photos: { source: 'collection', collectionId: 'ic-1' },
    next: true,
  },
  { meant: 'a note, which has none', ai: true, style: 'notes', next: true },
  { meant: 'the choice of texts alone', ai: true, next: false },
])('after $meant, the next one gets pictures: $next', async ({ ai, photos, style, next }) => {
  await app.commands.createPost()
  const creatorOptions = normalizeCreatorOptions({ photos, style })
  app.update(({ draft }) => ({ draft: { ...draft, ai, creatorOptions, generateImages: false } }))
  await app.commands.createPost()
  expect(app.get().draft).toMatchObject({ ai: true, generateImages: next })
})

/** A template whose first slideshow is made, while its answer gets lost. */
async function loseTemplate(make: () => Promise<unknown>): Promise<Set<string | null>> {
  const wishes = new Set<string | null>()
  let tries = 0
  service['templates/apply'] = () => {
    const headers = new Headers(vi.mocked(fetch).mock.lastCall?.[1]?.headers)
    wishes.add(headers.get('X-Radarez-Request'))
    if (wishes.size > 1) return { draft: aDraft('new', ['New']) }
    if (++tries <= LOST) throw new TypeError('Failed to fetch')
    return { draft: { ...aDraft('earlier', ['Made']), workspaceId: 'main' } }
  }
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const lost = make().catch(() => {})
  while (tries < LOST) await vi.advanceTimersByTimeAsync(2000)
  vi.useRealTimers()
  await lost
  return wishes
}
const makeInBrief = () => {
  const template = { kind: 'starter', id: 'slow-mornings' } as const
  changeDraft(app, app.get().draft.editor, { topic: 'Slow mornings', template })
  return app.commands.applyTemplate()
}

test.for([{ who: 'the assistant' }, { who: 'the brief' }])(
  '$who makes another slideshow from a template when the one of a lost answer was written on since',
  async ({ who }) => {
    service['drafts/earlier'] = () => ({ ...aDraft('earlier', ['Written on']), updatedAt: 'later' })
    const wish = { idea: 'Slow mornings', templateId: 'slow-mornings' }
    const make = () => (who === 'the brief' ? makeInBrief() : createAssistantTools(app).createSlideshow(wish))
    await loseTemplate(make)
    await make()
    expect(titles()).toEqual(['New'])
  },
)

test('a template that is asked for again is paid for once, also when another brand is open once it is made', async () => {
  const wishes = await loseTemplate(makeInBrief)
  service['drafts/earlier'] = () => (sent.at(-1)?.brand === 'main' ? aDraft('earlier', ['Made']) : undefined)
  const again = makeInBrief()
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  await again
  setActiveWorkspace({ id: 'main', name: 'Loma' })
  expect(wishes.size).toBe(1)
})

test('the assistant reads the open slideshow as it looks, and makes new ones from ideas and templates', async () => {
  const tools = createAssistantTools(app)
  await expect(tools.navigate('studio')).rejects.toThrow('Diese Seite gibt es nicht.')
  const draft = aDraft('d1', ['[[#ff0000|Red]] birds', 'Two'])
  // As long as a slide takes: the end of what it doesn't read would be lost when it writes that anew.
  const body = 'They sing.'.repeat(60)
  draft.slides[1]!.body = body
  const caption = 'Which one sings here?\n\n'.repeat(40)
  await app.commands.openDraft({ ...draft, caption })
  expect(tools.snapshot()).toMatchObject({
    draft: {
      title: 'Red birds',
      caption,
      slides: [
        { slide: 1, image: 'none' },
        { slide: 2, body },
      ],
    },
  })
  // An AI hears that a channel is connected, not whose it is.
  const benefit = 'Birds, and where to hear them.'.repeat(30)
  const workspace = { id: 'main', benefit, channels: { youtube: 'UCmine' } }
  app.update(({ brandState }) => ({ brandState: { ...brandState, workspace } as BrandState }))
  expect(tools.snapshot()).toMatchObject({
    brand: { benefit, channels: { tiktok: false, instagram: false, youtube: true } },
  })

  service['templates/apply'] = ({ template }) => ({
    draft: aDraft((template as { id: string }).id, ['Made']),
  })
  const idea = 'Slow mornings'
  expect(await tools.createSlideshow({ idea, templateId: 'slow-mornings' })).toEqual({
    draftId: 'slow-mornings',
  })
  expect(titles()).toEqual(['Made'])
  const ofFour = { idea, templateId: 'made-up', slideCount: 4 }
  expect(await tools.createSlideshow(ofFour)).toEqual({ opened: 'creator', before: '' })
  expect(app.get().draft).toMatchObject({ topic: idea, step: 'brief', ideaSlideCount: 4 })
  expect(tools.snapshot()).toMatchObject({ draft: null, idea })
  app.update(({ draft }) => ({ draft: { ...draft, runLanguage: 'fr' } }))
  await tools.createSlideshow({ idea, slideCount: 5 })
  expect(app.get().draft).toMatchObject({ topic: idea, runLanguage: 'fr', ideaSlideCount: 5 })
  await render(<ToastHost />)
  await tools.createSlideshow({ idea: `${'Slow mornings '.repeat(40)}end with tea` })
  await expect.element(page.getByText(/Das Ende deines Texts fehlt/)).toBeVisible()
  await tools.createSlideshow({ idea })

  // A phone sends its idea to the computer, with the template.
  window.vazuvedDesktop = { __mobileAccessShim: true } as typeof window.vazuvedDesktop
  try {
    const wish = { idea: 'Slow evenings', templateId: 'slow-mornings' }
    expect(await tools.createSlideshow(wish)).toEqual({ opened: 'creator', before: idea })
  } finally {
    delete window.vazuvedDesktop
  }
  const template = { kind: 'starter', id: 'slow-mornings' }
  expect(app.get().draft).toMatchObject({ topic: 'Slow evenings', template })
  // What was typed there has to make room.
  expect(await tools.makeMore({ title: 'Loud mornings' })).toBe('Slow evenings')
})

test('an idea that the assistant has made into a slideshow begins no other one', async () => {
  service['templates/apply'] = () => ({ draft: aDraft('new', ['Made']) })
  await app.commands.createPost('Slow mornings')
  await createAssistantTools(app).createSlideshow({ idea: 'Slow mornings', templateId: 'slow-mornings' })
  expect(titles()).toEqual(['Made'])
  await app.commands.createPost()
  expect(app.get().draft.topic).toBe('')
})

test('a slideshow that the assistant finishes while a dialog is open is kept, and the dialog stays', async () => {
  await app.commands.openDraft(aDraft('d1', ['Open']))
  service['templates/apply'] = () => ({ draft: aDraft('new', ['Made']) })
  const stays = vi.fn(async () => false)
  const closeDialog = enterModalStack(document.createElement('div'), stays)
  const wish = { idea: 'Slow mornings', templateId: 'slow-mornings' }
  const made = await createAssistantTools(app).createSlideshow(wish).finally(closeDialog)
  expect(made).toEqual({ savedId: 'new' })
  expect(stays).not.toHaveBeenCalled()
  expect(titles()).toEqual(['Open'])
})

test('the assistant opens no page over a dialog that is sending', async () => {
  const host = document.createElement('div')
  const stops = vi.fn(async () => true)
  const ends = [enterModalStack(host, stops), beginPageWork()]
  const opened = createAssistantTools(app).navigate('plan')
  onTestFinished(() => {
    for (const end of ends) end()
  })
  await expect(opened).rejects.toThrow('Schließe zuerst den offenen Dialog.')
  expect(stops).not.toHaveBeenCalled()
})

test('a slideshow that the assistant finishes while somebody writes on the open one is kept, and the open one stays', async () => {
  await app.commands.openDraft(aDraft('d1', ['Open']))
  service['templates/apply'] = () => ({ draft: aDraft('new', ['Made']) })
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  const told = vi.spyOn(app.commands, 'notifySaved')
  const wish = { idea: 'Slow mornings', templateId: 'slow-mornings' }
  const made = await createAssistantTools(app)
    .createSlideshow(wish)
    .finally(() => field.remove())
  expect([made, titles()]).toEqual([{ savedId: 'new' }, ['Open']])
  // The chat may be closed.
  expect(told).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: 'new' }))
})

test('whoever asks the assistant for a new slideshow, and goes on to write, is led to it once they pause', async () => {
  await app.commands.openDraft(aDraft('d1', ['Open']))
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  const opened = createAssistantTools(app).createSlideshow({ idea: 'Slow mornings' })
  for (const letter of 'more') {
    await new Promise((resolve) => setTimeout(resolve, 600))
    field.dispatchEvent(new KeyboardEvent('keydown', { key: letter, bubbles: true }))
  }
  expect(titles()).toEqual(['Open'])
  expect(await opened.finally(() => field.remove())).toMatchObject({ opened: 'creator' })
  expect(app.get().draft.topic).toBe('Slow mornings')
})

test('the assistant writes a new slideshow as its brand does, whatever language the open one has', async () => {
  app.update({ brandForm: { contentLanguage: 'de' } as AppState['brandForm'] })
  await app.commands.openDraft(aDraft('d1', ['Open']))
  service['templates/apply'] = () => ({ draft: aDraft('new', ['Neu']) })
  const tools = createAssistantTools(app)
  // New automations take the first from here, and rewritten slides the second.
  expect(tools.snapshot()).toMatchObject({ brand: { language: 'de' }, draft: { language: 'en' } })
  await tools.createSlideshow({ idea: 'Ruhige Morgen', templateId: 'slow-mornings' })
  expect(bodiesOf('templates/apply')).toMatchObject([{ language: 'de' }])
})

test('the assistant knows a slideshow by the name that pages show, and by what its first slide says', async () => {
  const [open, other] = [
    aDraft('Mother’s Day', ['Five flowers']),
    aDraft('Tulips at home', ['Three mistakes']),
  ]
  app.commands.placeDrafts([open, other])
  await app.commands.openDraft(open)
  const tools = createAssistantTools(app)
  expect(tools.snapshot()).toMatchObject({
    draft: { name: 'Mother’s Day', title: 'Five flowers' },
    recentDrafts: [{ name: 'Mother’s Day' }, { name: 'Tulips at home', title: 'Three mistakes' }],
  })
  const own = ['Mother’s Day', 'five flowers', 'flowers', 'the open one', '']
  expect(own.filter(tools.isAnother)).toEqual([])
  expect(['tulips at home', 'Three mistakes', 'Tulips'].filter(tools.isAnother)).toHaveLength(3)
})

test('the assistant puts no logo on a slide that the brand has removed', () => {
  const opened = createApp({ id: 'main', name: 'Loma', logo: '/media/old.png' })
  opened.update({ brandForm: { workspaceId: 'main', logo: null } })
  expect(createAssistantTools(opened).logo()).toBe('')
})

test('"Back" from a text that the menu opened leads to the section of the settings where one was', async () => {
  app.commands.openSettings()
  history.replaceState(history.state, '', '#settings?section=ai')
  app.commands.openSettings('privacy')
  expect(location.hash).toBe('#settings?section=privacy')
  history.back()
  await expect.poll(() => location.hash).toBe('#settings?section=ai')
  app.commands.openSettings('brand')
  expect(location.hash).toBe('#settings?section=brand')
})

test('on a phone, “Settings” above the privacy text leads back to their list, not to “About”', async () => {
  app.commands.openSettings()
  const { index } = history.state
  openWithin('', 'about')
  openWithin('about', 'privacy')
  leaveFor('')
  await expect.poll(() => [location.hash, history.state.index]).toEqual(['#settings', index])
})

test('a step back to a new slideshow that is still empty leads to it, not to the last draft', () => {
  const drafts = [{ id: 'older', title: 'Older', updatedAt: '2026-12-01T10:00:00.000Z' }]
  app.update({ brandState: { drafts, vault: [], jobs: [] } as unknown as BrandState })
  app.commands.changePage('studio', { keepEditor: true })
  app.commands.changePage('workspace')
  app.commands.followRoute('studio')
  expect(app.get()).toMatchObject({ page: 'studio', draft: { loading: false } })

  app.commands.changePage('workspace')
  app.commands.changePage('studio')
  expect(app.get().draft.loading).toBe(true)
})

test('one step back from home leads to the slideshow that was just sent, not to an empty one or another', async () => {
  const [sentNow, editedSince] = [aDraft('d1', ['One']), { ...aDraft('d2', ['Two']), updatedAt: 'later' }]
  const drafts = [sentNow, editedSince].map(draftCard)
  for (const draft of [sentNow, editedSince]) service[`drafts/${draft.id}`] = () => draft
  app.update({ brandState: { drafts } as unknown as BrandState })
  await renderHook(() => usePublicationEvents(app))
  await app.commands.openDraft(sentNow)
  startedPublication('p1')
  await vi.waitFor(() => expect([app.get().page, titles()]).toEqual(['workspace', []]))
  app.commands.followRoute('studio')
  await vi.waitFor(() => expect(titles()).toEqual(['One']))
})

test('a version in the making never shows the slides of the one that was compared before it', async () => {
  const remix = {
    textStatus: 'complete',
    stage: 'build',
    variants: [{ slides: [{ title: 'Eins', body: '' }] }],
  }
  const first = { job: { id: 'first', status: 'completed' }, remix, draft: aDraft('d1', ['Eins']) }
  const second = { job: { id: 'second', status: 'running' }, remix }
  service['public-adapt?jobId=first'] = () => first
  service['public-adapt?jobId=second'] = () => second
  service['remix/image'] = () => ({ draft: { ...first.draft, updatedAt: '1' }, draftUpdated: true })
  app.update(({ creation }) => ({
    page: 'studio',
    creation: { ...creation, remix: true, studioView: 'progress' },
  }))
  app.creationJob.adopt(first)
  const shown = await render(<StudioPage app={app} />)
  await shown.getByRole('button', { name: 'Bild von Slide 1 neu erzeugen' }).click()
  await expect.poll(() => bodiesOf('remix/image')).toHaveLength(1)
  const open = shown.getByRole('button', { name: 'Im Editor öffnen' })
  await expect.element(open).toBeEnabled()
  app.creationJob.adopt(second)
  await expect.element(open).toBeDisabled()
})

// Comes last: what its page learns of the AI would keep the next ones from starting.
test('photos that arrive for one creation call nobody away from another that they look at since', async () => {
  const imageLimit = { code: 'image-limit', kind: 'plan', provider: 'api', total: 2, missing: [1] }
  const stopped = (id: string) => ({
    job: { id, status: 'needsReview', draftId: `of-${id}`, imageLimit, missingPhotos: 1 },
    draft: aDraft(`of-${id}`, [id, 'Two']),
  })
  service['public-adapt?jobId=c1'] = () => stopped('c1')
  service['public-adapt?jobId=c2'] = () => stopped('c2')
  service['drafts/of-c1'] = () => stopped('c1').draft
  const filled = Promise.withResolvers<unknown>()
  service['image-limit/fill'] = () => filled.promise
  await app.commands.openCreation('c1')
  const shown = await render(<StudioPage app={app} />)
  await shown.getByRole('button', { name: /^Fotos der Vorlage/ }).click()
  await expect.poll(() => bodiesOf('image-limit/fill')).toMatchObject([{ jobId: 'c1' }])
  await app.commands.openCreation('c2')
  // Its own photos can be chosen meanwhile.
  await expect.element(shown.getByRole('button', { name: /^Fotos der Vorlage/ })).toBeEnabled()
  filled.resolve({ draft: stopped('c1').draft })
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([titles(), app.get().creation.studioView]).toEqual([[], 'progress'])
})
