// What all commands inside a page look at elements with.

export const CONTROLS = 'button, [role="button"], a, [role="tab"]'
export const BUTTONS = 'button,[role="button"]'

export function collapse(value: unknown): string {
  return String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
}

/** What a person can read of the element. */
export function renderedText(element: Element | null | undefined): string {
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
  return (element as HTMLElement | null | undefined)?.innerText ?? element?.textContent ?? ''
}

export function textOf(element: Element | null | undefined): string {
  return collapse(renderedText(element))
}

/** What a page itself says beside a caption, none of whose words may ever read as a notice. */
export function withoutCaption(text: string, caption: string): string {
  return caption.length > 8 ? collapse(text.replaceAll(caption, ' ')) : text
}

export function bodyText(): string {
  return renderedText(document.body)
}

export function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  const { visibility, display } = getComputedStyle(element)
  return width > 0 && height > 0 && visibility !== 'hidden' && display !== 'none'
}

export function visibleAll(selector: string, scope: ParentNode = document): HTMLElement[] {
  return [...scope.querySelectorAll<HTMLElement>(selector)].filter(isVisible)
}

export function isEnabled(element: Element): boolean {
  return !(element as HTMLButtonElement).disabled && element.getAttribute('aria-disabled') !== 'true'
}

export function labelOf(element: Element): string {
  return element.getAttribute('aria-label') ?? ''
}

/** Where a link leads. Pages also have some without an address, and drawn ones whose address is no text. */
export function addressOf(link: Element): URL | undefined {
  const { href } = link as HTMLAnchorElement
  return typeof href === 'string' && URL.canParse(href) ? new URL(href) : undefined
}

/** The addresses of all these links that have one. */
export function addressesOf(links: readonly Element[]): string[] {
  return links.flatMap((link) => addressOf(link)?.href ?? [])
}

export function hasLabel(element: Element, labels: readonly string[]): boolean {
  return labels.includes(textOf(element)) || labels.includes(labelOf(element))
}

/** A label often sits on a wrapper and on the element inside it; only the inner one counts. */
export function innermost<Found extends Element>(elements: readonly Found[]): Found[] {
  return elements.filter((element) => !elements.some((other) => other !== element && element.contains(other)))
}

const composerParts = 'input[type="file"],[contenteditable="true"],textarea'

export const isComposer = (dialog: HTMLElement): boolean =>
  dialog.querySelector(composerParts) !== null ||
  visibleAll(BUTTONS, dialog).some((button) => hasLabel(button, ['Next', 'Weiter']))

/** The composer's, where there are several: Instagram also asks in one whether it may send notifications. */
export function firstDialog(): HTMLElement | null {
  const dialogs = [...document.querySelectorAll<HTMLElement>('[role="dialog"]')]
  return dialogs.find(isComposer) ?? dialogs.find(isVisible) ?? dialogs[0] ?? null
}

/** The element's ancestors, from its parent up, at most so many and never the body. */
export function ancestors(element: Element, count: number): HTMLElement[] {
  const found: HTMLElement[] = []
  let next = element.parentElement
  while (next && next !== document.body && found.length < count) {
    found.push(next)
    next = next.parentElement
  }
  return found
}

/** Scrolls the element to the middle, where a pointer can reach it. */
export function centerOf(element: Element): { x: number; y: number } {
  element.scrollIntoView({ block: 'center', inline: 'center' })
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: Math.round(left + width / 2), y: Math.round(top + height / 2) }
}

export function isOnTop(element: Element, { x, y }: { x: number; y: number }): boolean {
  const top = document.elementFromPoint(x, y)
  return top !== null && element.contains(top)
}

export async function sha256Of(data: ArrayBuffer): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', data)
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
