import { useSyncExternalStore } from 'react'

/** The hosts of the open dialogs, the topmost last. */
const hosts: HTMLElement[] = []
const listeners = new Set<() => void>()
/** What stood in the page before the first dialog opened. */
const inertBefore = new Map<HTMLElement, boolean>()
let overflowBefore = ''

/** Puts a dialog on top: everything behind it becomes inert and the page stops scrolling. */
export function enterModalStack(host: HTMLElement): () => void {
  if (hosts.length === 0) {
    overflowBefore = document.body.style.overflow
    document.body.style.overflow = 'hidden'
  }
  hosts.push(host)
  changed()
  return () => {
    hosts.splice(hosts.indexOf(host), 1)
    changed()
  }
}

function changed(): void {
  if (hosts.length > 0) quietBackground()
  else restoreBackground()
  for (const listener of listeners) listener()
}

function quietBackground(): void {
  for (const element of document.body.children) {
    if (!(element instanceof HTMLElement)) continue
    if (!inertBefore.has(element)) inertBefore.set(element, element.inert)
    // Toasts, the busy sign and the like stay usable above a dialog.
    if (!element.hasAttribute('data-modal-exempt')) element.inert = element !== hosts.at(-1)
  }
}

function restoreBackground(): void {
  for (const [element, inert] of inertBefore) element.inert = inert
  inertBefore.clear()
  document.body.style.overflow = overflowBefore
}

export function isTopModal(host: HTMLElement): boolean {
  return hosts.at(-1) === host
}

/** Whether a dialog is open. Popovers, sheets and the assistant's panel are none. */
export function isModalOpen(): boolean {
  return hosts.length > 0
}

export function useModalOpen(): boolean {
  return useSyncExternalStore(subscribeModals, isModalOpen)
}

/** Called whenever a dialog has opened or closed. */
export function subscribeModals(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
