export default {
  // Own version and image progress
  'Aufbau, Hook und Rollen der Vorlage werden ausgewertet.': "Reading the template's structure, hook and slide roles.",
  'Texte sind gespeichert. {v0} Slide(s) werden parallel zu den Bildern eigenständiger formuliert.': 'Text saved. {v0} slide(s) are being reworded more independently while the images are made.',
  'Bild {v0} von {v1} ist fertig (Slide {v2}).': 'Image {v0} of {v1} is done (slide {v2}).',
  'Bild {v0} wird nach einer Ratenbegrenzung einmal neu angefordert; die Bilder entstehen jetzt nacheinander.': 'Image {v0} hit a rate limit and is requested once more; images are now made one at a time.',
  '{count} von {total} Bildern sind fertig, {running} in Arbeit.': '{count} of {total} images done, {running} in progress.',
}
