export default {
  // Colour pop-up for the selected words of a text field
  'Farbe der markierten Wörter': 'Color of the selected words',
  'Farbe entfernen': 'Remove color',
}
