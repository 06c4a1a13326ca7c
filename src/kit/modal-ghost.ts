import { prefersReducedMotion } from './floating/media-queries.ts'

const exitMs = 170
const marginMs = 40

/**
 * A dialog leaves the page at once; a lifeless copy of it fades out in its place.
 * Taken while the dialog is still there, shown by calling what comes back.
 */
export function captureGhost(host: HTMLElement): (() => void) | undefined {
  const shade = host.firstElementChild
  if (!shade?.isConnected || prefersReducedMotion()) return
  const copy = shade.cloneNode(true) as HTMLElement
  const originals = [shade, ...shade.querySelectorAll('*')]
  const copies = [copy, ...copy.querySelectorAll('*')]
  const scrolled = new Map<Element, { left: number; top: number }>()

  originals.forEach((original, index) => {
    const twin = copies[index]
    if (!twin) return
    if (original.scrollTop || original.scrollLeft) {
      scrolled.set(twin, { left: original.scrollLeft, top: original.scrollTop })
    }
    copyContent(original, twin)
  })

  return () => {
    const ghost = document.createElement('div')
    ghost.className = `${host.className} ds3-modal-ghost`
    ghost.setAttribute('aria-hidden', 'true')
    ghost.setAttribute('data-modal-exempt', '')
    ghost.inert = true
    copy.dataset.state = 'closed'
    ghost.append(copy)
    document.body.append(ghost)
    for (const [element, { left, top }] of scrolled) element.scrollTo({ left, top, behavior: 'instant' })
    setTimeout(() => ghost.remove(), exitMs + marginMs)
  }
}

/** A cloned element has its first value and an empty canvas: give it what the user saw. */
function copyContent(original: Element, twin: Element): void {
  if (original instanceof HTMLCanvasElement && twin instanceof HTMLCanvasElement) {
    if (original.width && original.height) twin.getContext('2d')?.drawImage(original, 0, 0)
  } else if (original instanceof HTMLInputElement && twin instanceof HTMLInputElement) {
    twin.checked = original.checked
    if (original.type !== 'file') twin.value = original.value
    // The copy must not take the choice away from the living group of the same name.
    twin.removeAttribute('name')
  } else if (
    (original instanceof HTMLTextAreaElement && twin instanceof HTMLTextAreaElement) ||
    (original instanceof HTMLSelectElement && twin instanceof HTMLSelectElement)
  ) {
    twin.value = original.value
  }
}
