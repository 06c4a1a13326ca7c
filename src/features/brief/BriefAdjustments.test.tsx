import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import type { StudioEditorProps } from '../frame/screen-props.ts'
import { BriefAdjustments } from './BriefAdjustments.tsx'
import { useBriefState } from './brief-state.ts'

const brief = {
  ...{ topic: 'Brot backen', format: '', slides: [], source: null, hookStyle: null },
  ...{ ai: false, generateImages: false, creatorOptions: normalizeCreatorOptions({}) },
  template: { kind: 'starter', id: 'money-habits' },
  brand: { brand: 'Brot', language: 'de' },
} as unknown as StudioEditorProps

function Adjustments() {
  const [ideaSlideCount, setIdeaSlideCount] = useState(5)
  const props = { ...brief, ideaSlideCount, setIdeaSlideCount }
  const state = useBriefState(props, false)
  return <BriefAdjustments {...{ props, state }} setFormat={() => {}} onWithoutAi={() => {}} />
}

test('whoever did without AI and then takes a template is not told that it costs nothing, and gets more slides', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({}))
  const screen = await render(<Adjustments />)
  await screen.getByRole('button', { name: /^Anpassen/ }).click()
  await screen.getByRole('button', { name: 'Eine Slide mehr' }).click()
  await expect.element(screen.getByText('Fotos der Vorlage · 6 Slides', { exact: true })).toBeVisible()
})
