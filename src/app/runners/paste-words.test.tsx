import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import { pasteWords } from './paste-words.ts'

test('whoever pastes more than a field takes hears that the end is missing', async () => {
  const end = pasteWords()
  const screen = await render(
    <>
      <textarea aria-label="Idee" maxLength={10} defaultValue="Küche" />
      <ToastHost />
    </>,
  )
  const field = screen.getByLabelText('Idee').element() as HTMLTextAreaElement
  const paste = (text: string) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }
  field.setSelectionRange(5, 5)
  paste('\r\nEich')
  const notice = screen.getByText(/nur 10 Zeichen/)
  expect(notice.elements()).toHaveLength(0)
  paste(' aus Eiche')
  await expect.element(notice).toBeVisible()
  end()
})
