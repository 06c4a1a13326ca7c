/** Where the first-run setup remembers that it was dealt with; not per brand. */
export const SETUP_KEY = 'radarez:setup:v1'
/** Left by an earlier welcome tour; whoever finished that is not asked again. */
export const LEGACY_TOUR_KEY = 'radarez:welcome-tour:v1'
export const OPEN_SETUP_EVENT = 'radarez:open-setup'

export type SetupStep = 'brand' | 'ai' | 'channels'

export function readStored(key: string): string {
  try {
    return localStorage.getItem(key) ?? ''
  } catch {
    return ''
  }
}

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // The setup then offers itself again next time.
  }
}

export function openSetup(step: SetupStep = 'brand'): void {
  window.dispatchEvent(new CustomEvent(OPEN_SETUP_EVENT, { detail: { step } }))
}

export function shouldAutoOpenSetup(): boolean {
  return !readStored(SETUP_KEY) && !readStored(LEGACY_TOUR_KEY)
}
