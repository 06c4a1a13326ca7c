import { isTextEntry } from '../../kit/text-entry.ts'
import { wordsOfElements } from '../../models/editor/copied-elements.ts'
import { plainText } from '../../models/slide/text-spans.ts'

/** Elements copied in the editor are words to whoever pastes them into a field, on any page. Ends with the returned function. */
export function pasteWords(): () => void {
  const pasted = (event: ClipboardEvent) => {
    if (event.defaultPrevented || !isTextEntry(event.target)) return
    const words = wordsOfElements(event.clipboardData?.getData('text/plain') ?? '')
    if (words === null) return
    event.preventDefault()
    document.execCommand('insertText', false, plainText(words))
  }
  document.addEventListener('paste', pasted)
  return () => document.removeEventListener('paste', pasted)
}
