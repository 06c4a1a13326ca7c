export default {
  // Text design and rotation
  'Textdesign auf alle Slides': 'Apply text design to all slides',
  'Auf alle Slides': 'Apply to all slides',
  'Textdesign auf alle Slides übertragen · mit ⌘Z rückgängig': 'Text design applied to all slides · ⌘Z to undo',
  'Gerade verschieben': 'Move in a straight line',
  'In 15°-Schritten drehen': 'Rotate in 15° steps',
  'Drehen': 'Rotate',
}
