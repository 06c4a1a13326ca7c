import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useEditorShortcuts } from './editor-shortcuts.ts'

const done: string[] = []

function Panel() {
  useEditorShortcuts({
    enabled: true,
    native: false,
    hasSelection: true,
    onCommand: ({ command }) => done.push(command) > 0,
    onClipboard: () => false,
  })
  return <input type="range" />
}

test('whoever has moved a slider goes on with the keys of the slide; only the arrows are the slider’s', async () => {
  await render(<Panel />)
  await page.getByRole('slider').click()
  await userEvent.keyboard('{ArrowLeft}{Control>}z{/Control}{Delete}')
  expect(done).toEqual(['undo', 'delete'])
})
