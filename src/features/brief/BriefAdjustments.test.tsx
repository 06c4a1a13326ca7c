/*
 * Renders the adjustments, the whole brief and the creator options chooser in a browser, and
 * checks what can be read there after clicks. Two small wrapper components stand in for the
 * studio: they hold in React state just the values a test changes and hand them down as props, so
 * a click goes out through a setter and comes back as new text. Fetch is mocked before rendering,
 * so that requests made on mount get the mocked answer too.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import type { StudioEditorProps } from '../frame/screen-props.ts'
import { CreatorOptionsChooser } from '../templates/CreatorOptionsChooser.tsx'
import { BriefAdjustments } from './BriefAdjustments.tsx'
import { useBriefState } from './brief-state.ts'
import { CreationBrief } from './CreationBrief.tsx'

/**
 * The cast lets the fixture leave out the rest of StudioEditorProps; whatever else a component
 * reads from it is undefined. A starter template together with `ai: false` is the case of the
 * first test.
 */
const brief = {
  ...{ topic: 'Brot backen', format: '', slides: [], source: null, hookStyle: null },
  ...{ ai: false, generateImages: false, creatorOptions: normalizeCreatorOptions({}) },
  template: { kind: 'starter', id: 'money-habits' },
  brand: { brand: 'Brot', language: 'de' },
} as unknown as StudioEditorProps

function Adjustments() {
  // One click from 5 gives the 6 that the test looks for. The plus button is disabled at
  // form.slideLimit, so the click also proves that the limit lies above 5 here, although AI is
  // off.
  const [ideaSlideCount, setIdeaSlideCount] = useState(5)
  const props = { ...brief, ideaSlideCount, setIdeaSlideCount }
  const state = useBriefState(props, false)
  return (
    <BriefAdjustments
      {...{ props, state }}
      setFormat={() => {}}
      onWithoutTemplate={() => {}}
      onWithoutAi={() => {}}
    />
  )
}

test('whoever did without AI and then takes a template is not told that it costs nothing, and gets more slides', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({}))
  const screen = await render(<Adjustments />)
  // The section starts closed, so the stepper is out of reach until this click. The pattern is
  // open at its end because the summary follows the word in the same title.
  await screen.getByRole('button', { name: /^Anpassen/ }).click()
  await screen.getByRole('button', { name: 'Eine Slide mehr' }).click()
  await expect.element(screen.getByText('Fotos der Vorlage · 6 Slides', { exact: true })).toBeVisible()
})

function Brief() {
  const [state, setState] = useState({ template: null as TemplateReference | null, ideaSlideCount: 6 })
  const props = {
    ...{ ...brief, ...state, ai: true, setFormat: () => {} },
    // Builds on the last state, not on the rendered one: chooseTemplate calls this setter and the
    // one for the count in the same click, and a spread of `state` would let the second undo the
    // first.
    setTemplate: (template: TemplateReference | null) => setState((last) => ({ ...last, template })),
    setIdeaSlideCount: (ideaSlideCount: number) => setState((last) => ({ ...last, ideaSlideCount })),
  }
  return <CreationBrief {...(props as StudioEditorProps)} />
}

test('an own template brings its number of slides along, and takes it away again', async () => {
  const look = { titleOnly: true, direction: '', words: '5-10', sample: '' }
  const preview = [{ title: 'Neun Regeln', body: '', image: '', design: {} }]
  const roles = { hook: { ...look, design: {} }, body: { ...look, designs: [{}] }, cta: null }
  const own = { id: 'sf-nine', name: 'Neun Regeln', language: 'de', slideCount: 9, roles, preview }
  // One body answers all requests, so it carries the formats and the ideas together.
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ formats: [own], ideas: [] }))
  const screen = await render(<Brief />)
  await screen.getByRole('button', { name: 'Mit einer Vorlage starten …' }).click()
  await screen.getByRole('button', { name: 'Neun Regeln' }).click()
  await expect.element(screen.getByText('Fotos der Vorlage · 9 Slides', { exact: true })).toBeVisible()
  // The 6 that follows isn't remembered from before: removing an own template sets the count anew
  // from the format.
  await screen.getByRole('button', { name: 'Vorlage entfernen' }).click()
  await expect.element(screen.getByText(/· 6 Slides/).first()).toBeVisible()
})

test('the place that an idea from the phone brings along is shown where the choices were open before', async () => {
  const chooser = (scene: string) => (
    <CreatorOptionsChooser value={normalizeCreatorOptions({ scene })} onChange={() => {}} />
  )
  const screen = await render(chooser(''))
  // The chooser stays mounted here, so this checks that a changed value shows up in it; a second
  // render would only test a fresh start.
  await screen.rerender(chooser('Am See'))
  await expect.element(screen.getByRole('textbox')).toHaveValue('Am See')
})
