import { useSyncExternalStore } from 'react'
import { type Layer, pushLayer } from './floating/layer-stack.ts'

interface OpenDialog extends Layer {
  host: HTMLElement
  /** Asks the dialog to close, as Escape does. False when its person goes on with it. */
  leave: () => Promise<boolean>
  /** Something typed would go with it. */
  isDirty?: boolean
}

/** The open dialogs, the topmost last. */
const dialogs: OpenDialog[] = []
const listeners = new Set<() => void>()
/** What stood in the page before the first dialog opened. */
const inertBefore = new Map<HTMLElement, boolean>()
let overflowBefore = ''
let paddingBefore = ''

/** Puts a dialog on top: everything behind it becomes inert and the page stops scrolling. */
export function enterModalStack(host: HTMLElement, leave: OpenDialog['leave']): () => void {
  if (dialogs.length === 0) {
    const { style } = document.body
    overflowBefore = style.overflow
    paddingBefore = style.paddingRight
    // The page stays where it is: it would else move into the place of its scrollbar.
    const scrollbar = innerWidth - document.documentElement.clientWidth
    if (scrollbar > 0) style.paddingRight = `${scrollbar}px`
    style.overflow = 'hidden'
  }
  const dialog = { host, leave }
  dialogs.push(dialog)
  const leaveLayers = pushLayer(dialog)
  changed()
  return () => {
    leaveLayers()
    dialogs.splice(dialogs.indexOf(dialog), 1)
    changed()
  }
}

function changed(): void {
  if (dialogs.length > 0) quietBackground()
  else restoreBackground()
  for (const listener of listeners) listener()
}

function quietBackground(): void {
  for (const element of document.body.children) {
    if (!(element instanceof HTMLElement)) continue
    if (!inertBefore.has(element)) inertBefore.set(element, element.inert)
    // Toasts, the busy sign and the like stay usable above a dialog.
    if (!element.hasAttribute('data-modal-exempt')) element.inert = element !== dialogs.at(-1)?.host
  }
}

function restoreBackground(): void {
  for (const [element, inert] of inertBefore) element.inert = inert
  inertBefore.clear()
  document.body.style.overflow = overflowBefore
  document.body.style.paddingRight = paddingBefore
}

export function noteDirtyDialog(host: HTMLElement, isDirty: boolean): void {
  const dialog = dialogs.find((open) => open.host === host)
  if (!dialog) return
  dialog.isDirty = isDirty
  for (const listener of listeners) listener()
}

/** Whether something typed into a dialog would be lost with the page. */
export const hasDirtyDialog = (): boolean => dialogs.some(({ isDirty }) => isDirty)

export function isTopModal(host: HTMLElement): boolean {
  return dialogs.at(-1)?.host === host
}

/** Asks for a guide over the open dialog, which stays: the detail is { guide: string | null }. */
export const HELP_OVER_DIALOG = 'radarez:help-over-dialog'

/** Whether a dialog is open. All that may lie over the page is known to the layer stack. */
export function isModalOpen(): boolean {
  return dialogs.length > 0
}

/** Closes the topmost dialog, unless its person goes on with it, or it can't be closed now. True when none is open. */
export async function closeTopDialog(): Promise<boolean> {
  const dialog = dialogs.at(-1)
  return !dialog || ((await dialog.leave()) && !dialogs.includes(dialog))
}

/** Whoever leads elsewhere waits for this: every open dialog closes as by Escape. False when one stays. */
export async function closeDialogs(): Promise<boolean> {
  while (dialogs.length > 0) if (!(await closeTopDialog())) return false
  return true
}

export function useModalOpen(): boolean {
  return useSyncExternalStore(subscribeModals, isModalOpen)
}

export function subscribeModals(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
