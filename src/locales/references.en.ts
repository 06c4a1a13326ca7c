export default {
  'Unbekanntes Slide-Feld.': 'Unknown slide field.',
  'Unbekannte Foto-Auswahl.': 'Unknown photo choice.',
  'Variante {v0} enthält nicht genau {v1} Slides.': "Variant {v0} doesn't have exactly {v1} slides.",
}
