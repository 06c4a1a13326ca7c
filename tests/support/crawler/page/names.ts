export const clean = (text: unknown): string =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()

export const isSeen = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && element.getClientRects().length > 0

/** Tag and first class: enough to find the element in the code. */
export function describe(node: Node | null): string {
  const element = node instanceof Element ? node : node?.parentElement
  if (!element) return '?'
  return `${element.tagName.toLowerCase()}.${clean(element.getAttribute('class')).split(' ')[0]}`
}

export const BOXES =
  '[role=dialog], [role=alertdialog], dialog, [role=menu], [role=listbox], .ds3-popover, .sheet, [role=toolbar], [role=tablist], [role=radiogroup], [role=group], section, nav, aside, form, main, header, footer'

const labelsOf = (element: Element): readonly HTMLLabelElement[] => [
  ...((element as HTMLInputElement).labels ?? []),
]

/** What a screen reader would call it, nearly: boxes aren't named by what lies in them. */
export function nameOf(element: Element): string {
  const by = element.getAttribute('aria-labelledby')
  if (by) {
    return clean(
      by
        .split(/\s+/)
        .map((id) => document.getElementById(id)?.textContent)
        .join(' '),
    )
  }
  const label =
    clean(element.getAttribute('aria-label')) ||
    clean(
      labelsOf(element)
        .map(({ textContent }) => textContent)
        .join(' '),
    )
  if (label) return label
  if (!element.matches(`${BOXES}, select, textarea, [contenteditable]`)) {
    const inner = element.querySelector('img[alt]:not([alt=""]), svg title, [aria-label]')
    const text =
      clean(element.textContent) ||
      clean(inner?.getAttribute('alt') ?? inner?.getAttribute('aria-label') ?? inner?.textContent)
    if (text) return text
  }
  return clean(element.getAttribute('title') || element.getAttribute('placeholder'))
}
