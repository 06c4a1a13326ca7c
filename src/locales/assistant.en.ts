/** What the writing aids and the assistant say. */
export default {
  'Slide entfernen: ja': 'Remove the slide: yes',
  'Slide entfernen: nein': 'Remove the slide: no',
  'Slide {n} entfernen?': 'Remove slide {n}?',
  'Mit Rückgängig holst du sie zurück.': 'Undo brings it back.',
  'Nein, behalten': 'No, keep it',
  'Slide entfernt': 'Slide removed',
  'Die Slide bleibt.': 'The slide stays.',
  'Autopilot: nein, pausiert lassen': 'Autopilot: no, keep it paused',
  'Nein, pausiert lassen': 'No, keep it paused',
  'Die Automation bleibt pausiert.': 'The automation stays paused.',
  'Eine andere Marke ist offen.': 'Another brand is open.',
  'Die Slides haben sich inzwischen geändert. Versuch es noch einmal.': 'The slides have changed in the meantime. Try again.',
  'Unbekannte Textaktion.': 'Unknown text action.',
}
