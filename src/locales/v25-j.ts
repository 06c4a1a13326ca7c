export default {
  // Settings: the state of processing on this Mac
  'Auf dem Mac: verfügbar': 'On this Mac: available',
  'Auf dem Mac: nicht verfügbar': 'On this Mac: not available',
  'Auf dem Mac: aus': 'On this Mac: off',
  // Messages of the on-device routes
  'Sprachpaket fehlt auf diesem Mac.': 'The language pack is missing on this Mac.',
  'Datei nicht gefunden.': 'File not found.',
  'Bild nicht gefunden.': 'Image not found.',
}
