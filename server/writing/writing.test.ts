import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { workspaceMetadata } from '../../src/models/workspace/workspaces.ts'
import { type ServedRoutes, serveRoutes } from '../../tests/support/serve-routes.ts'
import { hookVariantsTask } from './hook-lab.ts'
import { createWriting } from './index.ts'
import { structuredTextAssistTask } from './text-assist.ts'

let service: ServedRoutes
let asked: AiRequest | undefined
let answer: JsonRecord

beforeEach(async () => {
  asked = undefined
  const { routes } = createWriting({
    brands: {
      workspaceFor: () => workspaceMetadata({ id: 'main', name: 'Loma' }, null, { create: true }),
      contentLanguageFor: () => 'de',
    },
    async generate(request) {
      asked = request
      return { ...answer, engine: 'openai', model: 'm' }
    },
  })
  service = await serveRoutes(routes)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await service.stop()
})

test('hooks that can stand on the first slide are kept, each once', async () => {
  const hook = (text: string, type = 'question') => ({ type, text })
  answer = {
    variants: [
      hook('DREI SUPPEN'),
      hook('„Was kochst du?“'),
      hook('was kochst du?'),
      hook('Heute Suppe #food', 'story'),
      hook('x'.repeat(121)),
    ],
  }
  const slides = ['1', '2', '3', '4', '5', '6', '7', '8']
  const { body } = await service.ask('/api/studio/hooks', { hook: 'Drei Suppen', slides })
  expect(body).toMatchObject({
    variants: [
      { type: 'question', text: 'Was kochst du?' },
      { type: 'curiosity', text: 'Heute Suppe' },
    ],
    engine: 'openai',
    languageCheck: { ok: true },
  })
  expect(asked).toMatchObject({ slides: slides.slice(0, 7), brand: 'Loma' })
  await service.ask('/api/studio/hooks', { hook: 'Drei Suppen', avoid: ['Was kochst du?'] })
  expect(hookVariantsTask.describe?.(asked!)).toMatch(/proposed before.*"avoid":\["Was kochst du\?"\]/s)

  answer = { variants: [hook('Nur einer')] }
  expect((await service.ask('/api/studio/hooks', { hook: 'Drei Suppen' })).body.error).toBe(
    'Die KI lieferte keine brauchbaren Hook-Varianten. Versuche es noch einmal.',
  )
})

test('a rewritten text comes back bare, and never as what stood there', async () => {
  answer = { options: ['Suppe für Kalte', 'SUPPE FÜR KALTE TAGE', '„Löffel raus“ #warm #lecker'] }
  const text = '[[#ff0000|Suppe]] für kalte Tage'
  const ask = (action: string, more: JsonRecord = {}) =>
    service.ask('/api/studio/text-assist', { action, kind: 'title', text, ...more })
  expect((await ask('shorter')).body.options).toEqual(['Suppe für Kalte', 'Löffel raus'])
  expect(asked).toMatchObject({ text: 'Suppe für kalte Tage', workspaceId: 'main' })
  const quoting = ['Der #1 Fehler', '„Nein“ sagen lernen', `"Sag 'Nein'"`]
  answer = { options: quoting }
  expect((await ask('stronger')).body.options).toEqual([...quoting.slice(0, 2), "Sag 'Nein'"])
  expect((await ask('longer')).body.error).toBe('Unbekannte Textaktion.')
  expect((await ask('shorter', { text: ' \n ' })).status).toBe(400)
  // The last point of a full slide counts, too.
  const full = `${'Wir essen heute Suppe. '.repeat(25)}Ohne Nüsse!`
  await ask('shorter', { kind: 'body', text: full })
  expect(asked?.text).toBe(full)
  // In other words it is as long.
  await ask('rephrase', { kind: 'body', text: full })
  expect(structuredTextAssistTask(asked!)?.prompt).toContain('each at most 102 words')
})

test('without any AI both aids answer with simple texts', async () => {
  vi.stubEnv('RADAREZ_HOOK_LAB_STUB', '1')
  const hooks = await service.ask('/api/studio/hooks', { hook: 'Drei Suppen.' })
  expect(hooks.body.variants[0].text).toBe('Warum spricht keiner über Drei Suppen?')
  const texts = await service.ask('/api/studio/text-assist', { action: 'shorter', text: 'Zwei Worte' })
  expect(texts.body).toEqual({ options: ['Zwei Worte …'] })
  expect(asked).toBeUndefined()
})
