export default {
  // The TikTok look of a text
  'TikTok-Look': 'TikTok look',
  'TikTok-Look: {name}': 'TikTok look: {name}',
  'Diese Slide': 'This slide',
  'Alle Slides': 'All slides',
  'Boxfarbe': 'Box color',
  'Boxfarbe {color}': 'Box color {color}',
  // The style card of the create flow
  'Wie echter TikTok-Text: weiß mit schwarzer Kontur': 'Like real TikTok text: white with a black outline',
  'POV: du hast es geschafft': 'POV: you made it',
  // Validation message of the local service
  'Ungültige Textboxfarbe.': 'Invalid text box color.',
}
