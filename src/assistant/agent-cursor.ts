import './agent-cursor.css'
import { prefersReducedMotion } from '../kit/floating/media-queries.ts'

// A pointer that glides to what the assistant is using, so that one sees where it acts.

type Target = Element | string | null | undefined

const HIDE_AFTER_MS = 1800
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

let cursor: HTMLElement | undefined
let hideTimer: ReturnType<typeof setTimeout> | undefined
let last: { x: number; y: number } | undefined

/** The first target that can be seen. */
export function firstVisible(targets: Target | readonly Target[]): HTMLElement | null {
  for (const target of [targets].flat()) {
    const found =
      typeof target === 'string' ? document.querySelectorAll(target) : target ? [target as Element] : []
    for (const element of found) {
      const { width, height, top, bottom } = element.getBoundingClientRect()
      const isInView = width > 2 && height > 2 && bottom > 0 && top < innerHeight
      if (isInView && element instanceof HTMLElement) return element
    }
  }
  return null
}

const plain = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim().toLowerCase()

/** The control with one of these names. */
export function findByLabel(labels: readonly string[]): HTMLElement | null {
  const wanted = labels.map(plain).filter(Boolean)
  const controls = [...document.querySelectorAll('button, a, [role="button"], [role="tab"]')]
  return firstVisible(
    controls.filter((control) => {
      const name = plain(control.getAttribute('aria-label') || control.textContent)
      return wanted.some((label) => name.startsWith(label))
    }),
  )
}

/** False when there is nothing to show. */
export async function moveAgentCursor(
  targets: Target | readonly Target[],
  { tap = true }: { tap?: boolean } = {},
): Promise<boolean> {
  const target = firstVisible(targets)
  // In a window that nobody sees, each pause would take a second or more.
  if (!target || document.hidden) return false
  clearTimeout(hideTimer)
  const calm = prefersReducedMotion()
  target.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: calm ? 'instant' : 'smooth' })
  if (!calm) await sleep(120)

  const box = target.getBoundingClientRect()
  const x = Math.round(box.left + Math.min(box.width / 2, 60))
  const y = Math.round(box.top + box.height * 0.55)
  const from = last ?? { x: innerWidth - 60, y: innerHeight - 60 }
  const travelMs = calm ? 0 : Math.min(650, 220 + 0.45 * Math.hypot(x - from.x, y - from.y))
  const pointer = cursorElement()
  if (!last) place(pointer, from)
  // The start must be drawn before the journey begins.
  pointer.getBoundingClientRect()
  pointer.style.transitionDuration = `${travelMs}ms`
  pointer.classList.add('is-visible')
  place(pointer, { x, y })
  last = { x, y }
  await sleep(travelMs + 40)

  if (tap) {
    pointer.classList.remove('is-tapping')
    pointer.getBoundingClientRect()
    pointer.classList.add('is-tapping')
    target.classList.add('agent-touched')
    setTimeout(() => target.classList.remove('agent-touched'), 900)
    if (!calm) await sleep(180)
  }
  hideTimer = setTimeout(() => pointer.classList.remove('is-visible'), HIDE_AFTER_MS)
  return true
}

function place(pointer: HTMLElement, { x, y }: { x: number; y: number }): void {
  pointer.style.translate = `${x}px ${y}px`
}

function cursorElement(): HTMLElement {
  if (cursor?.isConnected) return cursor
  cursor = document.createElement('div')
  cursor.className = 'agent-cursor'
  cursor.setAttribute('aria-hidden', 'true')
  // It also points at what an open dialog holds.
  cursor.setAttribute('data-modal-exempt', '')
  cursor.innerHTML =
    '<svg width="26" height="26" viewBox="0 0 26 26"><path d="M5 3l15 9-7 2-3 7z" /></svg><span></span>'
  document.body.append(cursor)
  return cursor
}

/** The names of the rail's entries in both languages. */
const PAGE_LABELS: Readonly<Record<string, readonly string[]>> = {
  workspace: ['Start', 'Home'],
  discover: ['Entdecken', 'Discover'],
  resources: ['Vorlagen', 'Templates'],
  library: ['Beiträge', 'Posts'],
  plan: ['Planen', 'Plan'],
  automations: ['Automationen', 'Automations'],
  results: ['Ergebnisse', 'Results'],
  settings: ['Einstellungen', 'Settings'],
}

export async function cursorToPage(page: string): Promise<void> {
  await moveAgentCursor(findByLabel(PAGE_LABELS[page] ?? []))
}
