export default {
  'Der Short ist auf YouTube nicht mehr vorhanden.': 'The Short is no longer on YouTube.',
  'Unbekannte YouTube-Kontoaktion.': 'Unknown YouTube account action.',
  'YouTube bestätigt unbekannte statt {v0} Sichtbarkeit.': 'YouTube reports an unknown visibility instead of {v0}.',
  'Der Short ist auf YouTube, aber nicht öffentlich. Ändere das in YouTube Studio; er wird nicht noch einmal hochgeladen.': "The Short is on YouTube, but not public. Change that in YouTube Studio; it won't be uploaded again.",
}
