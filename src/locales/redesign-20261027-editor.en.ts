export default {
  // Zoom label
  'Vergrößerung: {value}': 'Zoom: {value}',
}
