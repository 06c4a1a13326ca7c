export default {
  // Source line
  'Quelle: {source}': 'Source: {source}',
}
