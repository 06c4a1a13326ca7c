import type { KeyboardEvent } from 'react'

/** The arrow keys go from tab to tab; a tab opens with Enter, because it may take a while. */
export function turnTabs(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  const current = tabs.indexOf(event.target as HTMLElement)
  if (!step || current < 0) return
  event.preventDefault()
  tabs.at((current + step) % tabs.length)?.focus()
}
