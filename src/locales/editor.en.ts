export default {
  'Hex': 'Hex',
  'von {total}': 'of {total}',
  'Bild hier ablegen': 'Drop the image here',
  '{label} gestalten': 'Style {label}',
}
