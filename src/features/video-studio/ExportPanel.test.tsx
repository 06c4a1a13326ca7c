import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import { ExportPanel } from './ExportPanel.tsx'

const nothing = () => {}

test('no video is made while a picture of it is still being made', async () => {
  const waiting = aSlide({ imagePending: 'creation:1' })
  const panel = (project = aVideo([{}, {}])) => (
    <ExportPanel
      run={{ phase: 'idle' }}
      project={project}
      look={{ slides: [aSlide(), waiting, aSlide()], theme: '', brand: '', image: '', language: 'de' }}
      isMusicReady
      onChange={nothing}
      onStart={nothing}
      onCancel={nothing}
      onLost={nothing}
    />
  )
  const start = page.getByRole('button', { name: 'Export starten' })
  const { rerender } = await render(panel())
  await expect.element(page.getByText('Slide 2: Bild fehlt.')).toBeVisible()
  await expect.element(start).toBeDisabled()
  // Its slide was taken out of the film.
  await rerender(panel(aVideo([{}, { slideIndex: 2 }])))
  await expect.element(start).toBeEnabled()
})
