export default {
  'Bildstimmung': '',
}
