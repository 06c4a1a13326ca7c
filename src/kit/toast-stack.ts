import { useSyncExternalStore } from 'react'
import type { TextValues } from '../locales/translate.ts'
import { clamp } from '../models/core/numbers.ts'

export type ToastTone = 'info' | 'ok' | 'warn' | 'error' | 'running'
export type ToastCloseReason = 'timeout' | 'overflow' | 'action' | 'close'

export interface ToastInput {
  /** Shown at most once at a time: showing it again replaces it. */
  id?: string
  /** Message, title and action label are German source texts, translated when shown. */
  message: string
  values?: TextValues
  title?: string
  /** What the message is about, in the user's words: shown as it is, also where it equals a text of ours. */
  name?: string
  tone?: ToastTone
  /** Milliseconds; Infinity keeps the toast until it is closed. */
  duration?: number
  action?: { label: string; onClick: () => void }
  /** Has nothing to say while a dialog lies over the page. */
  isOfPage?: boolean
  onDismiss?: (reason: ToastCloseReason) => void
}

export interface Toast extends ToastInput {
  id: string
  tone: ToastTone
  duration: number
  /** New for every showing, also of the same id. */
  token: number
  createdAt: number
}

const mostToasts = 3

let toasts: readonly Toast[] = []
let counter = 0
const listeners = new Set<() => void>()

/** Shows a short notice at the bottom of the window. */
export function showToast(input: string | ToastInput): string | undefined {
  const wish = typeof input === 'string' ? { message: input } : input
  if (!wish.message) return undefined
  const toast: Toast = {
    ...wish,
    id: wish.id ?? `toast-${++counter}`,
    tone: wish.tone ?? 'info',
    duration: wish.duration ?? toastDuration(`${wish.message} ${wish.title ?? ''}`),
    token: ++counter,
    createdAt: Date.now(),
  }
  const others = toasts.filter(({ id }) => id !== toast.id)
  const pushedOut = others.slice(0, Math.max(0, others.length + 1 - mostToasts))
  toasts = [...others.slice(pushedOut.length), toast]
  for (const old of pushedOut) old.onDismiss?.('overflow')
  tellListeners()
  return toast.id
}

export function closeToast(id: string, reason: ToastCloseReason = 'close'): void {
  const toast = toasts.find((candidate) => candidate.id === id)
  if (!toast) return
  toasts = toasts.filter((candidate) => candidate !== toast)
  tellListeners()
  toast.onDismiss?.(reason)
}

/** The notice stays, but there is nothing more to do about it here. */
export function dropToastAction(id: string): void {
  toasts = toasts.map((toast) => (toast.id === id ? { ...toast, action: undefined } : toast))
  tellListeners()
}

/** Long enough to read the text: 5 to 15 seconds. */
export function toastDuration(text: string): number {
  return Math.round(clamp(3500 + 55 * text.trim().length, 5000, 15_000))
}

/** The toasts on screen, the oldest first. */
export function useToastStack(isBehindDialog: boolean): readonly Toast[] {
  const all = useSyncExternalStore(subscribe, () => toasts)
  return isBehindDialog ? all.filter(({ isOfPage }) => !isOfPage) : all
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function tellListeners(): void {
  for (const listener of listeners) listener()
}
