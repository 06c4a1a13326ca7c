export default {
  'Bildstimmung': 'Image mood',
}
