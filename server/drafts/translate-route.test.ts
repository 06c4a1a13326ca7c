import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { recordsOf } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { openStoredSlides } from '../../src/models/slide/stored-slide.ts'
import { starterSlides } from '../../src/models/starter/starter-slides.ts'
import { starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { type Workspace, workspaceMetadata } from '../../src/models/workspace/workspaces.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createRequestRoad } from '../core/request-road.ts'
import { createTranslateDraft } from './draft-translation.ts'
import { createTranslateRoute } from './translate-route.ts'

let folder: string
let store: CoreStore
let server: Server
/** What a person does while the AI works. */
let meanwhile: () => void
let answered: Promise<void> | undefined
/** The texts of each request to the AI. */
let asked: unknown[][]
/** What the film of the slideshow is told. */
let followed: Draft[]

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-translate-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  meanwhile = () => {}
  answered = undefined
  asked = []
  followed = []
  const brand: Workspace = workspaceMetadata({ id: 'main' }, null, { create: true })
  const route = createTranslateRoute({
    store,
    brands: { workspaceFor: () => brand },
    now: () => 'now',
    onTranslated: async (draft) => void followed.push(draft),
    translateDraft: createTranslateDraft(async ({ fields, from, to }) => {
      meanwhile()
      await answered
      const texts = recordsOf(fields).map(({ key, text }) => [key, `${text} ${from}>${to}`])
      asked.push(recordsOf(fields).map(({ text }) => text))
      return { texts: Object.fromEntries(texts), kept: 0, engine: 'test' }
    }),
  })
  server = createServer(createRequestRoad({ port, pairingToken: () => '', routes: [route] }))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const design = { titleX: 0, titleY: 0, titleWidth: 1, titleHeight: 1 }
  store.put('draft', {
    id: 'd',
    title: 'Titel',
    caption: 'Text',
    slides: [{ title: 'Hallo', body: '', design }],
  })
})
afterEach(() => {
  server.close()
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

const port = () => (server.address() as AddressInfo).port

async function translate(language?: string) {
  const response = await fetch(`http://127.0.0.1:${port()}/api/drafts/translate`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ draftId: 'd', language }),
  })
  return { status: response.status, body: (await response.json()) as { draft: Draft } }
}
const change = (fields: object) => store.put('draft', { ...store.get<Draft>('draft', 'd')!, ...fields })

test('a caption written during the translation stays', async () => {
  meanwhile = () => change({ caption: 'Neu geschrieben', archivedAt: 'heute' })
  const { body } = await translate('fr')
  expect(body).toMatchObject({ kept: 0, engine: 'test', draft: { title: 'Titel en>fr', language: 'fr' } })
  expect(followed).toEqual([store.get('draft', 'd')])
  expect(store.get('draft', 'd')).toMatchObject({
    caption: 'Neu geschrieben',
    archivedAt: 'heute',
    slides: [{ title: 'Hallo en>fr', design: { titleWidth: 1 } }],
  })
})

test('in a translated template, the sentence stands clear of its title', async () => {
  const design = { titleY: 0.09, titleFontSize: 76, titleLineHeight: 1.1, bodyY: 0.165, bodyFontSize: 50 }
  const pendingTranslation = { from: 'en', to: 'fr' }
  change({ slides: [{ title: 'Near', body: 'Rent a boat', design }], pendingTranslation })
  const { titleY = 0, titleHeight = 0, bodyY = 0 } = (await translate()).body.draft.slides[0]?.design ?? {}
  expect(bodyY).toBeGreaterThan(titleY + titleHeight)
})

test('the title of a translated template stays in the free part of its cover photo', async () => {
  const free = { titleX: 0.08, titleY: 0.1, titleWidth: 0.84, titleHeight: 0.3, titleFontSize: 124 }
  const title = 'You are the dog and a shy cat moves in'
  const pendingTranslation = { from: 'en', to: 'fr' }
  change({ slides: [{ title, body: '', design: free }], pendingTranslation })
  const { titleY = 0, titleHeight = 0 } = (await translate()).body.draft.slides[0]?.design ?? {}
  expect(titleY + titleHeight).toBeLessThan(0.41)
})

