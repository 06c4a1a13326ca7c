import { useEffect, useRef, useSyncExternalStore } from 'react'

// Places where the assistant's button can sit. The frame has two, and screens without its top bar their own.

const slots = new Set<HTMLElement>()
const listeners = new Set<() => void>()

function tellListeners(): void {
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

function visibleSlot(): HTMLElement | undefined {
  return [...slots].find((slot) => slot.isConnected && slot.getClientRects().length > 0)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  window.addEventListener('resize', listener)
  return () => {
    listeners.delete(listener)
    window.removeEventListener('resize', listener)
  }
}
