import { mkdtempSync, rmSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { copySourceHash } from '../../../src/models/publishing/publication-copy.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import { type CoreStore, openDocumentStore } from '../../core/document-store.ts'
import { createCopyRoutes } from './copy-routes.ts'
import { createPublishCopyService, type PublishCopyService } from './publish-copy.ts'
import type { SocialCopyJobs } from './social-copy-jobs.ts'

let folder: string
let store: CoreStore
let copy: PublishCopyService
let write: (draft: Draft) => Promise<JsonRecord>
let asked: string[]
let brandName: string
let mustWait: boolean | 'unless awaited'

const written = (title = 'Drei Suppen für kalte Tage') => {
  const platform = {
    title,
    description: `${title}, in zehn Minuten fertig.`,
    hashtags: ['#suppe', '#winter'],
  }
  return { instagram: platform, tiktok: platform, tiktokTitle: title, captions: {} }
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'setImmediate'] })
  folder = mkdtempSync(join(tmpdir(), 'radarez-copy-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  asked = []
  brandName = 'Loma'
  mustWait = false
  write = async () => written()
  copy = createPublishCopyService({
    store,
    generate(draft) {
      asked.push(draft.slides[0]!.title)
      return write(draft)
    },
    languageOf: ({ language }) => language || 'de',
    draftBrandName: () => brandName,
    mustWait: (isAwaited) => (mustWait === 'unless awaited' ? !isAwaited : mustWait),
    stub: () => false,
  })
  store.attachPublishCopy(copy.hooks)
})
afterEach(() => {
  vi.useRealTimers()
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

const slides = (...titles: string[]) => titles.map((title) => ({ title, body: '', layers: [] }))
const suppe = slides('Drei Suppen für kalte Tage', 'Kürbis mit Ingwer', 'Linsen mit Zitrone')
/** Saves as an editor does, which knows nothing of the copy. */
const save = (fields: object = {}) =>
  store.put('draft', { id: 'd', title: 'Suppen', brand: 'Loma', slides: suppe, ...fields })
const draft = () => store.get<Draft>('draft', 'd')!
const stored = () => draft().publishCopy as JsonRecord | undefined
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('a new slideshow has its texts soon after its last save, and keeps them over later ones', async () => {
  save()
  await pass(1000)
  save()
  await pass(1000)
  expect(asked).toHaveLength(0)
  await pass(600)
  expect(stored()).toMatchObject({ title: 'Drei Suppen für kalte Tage', hashtags: ['#suppe', '#winter'] })

  save({ slides: slides('Drei Suppen für kalte Tage', 'Kürbis mit Ingwer', 'Linsen mit Limette') })
  await pass(20_000)
  expect(stored()).toMatchObject({ title: 'Drei Suppen für kalte Tage' })
  expect(asked).toHaveLength(1)

  save({ slides: slides('Fünf Brote ohne Hefe', 'Mit Joghurt', 'Mit Quark') })
  await pass(9000)
  expect(asked).toHaveLength(2)
})

test('texts that wait for a slideshow which can no longer be read end no more than themselves', async () => {
  save()
  copy.touch('d')
  await pass(2000)
  expect(asked).toHaveLength(1)
  expect(stored()).toBeUndefined()
  store.database.exec(`UPDATE docs SET value = '{"id":' WHERE kind = 'draft'`)
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await pass(601_000)
  expect(log).toHaveBeenCalledWith(
    expect.stringContaining('Post texts'),
    expect.stringContaining('beschädigt'),
  )
  log.mockRestore()
})

test('what a person typed stays, unless they ask for that very field anew', async () => {
  save()
  await pass(2000)
  copy.edit(draft(), { title: ' Meine Suppen ' })
  save({ slides: slides('Fünf Brote ohne Hefe', 'Mit Joghurt', 'Mit Quark') })
  write = async () => written('Fünf Brote ganz ohne Hefe')
  await pass(9000)
  expect(stored()).toMatchObject({ title: ' Meine Suppen ', tiktok: expect.stringContaining('Brote') })
  await copy.regenerate('d', ['title'])
  expect(stored()).toMatchObject({ title: 'Fünf Brote ganz ohne Hefe', source: 'auto' })

  // It is typed while the new ones are written.
  const answer = Promise.withResolvers<JsonRecord>()
  write = () => answer.promise
  const asked = copy.regenerate('d')
  await pass(10)
  copy.edit(draft(), { title: 'Meine Brote' })
  answer.resolve(written('Sieben Brote für jeden Tag'))
  await asked
  expect(stored()).toMatchObject({ title: 'Meine Brote', tiktok: expect.stringContaining('Sieben') })
})

test('a text that somebody changed and put back as it was still follows its slides', async () => {
  save()
  await pass(2000)
  const { tiktok, hashtags } = stored() as { tiktok: string; hashtags: string[] }
  copy.edit(draft(), { tiktok: `${tiktok}x`, hashtags: '#eigenes' })
  copy.edit(draft(), { tiktok: `${tiktok}xy` })
  copy.edit(draft(), { tiktok, hashtags: hashtags.join(' ') })
  write = async () => written('Fünf Brote ganz ohne Hefe')
  save({ slides: slides('Fünf Brote ohne Hefe', 'Mit Joghurt', 'Mit Quark') })
  await pass(9000)
  expect(stored()).toMatchObject({ tiktok: expect.stringContaining('Brote'), source: 'auto' })
})

test('texts that a full disk refused are paid for once, however often they are asked for, and saved once there is room', async () => {
  save()
  const { page_count: pages } = store.database.prepare('PRAGMA page_count').get()!
  write = async () => {
    store.database.exec(`PRAGMA max_page_count = ${pages}`)
    return written('Drei Suppen für kalte Tage. '.repeat(500))
  }
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await pass(2000)
  // As for a draft that an automation is to post.
  for (let minutes = 0; minutes < 5; minutes++) {
    copy.ensure(draft())
    await pass(60_000)
  }
  expect([asked.length, stored()]).toEqual([1, undefined])
  log.mockRestore()
  store.database.exec('PRAGMA max_page_count = 100000')
  await pass(60_000)
  expect([asked.length, stored()]).toEqual([1, expect.objectContaining({ source: 'auto' })])
})

test('new texts that are asked for twice, as after closing and opening the panel, are paid for once', async () => {
  save()
  await pass(2000)
  const answer = Promise.withResolvers<JsonRecord>()
  write = () => answer.promise
  const first = copy.regenerate('d')
  await pass(10)
  const second = copy.regenerate('d')
  answer.resolve(written('Sieben Suppen für jeden Tag'))
  expect(await first).toEqual(await second)
  expect(asked).toHaveLength(2)
  await copy.regenerate('d')
  expect(asked).toHaveLength(3)
})

test('whoever has typed for slides that said something else hears of it, until they type again', async () => {
  const isEarlier = () => copy.view(draft()).typedEarlier
  save()
  copy.edit(draft(), { tiktok: 'Meine Suppen für kalte Tage' })
  save({ slides: slides('Vier Suppen für kalte Tage', 'Kürbis mit Ingwer', 'Linsen mit Limette') })
  expect(isEarlier()).toBe(false)
  save({ slides: slides('Fünf Brote ohne Hefe', 'Mit Joghurt', 'Mit Quark') })
  expect(isEarlier()).toBe(true)
  copy.edit(draft(), { tiktok: 'Meine Brote' })
  expect(isEarlier()).toBe(false)
})

test('words that arrive bit by bit leave those that came into the slideshow meanwhile', async () => {
  save()
  await pass(2000)
  copy.touch('d')
  copy.edit(draft(), { tiktok: 'Selbst geschrieben' })
  const answer = createCopyRoutes({
    store,
    copy,
    jobs: {} as SocialCopyJobs,
    workspaceFor: (id) => ({ id }) as Workspace,
    maintenanceActive: () => false,
    now: () => new Date().toISOString(),
  })
  const path = '/api/drafts/d/publish-copy'
  const request = Object.assign(new PassThrough(), { method: 'POST', headers: {} })
  const answered = answer(request as unknown as IncomingMessage, { destroyed: true } as ServerResponse, {
    path,
    url: new URL(path, 'http://localhost'),
    fromLocalOrigin: true,
  })
  request.write('{"edit":{"title":')
  copy.release('d')
  request.end('"Suppen im Winter"}}')
  await answered
  copy.release('d')
  expect(stored()).toMatchObject({ title: 'Suppen im Winter', tiktok: 'Selbst geschrieben' })
})

test('words that were held up never replace what somebody else has written since', async () => {
  save()
  await pass(2000)
  copy.edit(draft(), { title: 'Vom Handy' }, { writer: 'phone' })
  await pass(5000)
  const late = { writer: 'mac', agesMs: { title: 6000, tiktok: 6000 } }
  copy.edit(draft(), { title: 'Davor', tiktok: 'Nur hier' }, late)
  expect(stored()).toMatchObject({ title: 'Vom Handy', tiktok: 'Nur hier' })
  copy.edit(draft(), { title: 'Danach' }, { writer: 'mac', agesMs: { title: 4000 } })
  expect(stored()).toMatchObject({ title: 'Danach' })
  // A slow line makes one's own words look older than they are.
  copy.edit(draft(), { title: 'Zuletzt' }, { writer: 'mac', agesMs: { title: 9000 } })
  expect(stored()).toMatchObject({ title: 'Zuletzt' })
  // New ones were asked for while they were on their way.
  await pass(5000)
  await copy.regenerate('d')
  copy.edit(draft(), { title: 'Im Tunnel' }, { writer: 'phone', agesMs: { title: 2000 } })
  expect(stored()).toMatchObject({ title: 'Drei Suppen für kalte Tage' })
  await pass(1000)
  copy.edit(draft(), { title: 'Danach geschrieben' }, { writer: 'phone', agesMs: { title: 500 } })
  expect(stored()).toMatchObject({ title: 'Danach geschrieben' })
  // The computer's clock was fast until now.
  vi.setSystemTime(Date.now() - 3_600_000)
  copy.edit(draft(), { title: 'Nach der Umstellung' }, { writer: 'phone' })
  expect(stored()).toMatchObject({ title: 'Nach der Umstellung' })
})

test.each([
  { why: 'its publishing panel is open', begin: () => copy.touch('d'), end: () => copy.release('d') },
  {
    why: 'an approved publication of it waits',
    begin: () => store.put('publication', { id: 'p', draftId: 'd', status: 'scheduled' }),
    end: () => store.put('publication', { id: 'p', draftId: 'd', status: 'published' }),
  },
])('a draft stays as it is while $why, and has its texts afterwards', async ({ begin, end }) => {
  save()
  begin()
  await pass(3000)
  expect(stored()).toBeUndefined()
  expect(copy.view(draft())).toMatchObject({
    held: true,
    publishCopy: { title: 'Drei Suppen für kalte Tage' },
  })
  end()
  await pass(300)
  expect(stored()).toMatchObject({ title: 'Drei Suppen für kalte Tage' })
})

test('what was typed right before a slideshow was thrown away comes back with it', async () => {
  save()
  await pass(2000)
  copy.touch('d')
  copy.edit(draft(), { title: 'In der Bahn geschrieben' })
  store.put('draft', { ...draft(), trashedAt: new Date().toISOString() })
  // Its panel was never closed: a phone has thrown the page away.
  await pass(601_000)
  store.put('draft', { ...draft(), trashedAt: null })
  expect(copy.view(draft())).toMatchObject({ publishCopy: { title: 'In der Bahn geschrieben' } })
})

test.each([
  { error: new Error('Kein Netz.'), pauseMs: 600_000 },
  // Its owner has seen to it by then.
  { error: new AppError('Kein Guthaben.', { details: { recovery: 'settings' } }), pauseMs: 60_000 },
])('the slides speak for themselves until the AI can be asked again: $error.message', async (failure) => {
  write = async () => {
    throw failure.error
  }
  save()
  await pass(2000)
  expect(stored()).toMatchObject({
    title: 'Drei Suppen für kalte Tage',
    tiktok: expect.stringContaining('Kürbis'),
  })
  expect(copy.view(draft())).toMatchObject({ engine: 'local', error: failure.error.message })
  await expect(copy.regenerate('d')).rejects.toMatchObject({ code: 'generation-failed' })

  write = async () => written()
  await pass(failure.pauseMs)
  copy.ensure(draft())
  await pass(10)
  expect(copy.view(draft())).toMatchObject({ engine: 'ai', error: null })
})

const breads = (detail: string) =>
  slides('Brote für den Sonntag', `Roggen mit Kruste ${detail}`, 'Dinkel mit Saaten und viel Geduld')
const prices = (price: string) => breads(`${price} €`)

test('a brand is named in its posts as it is called now, and in none before that', async () => {
  write = async () => {
    throw new Error('Kein Netz.')
  }
  brandName = ''
  save({ brand: 'My brand' })
  await pass(2000)
  expect(stored()).toMatchObject({ hashtags: expect.arrayContaining(['#Suppen']) })
  expect(JSON.stringify(stored())).not.toMatch(/my ?brand/i)
  brandName = 'Loma'
  save({ id: 'next', brand: 'My brand' })
  await pass(2000)
  expect(store.get<Draft>('draft', 'next')?.publishCopy).toMatchObject({
    hashtags: expect.arrayContaining(['#Loma']),
  })
})

test('whoever is about to post waits for their own texts, not for those of all other slideshows', async () => {
  const answer = Promise.withResolvers<JsonRecord>()
  write = () => answer.promise
  for (const id of ['first', 'second', 'third']) save({ id, slides: slides(id, 'Mit Ingwer') })
  await pass(2000)
  save()
  copy.touch('d')
  await pass(2000)
  answer.resolve(written())
  await pass(10)
  expect(asked).toEqual(['first', 'Drei Suppen für kalte Tage', 'second', 'third'])
})

test.each([
  ['4,20 €', '4,50 €', 'de'],
  ['ab Freitag', 'ab Samstag', 'de'],
  ['nur montags', 'nur dienstags', 'de'],
  ['from March', 'from April', 'en'],
])(
  '"%s" that was corrected to "%s" on a slide is corrected in the texts, too',
  async (wrong, right, language) => {
    write = async ({ slides: [, second] }) => written(`Brote für dich: ${second?.title}`)
    save({ slides: breads(wrong), language })
    await pass(2000)
    expect(stored()).toMatchObject({ tiktok: expect.stringContaining(wrong) })
    expect(copy.view(draft())).toMatchObject({ outdated: false })
    save({ slides: breads(right), language })
    expect(copy.view(draft()), 'no post goes out with the old one').toMatchObject({ outdated: true })
    expect(stored()?.fingerprint).not.toBe(copySourceHash(draft()))
    await pass(9000)
    expect(stored()).toMatchObject({ tiktok: expect.stringContaining(right) })
    expect(copy.view(draft())).toMatchObject({ outdated: false })
    expect(asked).toHaveLength(2)
  },
)

test('texts that are all typed by hand belong to their slides, so an automation may post them', async () => {
  save()
  await pass(2000)
  const own = { title: 'Meine Suppen', instagram: 'Von Hand.', tiktok: 'Von Hand.', hashtags: ['#suppe'] }
  copy.edit(draft(), own)
  const isTheirs = () => stored()?.fingerprint === copySourceHash(draft())
  save({ slides: slides('Was dir an kalten Tagen guttut', 'Kürbis mit Ingwer', 'Linsen mit Zitrone') })
  expect(isTheirs(), 'with another first line').toBe(true)
  save({ slides: slides('Fünf Brote ohne Hefe', 'Mit Joghurt', 'Mit Quark') })
  expect(isTheirs(), 'about something else').toBe(false)
  copy.edit(draft(), { ...own, title: 'Meine Brote' })
  expect(isTheirs(), 'typed for it').toBe(true)
})

test('a template that its person has written in their language, without a translation, has its post texts', async () => {
  const template = { language: 'es', pendingTranslation: { from: 'en', to: 'es' } }
  save({
    ...template,
    slides: slides('What to do with the bread of the day', 'This is how you keep it for your week'),
  })
  await pass(2000)
  expect(stored()).toBeUndefined()
  save({
    ...template,
    slides: slides('Qué hacer con el pan del día', 'Más ideas para tu cena con los que más quieres'),
  })
  await pass(9000)
  expect(stored()).toMatchObject({ title: expect.any(String) })
})

test('a price that was corrected in an added text goes out in no post as it was', async () => {
  const offer = (price: string) =>
    breads('').with(0, { ...breads('')[0]!, layers: [{ type: 'text', text: price }] } as never)
  write = async () => written('Brote für dich: 4,20 €')
  save({ slides: offer('4,20 €') })
  await pass(2000)
  expect(copy.view(draft())).toMatchObject({ outdated: false })
  save({ slides: offer('4,50 €') })
  expect(copy.view(draft())).toMatchObject({ outdated: true })
})

test('a price that is corrected while the texts are written is corrected in them, too', async () => {
  const answer = Promise.withResolvers<JsonRecord>()
  write = () => answer.promise
  save({ slides: prices('4,20') })
  await pass(2000)
  save({ slides: prices('4,50') })
  write = async () => written('Brote für dich: 4,50 €')
  answer.resolve(written('Brote für dich: 4,20 €'))
  await pass(9000)
  expect(stored()).toMatchObject({ tiktok: expect.stringContaining('4,50') })
})

test('a name that was misspelt on a slide goes out as it was corrected', async () => {
  const couple = (name: string) =>
    slides('Eine Hochzeit im Winter', `Anna und ${name} im Schnee`, 'Danach gab es Suppe für alle')
  write = async ({ slides: [, pair] }) => written(`Suppe und Tanz: ${pair?.title}`)
  save({ slides: couple('Lukaz') })
  await pass(2000)
  save({ slides: couple('Lukas') })
  await pass(9000)
  expect(stored()).toMatchObject({ tiktok: expect.stringContaining('Lukas') })
  // Another word is none, though the texts happen to use the old one.
  save({ slides: couple('Lukas').with(2, { title: 'Danach gab es Kuchen für alle', body: '', layers: [] }) })
  await pass(9000)
  expect(asked).toHaveLength(2)
})

test('texts made from the slides follow them, and ask the AI no sooner for it', async () => {
  write = async () => {
    throw new Error('Kein Netz.')
  }
  save({ slides: prices('4,20') })
  await pass(2000)
  save({ slides: prices('4,50') })
  await pass(9000)
  expect(stored()).toMatchObject({ tiktok: expect.stringContaining('4,50') })
  const withoutDetail = prices('4,50').with(2, { title: 'Dinkel mit Saaten', body: '', layers: [] })
  save({ slides: withoutDetail })
  await pass(9000)
  expect(stored()).toMatchObject({ tiktok: expect.not.stringContaining('Geduld') })
  expect(asked).toHaveLength(1)
  expect(copy.view(draft())).toMatchObject({ engine: 'local', error: 'Kein Netz.' })
})

test('texts wait while the AI is needed elsewhere', async () => {
  mustWait = true
  save()
  await pass(5000)
  expect(copy.view(draft())).toMatchObject({ status: 'queued' })
  mustWait = false
  await pass(20_000)
  expect(asked).toHaveLength(1)
})

test('whoever is about to post a slideshow gets its texts while others are still being made', async () => {
  mustWait = 'unless awaited'
  save()
  await pass(5000)
  expect(asked).toHaveLength(0)
  copy.touch('d')
  await pass(20_000)
  expect(copy.view(draft())).toMatchObject({ status: 'ready', publishCopy: { title: suppe[0]!.title } })
})
