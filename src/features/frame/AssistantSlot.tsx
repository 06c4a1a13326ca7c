import { useEffect, useRef, useSyncExternalStore } from 'react'

// Places where the assistant's button can sit. The frame has two, and screens without its top bar their own.

const slots = new Set<HTMLElement>()
const listeners = new Set<() => void>()
/** Looked up when something changes: each look makes the browser lay out the page. */
let visible: HTMLElement | undefined

function tellListeners(): void {
  visible = [...slots].find((slot) => slot.isConnected && slot.getClientRects().length > 0)
  for (const listener of [...listeners]) listener()
}

export function AssistantSlot({ className = '' }: { className?: string }) {
  const element = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const slot = element.current
    if (!slot) return
    slots.add(slot)
    tellListeners()
    return () => {
      slots.delete(slot)
      tellListeners()
    }
  }, [])
  return <span ref={element} className={`ag-slot ${className}`.trim()} data-assistant-slot="" />
}

/** The first slot that is visible now. */
export function useAssistantSlot(): HTMLElement | undefined {
  return useSyncExternalStore(subscribe, visibleSlot)
}

const visibleSlot = () => visible

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  window.addEventListener('resize', tellListeners)
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) window.removeEventListener('resize', tellListeners)
  }
}