test('a slide that took the place of a template’s cover keeps the size of its letters', async () => {
  const template = starterTemplateById('red-flags-green')!
  const [, second] = starterSlides(template, 'en', { fitText: false })
  const pendingTranslation = { from: 'en', to: 'fr' }
  change({ slides: [second], starterTemplate: { id: template.id }, pendingTranslation })
  const { design } = (await translate()).body.draft.slides[0]!
  expect(design?.titleFontSize).toBeGreaterThan(50)
  expect(design?.bodyY).toBeCloseTo(second?.design?.bodyY ?? 0, 1)
})

test('texts of a template that their person has moved stay there when it is translated', async () => {
  const template = starterTemplateById('money-habits')!
  const slides = starterSlides(template, 'en', { fitText: false })
  const moved = { ...slides[2]!, design: { ...slides[2]!.design, bodyY: 0.78 } }
  const pendingTranslation = { from: 'en', to: 'fr' }
  change({ slides: slides.with(2, moved), starterTemplate: { id: template.id }, pendingTranslation })
  const [, second, third] = (await translate()).body.draft.slides
  expect(third?.design).toEqual(moved.design)
  expect(second?.design?.bodyY).toBeLessThan(slides[1]?.design?.bodyY ?? 0)
})

test('two windows that ask for the same translation get one, and pay once', async () => {
  const { promise, resolve: answer } = Promise.withResolvers<void>()
  answered = promise
  let calls = 0
  meanwhile = () => calls++
  const both = [translate('fr'), translate('fr')]
  setTimeout(answer, 200)
  expect((await Promise.all(both)).map(({ status }) => status)).toEqual([200, 200])
  expect(calls).toBe(1)
})

test('a slideshow that is only saved as the editor opened it still gets its translation', async () => {
  meanwhile = () => change({ slides: openStoredSlides(store.get<Draft>('draft', 'd')?.slides ?? []) })
  const { body } = await translate('fr')
  expect(body.draft).toMatchObject({ slides: [{ title: 'Hallo en>fr' }] })
})

test('slides edited during the translation are not overwritten', async () => {
  meanwhile = () => change({ slides: [{ title: 'Neu' }] })
  expect((await translate('fr')).status).toBe(409)
  expect(store.get('draft', 'd')).toMatchObject({ title: 'Titel', slides: [{ title: 'Neu' }] })

  meanwhile = () => {}
  const { body } = await translate('fr')
  expect(body.draft).toMatchObject({ title: 'Titel en>fr', slides: [{ title: 'Neu en>fr' }] })
  expect(asked, 'paid for once').toEqual([['Titel', 'Text', 'Hallo'], ['Neu']])
})

test('a translation that a full disk refused is paid for once', async () => {
  vi.spyOn(store, 'put').mockImplementationOnce(() => {
    throw Object.assign(new Error('disk full'), { code: 'ENOSPC' })
  })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect((await translate('fr')).status).toBe(507)
  log.mockRestore()
  expect((await translate('fr')).body.draft).toMatchObject({ title: 'Titel en>fr' })
  expect(asked).toHaveLength(1)
})

test('a template comes in the language it was chosen in, with frames around the new text', async () => {
  change({ pendingTranslation: { from: 'de', to: 'es' } })
  const { draft } = (await translate()).body
  expect(draft).not.toHaveProperty('pendingTranslation')
  expect(draft.slides[0]?.title).toBe('Hallo de>es')
  expect(draft.slides[0]?.design?.titleWidth).toBeLessThan(1)
  change({ language: 'xx' })
  expect((await translate('klingon')).status).toBe(400)
})
