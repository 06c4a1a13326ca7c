import { tellCutOff } from '../../kit/cut-off.ts'
import { isTextEntry } from '../../kit/text-entry.ts'
import { withShownLineBreaks } from '../../models/core/text.ts'
import { wordsOfElements } from '../../models/editor/copied-elements.ts'
import { plainText } from '../../models/slide/text-spans.ts'

/** No post has so many letters. Chromium takes minutes to insert thousands of lines, other than by its own pasting. */
const MOST_JOINED = 10_000

/**
 * What is pasted into a field, on any page. Elements copied in the editor are words there. PDFs and names of files bring
 * their accents as letters of their own, and websites hide hyphens in long words: platforms would end a hashtag there.
 * Whoever pastes more than a field takes hears that it is cut off. Ends with the returned function.
 */
export function pasteWords(): () => void {
  const pasted = (event: ClipboardEvent) => {
    if (event.defaultPrevented || !isTextEntry(event.target)) return
    const text = event.clipboardData?.getData('text/plain') ?? ''
    const words = wordsOfElements(text)
    const joined =
      text.length > MOST_JOINED ? text : withShownLineBreaks(text).normalize().replaceAll('\u00ad', '')
    const own = words === null ? joined : plainText(words)
    tellWhatIsCut(event.target, own)
    if (own === text) return
    event.preventDefault()
    document.execCommand('insertText', false, own)
  }
  document.addEventListener('paste', pasted)
  return () => document.removeEventListener('paste', pasted)
}

function tellWhatIsCut(field: EventTarget | null, text: string): void {
  const isArea = field instanceof HTMLTextAreaElement
  if (!isArea && !(field instanceof HTMLInputElement)) return
  const { value, maxLength, selectionStart, selectionEnd } = field
  const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0))
  // As browsers count it.
  const { length } = text.replace(isArea ? /\r(?=\n)/g : /[\r\n]/g, '')
  if (maxLength >= 0 && kept + length > maxLength) tellCutOff(maxLength)
}
