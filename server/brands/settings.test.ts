import { mkdtempSync, rmSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createBrandSettings } from './settings.ts'

let folder: string
let store: CoreStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-settings-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
})
afterEach(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

function start(startLocale: 'de' | 'en' = 'en') {
  const repairedAiChoice = () => ({ aiProvider: 'chatgpt', aiModel: 'm' })
  return createBrandSettings({ store, startLocale, repairedAiChoice, now: () => '2026-10-25T10:00:00.000Z' })
}
const speaking = (locale: string) =>
  ({ headers: { 'x-radarez-locale': locale } }) as unknown as IncomingMessage

test('the first start names the brand after an older campaign, later starts change nothing', () => {
  store.put('autopilot', { id: 'main', brand: 'Teehaus', benefit: 'Ruhe', language: 'de' })
  start()
  expect(store.get('workspace', 'main')).toMatchObject({
    name: 'Teehaus',
    benefit: 'Ruhe',
    contentLanguage: 'de',
  })
  const token = store.get('settings', 'bridge')?.token
  expect(token).toMatch(/^[0-9a-f]{64}$/)
  const { stateRevision } = store.revisions()
  start()
  expect(store.revisions().stateRevision).toBe(stateRevision)
  expect(store.get('settings', 'bridge')?.token).toBe(token)
})

for (const { seen, gives } of [
  { seen: 'de', gives: 'auto' },
  { seen: 'en', gives: 'de' },
]) {
  test(`a German brand first opened in "${seen}" writes in "${gives}"`, () => {
    const settings = start()
    store.put('workspace', { id: 'old', name: 'Alt', language: 'de' })
    settings.noteUiLocale(speaking('fr'))
    expect(store.get('workspace', 'old')).not.toHaveProperty('contentLanguage')
    settings.noteUiLocale(speaking(seen))
    expect(store.get('workspace', 'old')).toMatchObject({ contentLanguage: gives })

    settings.noteUiLocale(speaking(seen === 'de' ? 'en' : 'de'))
    expect(store.get('workspace', 'old')).toMatchObject({ contentLanguage: gives })
  })
}

test('a brand whose profile was damaged is there again after the next start', () => {
  store.database.exec(`INSERT INTO docs VALUES ('workspace', 'acme', '{"name":"Ac')`)
  store.close()
  store = openDocumentStore({ file: join(folder, 'library.sqlite'), log: () => {} })
  expect(start().workspaceFor('acme')).toMatchObject({ id: 'acme', name: 'Workspace' })
  store.put('workspace', { id: 'bare', name: 'Bare' })
  expect(start().workspaceFor('bare').benefit).toBe('')
})

test('a brand that was lost with a damaged library comes back with its slideshows, and only then', () => {
  start()
  store.put('draft', { id: 'a', workspaceId: 'sea', brand: 'Sea Shop' })
  store.put('publication', { id: 'b', workspaceId: 'odd brand' })
  const names = () =>
    start()
      .workspaceList()
      .map(({ name }) => name)
  expect(names()).toEqual(['My brand'])
  store.put('library-repair', { id: 'today', missing: [{ kind: 'workspace', id: 'sea' }] })
  expect(names()).toEqual(['My brand', 'Sea Shop'])
})

test('background work follows the language that was seen last', () => {
  const settings = start()
  const brand = settings.workspaceFor('main')
  expect(settings.contentLanguageFor(brand)).toBe('en')
  settings.noteUiLocale(speaking('de'))
  expect(settings.contentLanguageFor(brand)).toBe('de')
  expect(settings.contentLanguageFor(brand, 'fr')).toBe('fr')
  expect(start().requestUiLocale()).toBe('de')

  // Else pages in two languages would make each other read the state again, without end.
  const { stateRevision } = store.revisions()
  settings.noteUiLocale(speaking('en'))
  settings.noteUiLocale(speaking('de'))
  expect(store.revisions().stateRevision).toBe(stateRevision)
  expect(settings.draftContentLanguage({ language: 'pt-BR' })).toBe('pt')

  expect(settings.draftBrandName({})).toBe('')
  store.put('workspace', { ...brand, brand: 'Loma' })
  expect(settings.draftBrandName({ workspaceId: 'main' })).toBe('Loma')
})
