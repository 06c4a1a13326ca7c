import { clean, describe, isSeen, nameOf } from './names.ts'

const LAYERS =
  '.modal, .ds3-popover, .ds3-menu, .sheet, [role=dialog], [role=alertdialog], [role=menu], [role=listbox], dialog[open]'
// Lists that belong to the page, and what is just going away.
const NO_LAYERS = 'main [role=listbox], [data-state=closed], [data-closing]'

const isQuestion = (element: Element): boolean => element.matches('.modal [role=alertdialog]')

function outermost(): Element[] {
  const all = [...document.querySelectorAll(LAYERS)].filter(
    (element) => isSeen(element) && !element.closest(NO_LAYERS),
  )
  // A dialog may ask a question over itself.
  return all.filter(
    (element) => isQuestion(element) || !all.some((other) => other !== element && other.contains(element)),
  )
}

/** The one that was opened last. */
export const topLayer = (): Element | undefined => outermost().at(-1)

/** The dialogs, menus and popovers that lie over the page, the outermost of each, with their names. */
export function findLayers(): { element: Element; name: string }[] {
  return outermost().map((element) => {
    const isModal = element.matches('.modal, [aria-modal=true], dialog')
    const kind = isQuestion(element) ? 'question' : isModal ? 'modal' : 'popover'
    const title = clean(element.querySelector('h1, h2, h3')?.textContent)
    return { element, name: `${kind}: ${nameOf(element) || title || describe(element)}` }
  })
}

export const openLayers = (): string[] => findLayers().map(({ name }) => name)
