export default {
  'Unbekannte YouTube-Kontoaktion.': 'Unknown YouTube account action.',
  'YouTube bestätigt unbekannte statt {v0} Sichtbarkeit.': 'YouTube reports an unknown visibility instead of {v0}.',
}
