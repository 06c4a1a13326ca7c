import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { STARTER_TEMPLATES } from '../../src/models/starter/starter-templates.ts'
import { type RunningService, restarted, startService } from '../../tests/support/start-service.ts'
import { saveTemplatePost, TEMPLATE_ID } from '../../tests/support/template-post.ts'
import { openDocumentStore } from '../core/document-store.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(() => service.stop())

const ask = (path: string, body?: object, workspace = 'main') =>
  service.request(`/api/formats${path}`, { body, workspace, locale: 'de' })

async function draft(slides: object[], title = 'Fünf Tipps'): Promise<string> {
  const { body } = await service.request('/api/drafts', { body: { title, slides, language: 'fr' } })
  return body.id
}
const slide = (title: string, design = {}) => ({ title, body: 'Text', image: `/media/${title}.png`, design })

test('the look of a slideshow is kept, tuned and outlives a power cut', async () => {
  const slides = Array.from({ length: 12 }, (_, index) =>
    slide(`S${index}`, { background: `#0000${10 + index}` }),
  )
  const made = await ask('', { draftId: await draft(slides), ctaLast: true })
  expect(made).toMatchObject({
    status: 201,
    body: {
      name: 'Fünf Tipps',
      language: 'fr',
      slideCount: 10,
      roles: {
        hook: { design: { background: '#000010' } },
        cta: { design: { background: '#000021' }, text: 'S11' },
      },
    },
  })
  expect(made.body.roles.body.designs).toHaveLength(6)
  expect(made.body.preview).toHaveLength(4)

  const edit = {
    name: ' Mein  Look ',
    slideCount: 4,
    roles: { hook: { words: '99', direction: 'frech' }, ctaText: '' },
  }
  const changed = await ask(`/${made.body.id}/update`, edit)
  service = await restarted(service)
  expect((await ask('')).body.formats).toEqual([changed.body])
  expect(changed.body).toMatchObject({
    name: 'Mein Look',
    slideCount: 4,
    roles: { hook: { words: '10-20', direction: 'frech', titleOnly: false }, cta: { text: '' } },
  })
  expect((await ask(`/${made.body.id}/delete`, {})).body).toEqual({ deleted: true })
  expect((await ask('')).body.formats).toEqual([])
})

test('a built-in template becomes a format in the language of its texts', async () => {
  const promo = STARTER_TEMPLATES.find(({ format, slides }) => format === 'promo' && slides.length > 2)!
  for (const [language, title] of [
    ['de', promo.title.de],
    ['fr', promo.title.en],
  ]) {
    const { status, body } = await ask('', { templateId: promo.id, language, ctaLast: false })
    expect({ status, ...body }).toMatchObject({
      status: 201,
      name: title,
      language,
      source: { kind: 'starter' },
    })
    expect(body.roles.cta.text).not.toContain('{brand}')
    await ask(`/${body.id}/delete`, {})
  }
  const made = await Promise.all(STARTER_TEMPLATES.map(({ id }) => ask('', { templateId: id })))
  expect(made.filter(({ status }) => status !== 201)).toEqual([])
  await Promise.all(made.map(({ body }) => ask(`/${body.id}/delete`, {})))
})

test('what no format can be made of is refused', async () => {
  const two = await draft([slide('a'), slide('b')])
  const { id } = (await ask('', { draftId: two })).body
  const cases = [
    { body: { draftId: await draft([slide('a')]) }, says: 'Ein Format braucht mindestens zwei Slides.' },
    { body: { draftId: two, ctaLast: true }, says: 'Ein Format braucht mindestens eine Inhalts-Slide.' },
    { body: { draftId: two }, workspace: 'acme', says: 'Entwurf nicht gefunden.' },
    { body: { templateId: '../x' }, says: 'Diese Startvorlage gibt es nicht.' },
    { path: `/${id}/update`, body: { slideCount: 3.5 }, says: 'Wähle 3 bis 10 Slides.' },
    { path: `/${id}/update`, body: { name: ' ' }, says: 'Gib dem Format einen Namen.' },
    { path: `/${id}/delete`, body: {}, workspace: 'acme', says: 'Format nicht gefunden.' },
  ]
  for (const { path = '', body, workspace, says } of cases) {
    expect(await ask(path, body, workspace)).toMatchObject({ status: 400, body: { error: says } })
  }
})

test('saved and deleted twice, because the answers were lost, it is one template and none', async () => {
  const wish = { draftId: await draft([slide('a'), slide('b')]), requestId: randomUUID() }
  const [first, again] = [await ask('', wish), await ask('', wish)]
  expect(again.body).toEqual(first.body)
  for (let tries = 0; tries < 2; tries++) {
    expect((await ask(`/${first.body.id}/delete`, {})).body).toEqual({ deleted: true })
  }
})

test('a version that shows its original pictures makes a template whose slideshows can be saved', async () => {
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  await saveTemplatePost({ store, data: service.data }, 3)
  store.close()
  const slides = ['Drei Kerzen', 'Lavendel', 'Zeder'].map((title, index) => ({
    ...slide(title),
    image: `/media/${TEMPLATE_ID}-${index + 1}.jpg`,
  }))
  const rights = { sourceId: TEMPLATE_ID, sourceImageRightsConfirmed: true }
  const version = await service.request('/api/drafts', {
    body: { title: 'Eigene Version', slides, ...rights },
  })
  const { id, name } = (await ask('', { draftId: version.body.id })).body
  expect(name).toBe('Drei Kerzen')
  const wish = { template: { kind: 'format', id }, topic: 'Kerzen für die Küche' }
  const { draft: made } = (await service.request('/api/templates/apply', { body: wish })).body
  const saved = await service.request('/api/drafts', { body: { ...made, basedOn: made.updatedAt } })
  expect(saved).toMatchObject({ status: 200, body: { id: made.id } })
})

test('a slideshow in a font that an update has dropped makes a template, too', async () => {
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const slides = ['a', 'b'].map((title) => slide(title, { titleFontStyle: 'dropped', background: '#102030' }))
  store.put('draft', { id: 'earlier', workspaceId: 'main', title: 'Kerzen', slides })
  store.close()
  const { status, body } = await ask('', { draftId: 'earlier' })
  expect([status, body.roles?.hook.design]).toEqual([201, { background: '#102030' }])
})

test('a brand keeps at most 80 formats', async () => {
  const draftId = await draft([slide('a'), slide('b')])
  const { formats } = (await ask('')).body
  for (let count = formats.length; count < 80; count++) await ask('', { draftId })
  expect((await ask('', { draftId })).body.error).toBe('Zu viele Formate.')
  await ask(`/${formats[0].id}/delete`, {})
  expect((await ask('', { draftId })).status).toBe(201)
})
