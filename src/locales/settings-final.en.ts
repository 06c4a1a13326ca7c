export default {
  // Names of the About pages
  'Info': 'Info',
  'Nutzung': 'Usage',
  'Hilfe': 'Help',
  // Version and update check
  'Aktuell': 'Up to date',
  'Build vom {v0}': 'Build from {v0}',
  'Nach Updates suchen': 'Check for updates',
  'Auf dem Mac prüfen': 'Check on Mac',
  'Öffentliche Version in Vorbereitung': 'Public version in preparation',
  'Update verfügbar': 'Update available',
  'Noch nicht geprüft': 'Not checked yet',
  // Confirmations of the AI providers section
  'Aufgabenverteilung gespeichert.': 'Task assignments saved.',
  'API-Key entfernt.': 'API key removed.',
  'Sprachspur erstellt.': 'Voice track created.',
}
