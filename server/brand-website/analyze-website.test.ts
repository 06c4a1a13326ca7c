import sharp from 'sharp'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import { groupsNaming } from '../../tests/support/process-list.ts'
import type { PublicFetch } from '../core/public-fetch.ts'
import { analyzeWebsite, readWebsiteInput } from './analyze-website.ts'
import { structuredBrandProfileTask } from './brand-profile-task.ts'
import { safeSvg } from './logo-image.ts'
import { drawOutsideLogo } from './outside-logo.ts'

type Site = Record<string, { type?: string; body: string | Buffer; url?: string }>

let site: Site
let saved: Buffer[]
let askForProfile: (request: object) => Promise<unknown>

const fetchPublic: PublicFetch = async (address, { contentType }) => {
  const found = site[address]
  if (!found) throw new AppError('Die Website ist gerade nicht erreichbar.', { code: 'unreachable' })
  const { type = 'text/html', body, url = address } = found
  if (!contentType.test(type)) throw new AppError('', { code: 'wrong-type' })
  return { url, contentType: type, bytes: Buffer.from(body) }
}
const analyze = (url: string) =>
  analyzeWebsite(url, {
    fetchPublic,
    askForProfile: (request) => askForProfile(request),
    saveImage: async (png) => `/media/${saved.push(png)}.png`,
    now: () => 'now',
  })
const square = (side: number, background: string) =>
  sharp({ create: { width: side, height: side, channels: 3, background } })
    .png()
    .toBuffer()

beforeEach(async () => {
  saved = []
  askForProfile = async () => {
    throw new AppError('Melde dich mit ChatGPT an, um diese KI-Aktion zu nutzen.')
  }
  site = {
    'https://teehaus.de/': {
      url: 'https://www.teehaus.de/',
      body: `<!doctype html><html lang="de-AT"><head><title>Teehaus – Ruhe in jeder Tasse</title>
        <meta name="description" content="Handverlesener Tee &amp; mehr"><meta name=theme-color content="#1a73e8">
        <link rel="manifest" href="/app.webmanifest"><link rel="shortcut icon" href="/i.png" sizes="16x16 32x32">
        <link rel="icon" href="https://evil.example.com/logo.png" sizes="512x512">
        <style>:root{--brand-dark: #0a7d3c; --gap: #ff0000}</style><script>ignore("me")</script></head>
        <body><a class="header-logo"><svg viewBox="0 0 10 10"><rect width="10" height="10" fill="#c02020"/></svg></a>
        <h1>Tee, der <b>bleibt</b></h1><p>${'Ein langer Text über Tee. '.repeat(5)}</p>
        <a href="/ueber-uns?x=1">Wir</a><a href="https://other.de/team">Andere</a></body></html>`,
    },
    'https://www.teehaus.de/ueber-uns': { body: '<h2>Wer wir sind</h2>' },
    'https://www.teehaus.de/app.webmanifest': {
      type: 'application/manifest+json',
      body: '{"name":"Teehaus App","icons":[{"src":"/big.png","sizes":"512x512"}]}',
    },
    'https://www.teehaus.de/big.png': { type: 'image/png', body: await square(512, '#1a73e8') },
    'https://www.teehaus.de/i.png': { type: 'image/png', body: 'no picture' },
    'https://evil.example.com/logo.png': { type: 'image/png', body: await square(512, '#00ff00') },
  }
})
afterEach(() => vi.unstubAllEnvs())

test('a website gives name, colours and logos even when no AI answers', async () => {
  const result = await analyze('teehaus.de')
  expect(result).toMatchObject({
    website: 'https://www.teehaus.de/',
    language: 'de',
    proposal: {
      name: 'Teehaus App',
      benefit: 'Handverlesener Tee & mehr.',
      logo: '/media/1.png',
      colors: ['#1a73e8', '#0a7d3c'],
      topics: [],
    },
    logos: [
      { kind: 'manifest', width: 512, source: 'https://www.teehaus.de/big.png' },
      { kind: 'logo-svg', width: 512 },
    ],
    ai: { status: 'failed', message: 'Melde dich mit ChatGPT an, um diese KI-Aktion zu nutzen.' },
    notices: [],
  })
  expect(saved).toHaveLength(2)
})

test.each([
  ['i.png?crop=center&height=32&v=1&width=32', 'i.png?crop=center&height=512&v=1&width=512'],
  ['i_32x32.png?v=1', 'i_512x512.png?v=1'],
])('a shop whose icon is small for tabs (%s) has a sharp logo', async (small, large) => {
  const files = 'https://loma.de/cdn/shop/files/'
  const icon = `<link rel="icon" type="image/png" href="//loma.de/cdn/shop/files/${small.replaceAll('&', '&amp;')}">`
  site['https://loma.de/'] = { body: `${icon}<meta name="description" content="Tee">` }
  site[files + small] = { type: 'image/png', body: await square(32, '#1a73e8') }
  site[files + large] = { type: 'image/png', body: await square(512, '#1a73e8') }
  expect(await analyze('loma.de')).toMatchObject({ logos: [{ kind: 'icon', width: 512 }] })
})

test.each([
  ['Wir backen jeden Morgen für dich: Brot und Kuchen, wie ihn die Oma gemacht hat.', 'de'],
  ['We bake for you every morning: bread and cake, made the way your grandma did.', 'en'],
])('a page that its template calls English is in the language of its text: %s', async (text, language) => {
  site['https://brot.de/'] = {
    body: `<html lang="en-US"><title>Brot</title><meta property="og:title" content="Home">
      <meta name="description" content="${text}">`,
  }
  expect(await analyze('brot.de')).toMatchObject({ proposal: { name: 'Brot', language } })
})

