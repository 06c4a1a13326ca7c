import { afterEach, beforeEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import { RichTextField } from '../../screens/studio/canvas/RichTextField.tsx'
import { pasteWords } from './paste-words.ts'

let end: () => void
beforeEach(() => {
  end = pasteWords()
})
afterEach(() => end())

test.each([
  ['a field', 10, <textarea key="field" aria-label="Text" maxLength={10} defaultValue="Küche" />],
  [
    'a slide',
    11,
    <RichTextField key="slide" label="Text" maxLength={11} value="Küche" onChange={() => {}} />,
  ],
])('whoever pastes more than the text of %s takes hears that the end is missing', async (_, most, text) => {
  const screen = await render(
    <>
      {text}
      <ToastHost />
    </>,
  )
  const field = screen.getByLabelText('Text').element() as HTMLElement
  const paste = (words: string) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', words)
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }
  field.focus()
  if (field instanceof HTMLTextAreaElement) field.setSelectionRange(5, 5)
  else document.getSelection()?.collapse(field.querySelector('span') ?? field, 1)
  paste('\r\nEich')
  const notice = screen.getByText(new RegExp(`nur ${most} Zeichen`))
  expect(notice.elements()).toHaveLength(0)
  paste(' aus Eiche')
  await expect.element(notice).toBeVisible()
})
