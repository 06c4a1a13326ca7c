import type { KeyboardEvent } from 'react'

const steps: Readonly<Record<string, number>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
  Home: Number.NEGATIVE_INFINITY,
  End: Number.POSITIVE_INFINITY,
}

/** For the element around a row of choices: the arrow keys choose as they move, and stop at the ends. */
export function radioGroupKeys(event: KeyboardEvent<HTMLElement>): void {
  const step = steps[event.key]
  if (step === undefined) return
  const found = event.currentTarget.querySelectorAll<HTMLButtonElement | HTMLInputElement>(
    '[role="radio"], input[type="radio"]',
  )
  const choices: HTMLElement[] = [...found].filter(({ disabled }) => !disabled)
  const at = choices.indexOf(document.activeElement as HTMLElement)
  if (at < 0) return
  event.preventDefault()
  const target = choices[Math.max(0, Math.min(at + step, choices.length - 1))]
  if (!target || target === choices[at]) return
  target.focus()
  target.click()
}
