import { SAFE_ZONE_PLATFORMS } from '../../models/slide/safe-zones.ts'
import type { SafeZoneChoice } from './editor-state.ts'

const STORAGE_KEY = 'radarez:editor-safe-zone'

/** Whose controls are shown over the slide; kept for the life of the window. */
export function readSafeZone(): SafeZoneChoice {
  try {
    const stored = sessionStorage.getItem(STORAGE_KEY)
    return SAFE_ZONE_PLATFORMS.find((platform) => platform === stored) ?? 'off'
  } catch {
    return 'off'
  }
}

export function saveSafeZone(choice: SafeZoneChoice): void {
  try {
    sessionStorage.setItem(STORAGE_KEY, choice)
  } catch {
    // The choice then ends with the editor.
  }
}
