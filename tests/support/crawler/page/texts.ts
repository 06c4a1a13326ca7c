import { clean, isSeen } from './names.ts'

const SAID = ['aria-label', 'title', 'placeholder', 'alt']

/** Said in another language on purpose, such as the name of a language. */
const isForeign = (element: Element): boolean =>
  element.closest('[lang]')?.getAttribute('lang') !== document.documentElement.lang

/** Every text on the screen once, without data and technical details that are shown as such, and what a screen reader adds. */
export function visibleTexts(): string[] {
  const texts = new Set<string>()
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const text = clean(node.nodeValue)
    const parent = node.parentElement
    if (text.length < 2 || !parent || parent.closest('script, style, pre, textarea, .result-details > div'))
      continue
    if (isSeen(parent) && !isForeign(parent)) texts.add(text)
  }
  for (const element of document.querySelectorAll(SAID.map((name) => `[${name}]`).join())) {
    if (!isSeen(element) || isForeign(element)) continue
    for (const name of SAID) texts.add(clean(element.getAttribute(name)))
  }
  texts.delete('')
  return [...texts]
}
