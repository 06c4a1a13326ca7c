/** What the writing aids and the assistant say. */
export default {
  'Slide entfernen: ja': 'Remove the slide: yes',
  'Slide entfernen: nein': 'Remove the slide: no',
  'Slide {n} entfernen?': 'Remove slide {n}?',
  'Mit Rückgängig holst du sie zurück.': 'Undo brings it back.',
  'Slide entfernt': 'Slide removed',
  'Die Slide bleibt.': 'The slide stays.',
  'Unbekannte Textaktion.': 'Unknown text action.',
}
