import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AccountPages, startAccountPages } from '../support/account-pages.ts'
import { installFakeCodex, storyboardAnswer } from '../support/fake-codex.ts'
import { createInstagram } from '../support/platforms/instagram.ts'
import { createTikTok } from '../support/platforms/tiktok.ts'
import { type RunningProgram, startProgram } from '../support/start-program.ts'

const tiktok = createTikTok()
const instagram = createInstagram()
let platforms: AccountPages
let program: RunningProgram
let runtime: string

const titles = [
  'Fünf ruhige Gewohnheiten',
  'Das Handy bleibt im Flur',
  'Erst trinken',
  'Ein Fenster öffnen',
  'Eine Zeile schreiben',
  'Dann erst los',
]
beforeAll(async () => {
  platforms = await startAccountPages((host, path, handle) =>
    (host === 'www.tiktok.com' ? tiktok : instagram).page(path, handle),
  )
  runtime = await mkdtemp(join(tmpdir(), 'radarez-runtime-'))
  const systems = [
    'x86_64-unknown-linux-musl',
    'aarch64-unknown-linux-musl',
    'x86_64-apple-darwin',
    'aarch64-apple-darwin',
  ]
  for (const system of systems) {
    await installFakeCodex(join(runtime, 'vendor', system, 'bin'), {
      appServer: [{ answer: storyboardAnswer(titles) }],
    })
  }
  program = await startProgram({ switches: platforms.switches, env: { RADAREZ_CODEX_RUNTIME: runtime } })
  await program.opened()
})
afterAll(async () => {
  await program.end()
  platforms.close()
  await rm(runtime, { recursive: true, force: true })
})

const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 60_000, interval: 200 })
const inPage = (origin: string, code: string) =>
  program.atDesk(
    ({ pageAt }, start, text) =>
      pageAt((address) => address.startsWith(start))?.executeJavaScript(text, true),
    origin,
    code,
  )
const inApp = (code: string) => inPage('http:', code)
const sees = (text: string) => eventually(() => inApp('document.body.innerText')).toContain(text)

/** Presses the button or box that begins with these words, in front of all others. */
const press = (words: string) =>
  eventually(() =>
    inApp(`(() => {
      const places = document.querySelectorAll('dialog[open], [role=dialog]')
      const place = [...places].at(-1) ?? document
      const found = [...place.querySelectorAll('button:enabled, input[type=checkbox]:enabled')].find((element) =>
        (element.labels?.[0] ?? element).innerText.trim().startsWith(${JSON.stringify(words)}))
      found?.click()
      return Boolean(found)
    })()`),
  ).toBe(true)

const write = (field: string, text: string) =>
  eventually(() =>
    inApp(`(() => {
      const field = document.querySelector(${JSON.stringify(field)})
      field?.focus()
      return Boolean(field) && document.execCommand('insertText', false, ${JSON.stringify(text)})
    })()`),
  ).toBe(true)

async function signIn(host: string, handle: string): Promise<void> {
  const origin = `https://${host}/`
  await eventually(() => inPage(origin, 'document.forms.length')).toBe(1)
  await inPage(origin, `document.forms[0].handle.value = '${handle}'; document.forms[0].submit(); 0`)
  await eventually(() => inPage(origin, 'document.querySelector("nav") !== null')).toBe(true)
  await inApp('vazuvedDesktop.closeBrowser()')
}

test('from an empty folder to a slideshow of one’s own, live on two channels', async () => {
  await program.speak('de')
  await write('.setup-wizard input', 'Loma')
  await press('Weiter')
  await press('Mit ChatGPT anmelden')
  await sees('Mit ChatGPT verbunden')
  await press('Weiter')
  await press('Starten')
  await signIn('www.tiktok.com', 'loma.tea')
  await signIn('www.instagram.com', 'loma_tea')
  await sees('@loma_tea')
  await press('Einrichtung abschließen')
  await press('Erste Slideshow erstellen')

  await write('textarea', 'Fünf ruhige Gewohnheiten am Morgen')
  await press('Storyboard planen')
  await sees('Freigeben und bauen')
  await press('Freigeben und bauen')
  await press('Veröffentlichen')
  // Whoever agrees has read the texts, and they are still being written.
  await eventually(() => inApp('document.body.innerText')).toMatch(
    /Aus deinen Slides erstellt[\s\S]*Noch 1 Punkt offen/,
  )
  await eventually(() => inApp(`document.querySelector('.platform-caption b')?.textContent`)).toBe(
    '@loma.tea',
  )
  // A text that arrives late takes the consent back.
  await eventually(() =>
    inApp(`(() => {
      const consent = [...document.querySelectorAll('[role=dialog] input[type=checkbox]:enabled')].find((box) =>
        box.labels?.[0]?.innerText.trim().startsWith('Inhalte, Rechte und Konten geprüft'))
      if (!consent?.checked) consent?.click()
      const send = [...document.querySelectorAll('[role=dialog] button:enabled')].find((button) =>
        button.innerText.trim() === 'Jetzt senden')
      send?.click()
      return Boolean(send)
    })()`),
  ).toBe(true)

  const channels = () =>
    inApp(
      `fetch('/api/publications').then((reply) => reply.json()).then(({ publications }) => publications[0]?.channels)`,
    )
  await eventually(channels).toMatchObject({
    tiktok: { status: 'published', url: expect.stringContaining('/@loma.tea/video/') },
    instagram: { status: 'published' },
  })
  expect(tiktok.posts).toMatchObject([{ photos: titles.length, caption: expect.stringContaining(titles[1]) }])
  expect(instagram.posts).toHaveLength(1)
  await press('Fünf ruhige Gewohnheiten')
  await press('Veröffentlichen')
  await sees('Alle Kanäle bestätigt')
}, 300_000)
