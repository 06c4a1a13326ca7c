/** What the writing aids and the assistant say. */
export default {
  'Unbekannte Textaktion.': 'Unknown text action.',
}