test('a website keeps the umlauts of its name', async () => {
  site['https://xn--mllers-tee-9db.de/'] = { body: oldPage }
  expect(await analyze('müllers-tee.de')).toMatchObject({ website: 'https://müllers-tee.de/' })
})

const oldPage = `<html lang="de"><head><title>Startseite - Müllers Tee</title></head><body>${'Müde? Tee hilft. '.repeat(6)}</body></html>`
test.each([
  ['in its head', 'text/html; charset=ISO-8859-1', oldPage],
  ['in its first lines', 'text/html', oldPage.replace('<head>', '<head><meta charset="windows-1252">')],
])('an older website keeps its umlauts when it names its character set %s', async (_where, type, page) => {
  site['https://mueller.de/'] = { type, body: Buffer.from(page, 'latin1') }
  expect(await analyze('mueller.de')).toMatchObject({ proposal: { name: 'Müllers Tee' } })
})

test('the AI sums up what visitors read, and its words become the proposal', async () => {
  let request: object = {}
  askForProfile = async (asked) => {
    request = asked
    return structuredBrandProfileTask({ task: 'brand-profile' })!.validate({
      description: '"Tee für ruhige Abende #tee"',
      audience: 'Menschen mit wenig Zeit.',
      tone: 'ruhig',
      topics: ['Tee', 'tee', 'Rituale'],
      productName: 'Teehaus',
    })
  }
  expect(await analyze('https://teehaus.de')).toMatchObject({
    ai: { status: 'ok' },
    proposal: {
      name: 'Teehaus',
      benefit: 'Tee für ruhige Abende. Zielgruppe: Menschen mit wenig Zeit. Ton: ruhig.',
      topics: ['Tee', 'Rituale'],
    },
  })
  expect(request).toMatchObject({ headings: ['Tee, der bleibt', 'Wer wir sind'] })
  expect(JSON.stringify(request)).not.toContain('ignore')
})

test('demonstrations get a profile made of the page itself', async () => {
  vi.stubEnv('RADAREZ_HOOK_LAB_STUB', '1')
  const { proposal } = await analyze('teehaus.de')
  expect(proposal).toMatchObject({
    topics: [
      'Tee, der bleibt',
      'Wer wir sind',
      'Vorher und nachher',
      'Häufige Fehler',
      'Hinter den Kulissen',
    ],
  })
})

for (const [typed, code] of [
  ['', 'invalid'],
  ['http://teehaus.de', 'insecure'],
  ['ftp://teehaus.de', 'insecure'],
  ['localhost', 'not-public'],
  ['192.168.0.1', 'not-public'],
  ['drucker.local', 'not-public'],
  ['teehaus', 'invalid'],
  ['teehaus.de:8443', 'invalid'],
] as const) {
  test(`"${typed}" is refused as ${code}`, () => {
    expect(() => readWebsiteInput(typed)).toThrow(expect.objectContaining({ code, status: 422 }))
  })
}

test('a site that says nothing is refused, and a hostile one holds nobody up', async () => {
  site['https://teehaus.de/'] = { body: '<p>Bald mehr' }
  await expect(analyze('teehaus.de')).rejects.toMatchObject({ code: 'no-text' })
  await expect(analyze('weg.de')).rejects.toMatchObject({ code: 'unreachable' })
  for (const piece of [
    '<div>',
    '<script',
    '<!--',
    '<svg><a class=logo>',
    '<style>--brand',
    '--brand',
    '<a href=/team',
    `<a>${'<!---->'.repeat(2000)}${'<svg/>'.repeat(2000)}`,
  ]) {
    const body = `<meta name=description content=x>${piece.repeat(800_000 / piece.length)}`
    site['https://teehaus.de/'] = { body }
    const start = performance.now()
    expect(await analyze('teehaus.de')).toMatchObject({
      notices: ['Kein Logo gefunden. Der Anfangsbuchstabe bleibt.'],
    })
    const begins = piece.slice(0, 20)
    expect({ begins, isQuick: performance.now() - start < 3000 }).toEqual({ begins, isQuick: true })
  }
})

test('a drawing that would work for minutes is ended, and one with filters is refused', async () => {
  const tenTimes = (level: number) => `<g id="d${level + 1}">${`<use href="#d${level}"/>`.repeat(10)}</g>`
  const drawing = (parts: string) => Buffer.from(`<svg viewBox="0 0 9 9">${parts}</svg>`)
  const heavy = drawing(`<defs><path id="d0" d="M0 0h9v9"/>${[0, 1, 2, 3, 4, 5].map(tenTimes).join('')}</defs>
    <use href="#d6"/>`)
  const start = performance.now()
  await expect(drawOutsideLogo(heavy, 'image/svg+xml; heavy', { timeoutMs: 1000 })).rejects.toThrow()
  expect(performance.now() - start).toBeLessThan(3000)
  expect(await groupsNaming('image/svg+xml; heavy')).toEqual([])
  const disguised = `<!-- A photo --><svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><path d="M0 0h9v9"/></svg>`
  await expect(drawOutsideLogo(Buffer.from(disguised), 'image/png')).rejects.toThrow()
  for (const parts of ['<filter id="f"/>', '<path d="M0 0h9v9" style="filter: blur(9px)"/>']) {
    expect(safeSvg(drawing(parts).toString())).toBeNull()
  }
})
