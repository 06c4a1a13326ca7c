import { type JSX, useState } from 'react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slowClock } from '../../../../tests/support/slow-clock.ts'
import { keepFocusInPlace } from '../../../kit/floating/lost-focus.ts'
import { ignoreStrayPresses } from '../../../kit/stray-presses.ts'
import { createSlideKeys } from '../../../models/editor/slide-keys.ts'
import { createAiCommands } from '../ai-actions.ts'
import { type Editor, EditorContext } from '../editor-state.ts'
import type { EditorHost, OpenDeck } from '../open-deck.ts'
import { HookLab } from './HookLab.tsx'
import { StickerMakers } from './StickerMakers.tsx'
import { TextInspector } from './TextInspector.tsx'
import type { StickerJobControl } from './use-sticker-job.ts'

ignoreStrayPresses()
keepFocusInPlace()
afterEach(() => vi.restoreAllMocks())

const slide = { title: 'Tea', body: '', layers: [], design: {} }

function openEditor(): Editor {
  const slideKeys = createSlideKeys()
  const props = {
    ...{ slides: [slide], slideIndex: 0, topic: '', format: 'list', brand: {}, editor: { slideKeys } },
    textsUnderWay: () => null,
  }
  const deck = { slides: () => [slide], index: () => 0 }
  const ai = createAiCommands({ props: () => props } as unknown as EditorHost, deck as unknown as OpenDeck)
  return {
    ...{ props, slide, slideKey: slideKeys.follow([slide] as never)[0], state: {}, multi: [], checks: {} },
    colors: { brand: [], slide: [], words: [] },
    commands: { ...ai, gesture: {}, seal: () => {} },
  } as unknown as Editor
}

/** Orders a sticker until it is stopped. */
function Stickers({ order }: { order: () => void }): JSX.Element {
  const [isWorking, setWorking] = useState(false)
  const jobs = {
    ...{ isWorking, isBusy: false, job: isWorking ? { prompt: 'Twig' } : null },
    start: async () => {
      order()
      setWorking(true)
    },
    stop: async () => setWorking(false),
  } as unknown as StickerJobControl
  return <StickerMakers jobs={jobs} idea="Twig" onIdea={() => {}} prepareCutOut={() => () => {}} />
}

test.each([
  { of: 'a text', Part: () => TextInspector({ role: 'title' }), button: /^(Kürzer|Shorter)$/ },
  { of: 'first lines', Part: HookLab, button: /^(Vorschläge|Suggestions)$/ },
  { of: 'a sticker', Part: Stickers, button: /^(Erstellen|Create)$/ },
])(
  'whoever stops the AI of $of by keyboard, and presses once more, orders nothing',
  async ({ Part, button }) => {
    // More, and quick presses would count as one at the same place.
    slowClock(5)
    onTestFinished(() => void dispatchEvent(new Event('repaired')))
    const order = vi.fn()
    vi.spyOn(window, 'fetch').mockImplementation((path, { signal } = {}) => {
      if (String(path).includes('studio')) order()
      return new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason)))
    })
    await render(
      <EditorContext value={openEditor()}>
        <main>
          <Part order={order} />
        </main>
      </EditorContext>,
    )
    page.getByRole('button', { name: button }).element().focus()
    await userEvent.keyboard('{Enter}')
    const stop = page.getByRole('button', { name: /^(Stoppen|Stop)$/ })
    stop.element().focus()
    // With another key in between, none is taken for that of a hand that shakes.
    await userEvent.keyboard('{Shift}{Enter}')
    await expect.element(stop).not.toBeInTheDocument()
    // What orders it takes the focus over.
    await expect.poll(() => document.activeElement?.matches(':enabled')).toBe(true)
    await userEvent.keyboard('{Shift}{Enter}')
    await new Promise((resolve) => setTimeout(resolve, 350))
    expect(order).toHaveBeenCalledOnce()
  },
)

test('whoever asks for new first lines again gets none of the earlier ones', async () => {
  const avoided: unknown[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (path, { body } = {}) => {
    if (!String(path).includes('studio/hooks')) return new Promise(() => {})
    const variants = [{ type: 'question', text: `Tea ${avoided.length + 1}?` }]
    avoided.push(JSON.parse(String(body)).avoid)
    return Response.json({ variants })
  })
  const editor = openEditor()
  const proposeHook = vi.fn()
  editor.commands.proposeHook = proposeHook
  await render(
    <EditorContext value={editor}>
      <HookLab />
    </EditorContext>,
  )
  const ask = page.getByRole('button', { name: /^(Vorschläge|Suggestions|Neue Varianten|New variants)$/ })
  for (const times of [1, 2, 3]) {
    await ask.click()
    await expect.poll(() => avoided.length).toBe(times)
    // A press that comes at once was meant for what stood there before.
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
  expect(avoided).toEqual([[], ['Tea 1?'], ['Tea 1?', 'Tea 2?']])
  await page.getByRole('button', { name: /Tea 3/ }).click()
  expect(proposeHook).toHaveBeenCalledWith('Tea 3?')
})

test('an idea that is typed while a photo is cut out is typed to its end', async () => {
  const { promise: answered, resolve: answer } = Promise.withResolvers<Response>()
  vi.spyOn(window, 'fetch').mockReturnValue(answered)
  const editor = openEditor()
  await render(
    <EditorContext value={{ ...editor, slide: { ...editor.slide, image: '/media/tea.png' } }}>
      <Stickers order={() => {}} />
    </EditorContext>,
  )
  await page.getByRole('button', { name: /^(Freistellen|Cut out)/ }).click()
  await page.getByRole('button', { name: /^(Slide-Foto freistellen|Cut out slide photo)$/ }).click()
  await page.getByRole('button', { name: /^(KI-Sticker|AI sticker)/ }).click()
  const field = page.getByRole('textbox')
  await expect.element(field).toHaveFocus()
  answer(Response.json({ asset: { id: 'cut', url: '/media/cut.png' } }))
  await new Promise((resolve) => setTimeout(resolve, 300))
  await expect.element(field).toHaveFocus()
})
