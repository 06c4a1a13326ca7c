export default {
  // Close guard and way back
  'Änderungen verwerfen?': '',
  'Deine Eingaben in diesem Fenster gehen verloren.': '',
  'Zurück zur App': '',
  'Die eingefügten Daten gehen verloren.': '',
  'Deine Markenangaben sind noch nicht gespeichert.': '',
  'Deine Auswahl und deine Häkchen gehen verloren. Deine Texte bleiben gespeichert.': '',
  'Popover, Menü, Tooltip und Hinweise der Oberfläche': '',
}
