import { type JSX, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import { keepFocusInPlace } from '../../kit/floating/lost-focus.ts'
import { CaptionsInspector, useCaptionSources } from './CaptionsInspector.tsx'
import { createPlayhead } from './playhead.ts'
import { StudioContext } from './studio-context.ts'

const slides = [
  aSlide({
    title: 'So wird dein Kaffee besser',
    body: 'Das Wasser darf nicht kochen, und die Bohnen sind frisch.',
  }),
  aSlide({ title: 'Und so bleibt er warm' }),
]

function Panel(): JSX.Element {
  return <CaptionsInspector selectedId={null} sources={useCaptionSources()} />
}

function Studio(): JSX.Element {
  const voiceOver = {
    fileId: 'take',
    name: 'Take.m4a',
    durationMs: 2000,
    offsetMs: 0,
    media: '/media/vo-take.m4a',
  }
  const film = aVideo([{}, {}])
  const [project, setProject] = useState({ ...film, audio: { ...film.audio, voiceOver } })
  const studio = {
    ...{ project, slides, playhead: createPlayhead(), isVoiceMissing: false },
    // Of a brand that nobody gave another one.
    language: 'en',
    change: setProject as () => void,
    gesture: { begin() {}, end() {} },
    preview() {},
    setLook() {},
  }
  return (
    <StudioContext value={studio}>
      <Panel />
    </StudioContext>
  )
}

test('a recording is heard in the language of its slides, once the Mac has the data for it', async () => {
  let hasData = false
  const asked: object[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (_path, options) => {
    asked.push(JSON.parse(String(options?.body)))
    const segments = [{ start: 0, end: 0.8, text: 'Riech mal' }]
    if (hasData) return Response.json({ segments, words: [] })
    return Response.json(
      { error: 'Sprachpaket fehlt auf diesem Mac.', code: 'assets-missing' },
      { status: 409 },
    )
  })
  await render(<Studio />)
  await page.getByRole('button', { name: 'Aus Voice-over' }).click()
  await expect.poll(() => document.body.textContent).toMatch(/das Diktat für German ein/)
  hasData = true
  await page.getByRole('button', { name: 'Sprachdaten laden' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Untertitel bearbeiten' })).toHaveValue('Riech mal')
  expect(asked).toMatchObject([
    { locale: 'de-DE', installAssets: false },
    { locale: 'de-DE', installAssets: true },
  ])
})

test('keys that follow a new caption change none of the others', async () => {
  keepFocusInPlace()
  await render(<Studio />)
  await page.getByRole('button', { name: 'Untertitel aus Slide-Text' }).click()
  const add = page.getByRole('button', { name: 'Untertitel hinzufügen' })
  await add.click()
  await userEvent.keyboard('Neu{Enter}')
  await expect.poll(() => document.activeElement).not.toBe(document.body)
  const texts = () => [...document.querySelectorAll('input')].map(({ value }) => value)
  const before = texts()
  expect(before).toContain('Neu')
  // Many play the film now.
  await userEvent.keyboard('k')
  expect(texts()).toEqual(before)
  await expect.element(add).toHaveFocus()
})
