/** German; translated where they are shown. */
const MOOD_LABELS: Readonly<Record<string, string>> = {
  peaceful: 'Ruhig',
  warm: 'Warm',
  emotional: 'Emotional',
  hopeful: 'Hoffnungsvoll',
  uplifting: 'Motivierend',
  energetic: 'Energisch',
  playful: 'Verspielt',
  epic: 'Episch',
  cinematic: 'Filmisch',
  chill: 'Chill',
}

/**
 * A mood without a label is shown as it came.
 */
export const moodLabel = (mood: string): string => MOOD_LABELS[mood] ?? mood

export function licenseLabel(license: string): string {
  // Versions are dropped by comparing the beginning: "CC BY 4.0" becomes "CC BY". Licenses that
  // match nothing here stay as they are.
  if (license.startsWith('CC0')) return 'CC0'
  if (license.startsWith('CC BY')) return 'CC BY'
  return license === 'Public Domain' ? 'Gemeinfrei' : license
}

/** The browser's own words for a missing connection help nobody. */
export function musicErrorText(message: string): string {
  // Browsers word a failed fetch differently, hence three patterns, in any case. Other messages
  // pass through unchanged.
  return /failed to fetch|networkerror|load failed/i.test(message)
    ? 'Musik ist gerade nicht erreichbar. Dein Video funktioniert auch ohne Musik.'
    : message
}
