export default {
  // Close guard and way back
  'Änderungen verwerfen?': 'Discard changes?',
  'Deine Eingaben in diesem Fenster gehen verloren.': 'What you entered in this window will be lost.',
  'Zurück zur App': 'Back to app',
  'Die eingefügten Daten gehen verloren.': 'The data you pasted will be lost.',
  'Deine Markenangaben sind noch nicht gespeichert.': 'Your brand details are not saved yet.',
  'Dein geplanter Beitrag geht mit den früheren Texten raus. Plane ihn hier neu, damit er die neuen bekommt. Sie bleiben gespeichert.': 'Your scheduled post goes out with its earlier text. Schedule it again here to post the new one. It stays saved.',
  'Deine Auswahl und deine Häkchen gehen verloren. Deine Texte bleiben gespeichert.': 'Your selection and checkmarks will be lost. Your text stays saved.',
  'Popover, Menü, Tooltip und Hinweise der Oberfläche': 'Popover, menu, tooltip and notices of the interface',
}
