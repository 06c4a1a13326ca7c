/*
 * Checks the route that opens starter templates against a running service, comparing its drafts
 * with the templates and with what starterSlides gives for a preview. The service is started once
 * for all tests, so drafts and copied pictures of one test are still there in the next. Each test
 * therefore compares replies or states it has fetched itself and doesn't count on an empty store.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openStoredSlides } from '../../src/models/slide/stored-slide.ts'
import { starterSlides } from '../../src/models/starter/starter-slides.ts'
import { STARTER_TEMPLATES, starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService()
})
afterAll(() => service.stop())

const use = (body: object, locale?: 'de' | 'en') =>
  service.request('/api/starter-templates/use', { body, locale })

test.each(['en', 'de'])(
  'every template opens as a draft that is saved again unchanged (%s)',
  async (language) => {
    for (const { id, slides } of STARTER_TEMPLATES) {
      const { status, body: draft } = await use({ id, language })
      // The id stands on both sides so that a failure names the template it happened with.
      expect({ id, status, slides: draft.slides?.length }).toEqual({ id, status: 201, slides: slides.length })
      // As the editor opens and saves it.
      const opened = { ...draft, slides: openStoredSlides(draft.slides) }
      const { body: saved } = await service.request('/api/drafts', { body: opened })
      // The reply to saving is expected without createdAt, and toEqual would fail on the
      // difference. updatedAt is set anew, so only its type is compared here and its order in the
      // next check, where an equal time is allowed.
      const { createdAt: _createdAt, updatedAt, ...rest } = opened
      expect(saved).toEqual({ ...rest, updatedAt: expect.any(String) })
      expect(saved.updatedAt >= updatedAt).toBe(true)
    }
  },
)

test('a draft shows what its preview showed, with pictures of its own', async () => {
  const { body: draft } = await use({ id: 'zodiac-ranked', language: 'de' })
  const preview = starterSlides(starterTemplateById('zodiac-ranked')!, 'de')
  // Blanks each image and src at any depth, because the draft points to copies in the media store
  // and the preview doesn't. The way through JSON also drops undefined fields, which the draft
  // lost in the reply.
  const withoutAddresses = (slides: unknown) =>
    JSON.parse(JSON.stringify(slides, (key, value) => (/^(image|src)$/.test(key) ? '' : value)))
  expect(withoutAddresses(draft.slides)).toEqual(withoutAddresses(preview))
  const { image, layers } = draft.slides[1]
  // The 16 hex digits are the start of the SHA-256 digest of the picture's bytes, as
  // starter-media.ts builds the name.
  expect(image).toMatch(/^\/media\/starter-zodiac-01-[0-9a-f]{16}\.jpg$/)
  expect(layers[0].src).toMatch(/^\/media\/starter-sticker-zodiac-badge-gemini-[0-9a-f]{16}\.png$/)
  expect((await service.request(image)).status).toBe(200)
})

test('drafts of one template share their copies', async () => {
  const first = await use({ id: 'desk-reset' })
  // Listed between the two requests: a second copy under another name would make the later listing
  // differ.
  const files = await readdir(join(service.data, 'media'))
  const second = await use({ id: 'desk-reset' })
  expect(second.body.slides[0].image).toBe(first.body.slides[0].image)
  expect(second.body.id).not.toBe(first.body.id)
  expect(await readdir(join(service.data, 'media'))).toEqual(files)
})

test('another language starts from the English texts and asks for one translation', async () => {
  const { body: draft } = await use({ id: 'money-habits', language: 'fr' })
  // The template has no French texts, so English ones are the start. They must be compared with
  // unfitted slides, since the draft leaves fitting until after the translation.
  const unfitted = starterSlides(starterTemplateById('money-habits')!, 'en', { fitText: false })
  expect(draft).toMatchObject({ language: 'fr', pendingTranslation: { from: 'en', to: 'fr' } })
  expect(draft.slides.map(({ title, design }: { title: string; design: object }) => [title, design])).toEqual(
    unfitted.map(({ title, design }) => [title, design]),
  )
})

test('without a language the draft speaks that of the interface', async () => {
  expect((await use({ id: 'money-habits' }, 'de')).body.title).toBe('Geld-Routinen, die bleiben')
  expect((await use({ id: 'money-habits' }, 'en')).body).toMatchObject({
    title: 'Money habits that stick',
    starterTemplate: { id: 'money-habits', version: 1 },
  })
})

/**
 * The capital M and the 61 characters break the route's pattern, which allows 60, and so fail
 * before any template is looked up. "sold-out" fits the pattern but names no template, hence the
 * 404.
 */
const refusals = [
  { id: 'Money-habits', status: 400, error: 'Bitte eine Startvorlage auswählen.' },
  { id: 'a'.repeat(61), status: 400, error: 'Bitte eine Startvorlage auswählen.' },
  { id: 'sold-out', status: 404, error: 'Diese Startvorlage gibt es nicht.' },
]
for (const { id, status, error } of refusals) {
  // Cut to 20 characters to keep the title of the overlong id readable.
  test(`the template "${id.slice(0, 20)}" is refused with ${status}`, async () => {
    const reply = await use({ id }, 'de')
    expect({ status: reply.status, error: reply.body.error }).toEqual({ status, error })
  })
}
