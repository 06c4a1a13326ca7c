export default {
  'Der Short ist auf YouTube nicht mehr vorhanden.': 'The Short is no longer on YouTube.',
  'Unbekannte YouTube-Kontoaktion.': 'Unknown YouTube account action.',
  'YouTube bestätigt unbekannte statt {v0} Sichtbarkeit.': 'YouTube reports an unknown visibility instead of {v0}.',
  'Der Short ist auf YouTube, aber nicht öffentlich. Ändere das in YouTube Studio. Ist er dort gesperrt, hilft erneutes Senden nicht: Exportiere das Video und lade es selbst bei YouTube hoch.':
    "The Short is on YouTube, but not public. Change that in YouTube Studio. If it's locked there, sending it again won't help: export the video and upload it to YouTube yourself.",
}
