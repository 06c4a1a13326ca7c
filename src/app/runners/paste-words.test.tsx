import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import { RichTextField } from '../../screens/studio/canvas/RichTextField.tsx'
import { pasteWords } from './paste-words.ts'

let end: () => void
beforeEach(() => {
  end = pasteWords()
})
afterEach(() => end())

/** Answers whether the browser may paste it itself. */
function paste(field: HTMLElement, words: string): boolean {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', words)
  return field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
}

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
  field.focus()
  if (field instanceof HTMLTextAreaElement) field.setSelectionRange(5, 5)
  else document.getSelection()?.collapse(field.querySelector('span') ?? field, 1)
  paste(field, '\r\nEich')
  const notice = screen.getByText(new RegExp(`nur ${most} Zeichen`))
  expect(notice.elements()).toHaveLength(0)
  paste(field, ' aus Eiche')
  await expect.element(notice).toBeVisible()
})

test('whoever writes in a text that came longer than people may write one loses no other words of it', async () => {
  const onChange = vi.fn()
  const value = 'Tea with milk'
  const screen = await render(<RichTextField label="Text" maxLength={8} value={value} onChange={onChange} />)
  const field = screen.getByLabelText('Text').element() as HTMLElement
  field.focus()
  const words = field.querySelector('span')?.firstChild ?? field.firstChild!
  document.getSelection()?.setBaseAndExtent(words, 9, words, 13)
  paste(field, 'mint')
  expect(onChange).toHaveBeenLastCalledWith('Tea with mint')
  // As an accent that is composed, or a word that a phone writes.
  field.dispatchEvent(new CompositionEvent('compositionstart'))
  field.textContent = 'Tea with minté'
  document.getSelection()?.collapse(field.firstChild, 14)
  field.dispatchEvent(new CompositionEvent('compositionend'))
  await expect.poll(() => field.textContent).toBe('Tea with mint')
})

test('accents and line breaks that other programs write in ways of their own, and hidden hyphens, end no word', async () => {
  const screen = await render(<textarea aria-label="Text" defaultValue="Tea " />)
  const field = screen.getByLabelText('Text').element() as HTMLTextAreaElement
  field.focus()
  field.setSelectionRange(4, 4)
  paste(field, '#Früh\u00adstück'.normalize('NFD'))
  expect(field.value).toBe('Tea #Frühstück')
  field.select()
  paste(field, 'From\vslides\u2028or a letter')
  expect(field.value).toBe('From\nslides\nor a letter')
  // Exported data of many posts would hold up the page for minutes.
  expect(paste(field, 'Frühstück\n'.normalize('NFD').repeat(2000))).toBe(true)
})
