import '../../kit/tokens.css'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'
import { ExportButton } from './ExportButton.tsx'

const START = 'Export starten'
const STOP = 'Abbrechen'
const SAVE = 'Video sichern'
const AGAIN = 'Noch einmal exportieren'

/** What the service makes of an export, and what the page says then. */
const outcomes = {
  runs: { says: 'Video wird gerendert …', answer: { status: 'rendering' } },
  fails: { says: 'Kein Platz.', answer: { status: 'failed', error: 'Kein Platz.' } },
  ends: { says: 'Video fertig', answer: { status: 'done', result: { durationMs: 6000, bytes: 900_000 } } },
}
type Outcome = keyof typeof outcomes

interface State {
  state: string
  /** Exports, one after the other. */
  exports?: readonly Outcome[]
  meanwhile?: (studio: Studio) => Promise<unknown>
  says?: string
  /** The main one first. */
  offers: readonly string[]
}

/** Without waiting until its panel stands still. */
async function press(name: string): Promise<void> {
  const button = page.getByText(name, { exact: true })
  await expect.element(button).toBeInTheDocument()
  button.element().dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
}
const OUTDATED = 'Danach wurde noch etwas geändert, was diesem Video fehlt.'
const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="16"/>')}`

const states: State[] = [
  { state: 'not made yet', offers: [START] },
  { state: 'being made', exports: ['runs'], offers: [STOP] },
  { state: 'stopped', exports: ['runs'], meanwhile: () => press(STOP), offers: [START] },
  { state: 'refused', exports: ['fails'], says: 'Kein Platz.', offers: [START] },
  {
    state: 'cut off by a killed service',
    exports: ['runs'],
    meanwhile: async () => service.exports.clear(),
    says: 'Der Export wurde unterbrochen. Starte ihn noch einmal.',
    offers: [START],
  },
  { state: 'finished', exports: ['ends'], offers: [SAVE, AGAIN] },
  {
    state: 'finished, and left',
    exports: ['ends'],
    meanwhile: (studio) => studio.reopen(),
    offers: [SAVE, AGAIN],
  },
  {
    state: 'finished, and stopped the next time',
    exports: ['ends', 'runs'],
    meanwhile: () => press(STOP),
    offers: [SAVE, AGAIN],
  },
  {
    state: 'finished, and gone with its service',
    exports: ['ends'],
    async meanwhile() {
      service.exports.clear()
      await press(SAVE)
    },
    says: 'Das fertige Video ist nicht mehr da. Exportiere es noch einmal.',
    offers: [START],
  },
  {
    state: 'finished before its film was changed',
    exports: ['ends'],
    meanwhile: (studio) => studio.show({ project: aVideo([{}, { durationMs: 4000 }]) }),
    says: OUTDATED,
    offers: [AGAIN, SAVE],
  },
  {
    state: 'finished before its slideshow got a background',
    exports: ['ends'],
    meanwhile: (studio) => studio.show({ image: picture }),
    says: OUTDATED,
    offers: [AGAIN, SAVE],
  },
]

/** Knows its exports until it ends. */
const service = { exports: new Map<string, object>(), next: outcomes.ends.answer as object, count: 0 }

async function answer(path: string): Promise<Response> {
  const [, id, action] = /\/export(?:\/(\w+))?(?:\/(\w+))?$/.exec(path) ?? []
  if (!id) {
    const made = `film${++service.count}`
    service.exports.set(made, service.next)
    return Response.json({ id: made, files: [] })
  }
  const found = service.exports.get(id)
  if (action === 'cancel') service.exports.delete(id)
  return found ? Response.json(found) : Response.json({ error: 'Export nicht gefunden.' }, { status: 404 })
}

/** The exports whose file was saved. */
let saved: (string | undefined)[] = []
function noteFile(event: MouseEvent): void {
  const link = (event.target as Element).closest('a')
  if (!link || event.defaultPrevented) return
  event.preventDefault()
  saved.push(link.pathname.split('/').at(-2))
}

beforeEach(() => {
  saved = []
  vi.spyOn(window, 'fetch').mockImplementation((path) => answer(String(path)))
  // Nobody looks at the pictures, which take most of the time.
  vi.spyOn(OffscreenCanvas.prototype, 'convertToBlob').mockResolvedValue(new Blob())
  window.addEventListener('click', noteFile)
})
afterEach(() => {
  vi.restoreAllMocks()
  window.removeEventListener('click', noteFile)
})

type Studio = Awaited<ReturnType<typeof openStudio>>

async function openStudio(draftId: string) {
  const studio = ({
    project = aVideo([{}, {}]),
    ...look
  }: Partial<SlideLook> & { project?: ReturnType<typeof aVideo> }) => (
    <ExportButton
      reason=""
      draftId={draftId}
      project={project}
      look={{ slides: [aSlide(), aSlide()], theme: 'paper', brand: '', image: '', language: 'de', ...look }}
      isMusicReady
      onChange={() => {}}
    />
  )
  let screen = await render(studio({}))
  await press('Video exportieren')
  return {
    show: (changed: Parameters<typeof studio>[0]) => screen.rerender(studio(changed)),
    async reopen() {
      await screen.unmount()
      screen = await render(studio({}))
      await press('Video exportieren')
    },
  }
}

function offered(): string[] {
  const buttons = [...document.querySelectorAll('.video-export > .button, .video-export-progress button')]
  const isMain = (button: Element) => Number(button.matches('.button-primary'))
  return buttons.toSorted((a, b) => isMain(b) - isMain(a)).map(({ textContent }) => textContent)
}

/** What came of a press. */
const comesOf: Record<string, () => unknown> = {
  [START]: () => offered()[0] === SAVE,
  [AGAIN]: () => offered()[0] === SAVE,
  [STOP]: () => !service.exports.has(`film${service.count}`),
  [SAVE]: () => service.exports.has(saved[0] ?? ''),
}

test.each(states)('a video $state', async ({ state, exports = [], meanwhile, says, offers }) => {
  const studio = await openStudio(state)
  for (const outcome of exports) {
    service.next = outcomes[outcome].answer
    await press(offered().includes(START) ? START : AGAIN)
    await expect.element(page.getByText(outcomes[outcome].says)).toBeVisible()
  }
  await meanwhile?.(studio)
  if (says) await expect.element(page.getByText(says)).toBeVisible()
  await expect.poll(offered).toEqual(offers)
  expect(page.getByText(OUTDATED).elements()).toHaveLength(says === OUTDATED ? 1 : 0)

  const [main = ''] = offers
  service.next = outcomes.ends.answer
  await press(main)
  await expect.poll(comesOf[main]!).toBe(true)
})
