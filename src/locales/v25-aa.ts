export default {
  // Autosave of the slide editor
  'Offline – wird gespeichert': 'Offline – will save',
  'Jetzt erneut speichern': 'Save again now',
  'Deine letzten Änderungen sind auf diesem Gerät gesichert und werden gespeichert, sobald Radarez wieder erreichbar ist.': 'Your latest changes are kept on this device and will be saved as soon as Radarez is reachable again.',
  'Dieser Entwurf ist gerade nicht verfügbar.': "This draft isn't available right now.",
  // Creation queue
  'Wartet · Platz {position}': 'Waiting · #{position}',
  'Wartet, bis „{title}“ fertig ist · Platz {position}': 'Waiting for “{title}” to finish · #{position}',
  'Wartet auf die laufende Erstellung · Platz {position}': 'Waiting for the current creation · #{position}',
  // Progress screen of a creation
  'Dein Zwischenstand ist unter Beiträge gespeichert.': 'Your progress so far is saved in Posts.',
  'Zwischenstand öffnen': 'Open progress so far',
}
