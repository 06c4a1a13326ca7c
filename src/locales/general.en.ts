export default {
  // saved searches and bookmarks
  'Gespeicherte Suche entfernt. Deine Vorlagen bleiben erhalten.': '',
  // search progress and card notes
  'Suche läuft': 'Searching',
  'Vorlagen gefunden · weitere Treffer unten': 'Templates found · more results below',
  'Suche beendet · keine Treffer für diese Filter': 'Search finished · no results match these filters',
  'Vorschau noch nicht geladen': 'Preview not loaded yet',
  'Original auf TikTok ansehen': '',
  'Unter deiner gewählten Grenze': 'Below your minimum views',
  // Discover toolbar and saved searches
  'Daten exportieren': '',
  'Name oder Thema suchen …': 'Search by name or topic…',
  'Laden': '',
  'Name der gespeicherten Suche': 'Saved search name',
  // research stages and controls
  'Beenden': 'Stop',
  'Vorlagen gefunden': 'templates found',
  'Aufrufen': 'views',
  '· Alle erfassten Themen': '· All saved topics',
  // sorting and filters
  'Sortieren': '',
  'Meiste Aufrufe': '',
  'Meiste Likes': '',
  'Likes ab': 'Minimum likes',
  'Zum Suchthema zurück': '',
  'Nur mit Bildvorschau': 'With image previews only',
  'Ähnliche Themen': '',
  // bookmarks, paging and template cards
  'Deine Merkliste ist noch leer': 'No bookmarks yet',
  'Alle gespeicherten Themen öffnen': '',
  'Seite': 'Page',
  'Aus Merkliste entfernen': 'Remove bookmark',
  'Originalvorschau fehlt': '',
  'Vorschau fehlt': '',
  'Slideshow ansehen: ': 'View slideshow: ',
  'Unbekannt': '',
  'Zum Beispiel: Bibel lesen': 'For example: reading habits',
  'Suche speichern': '',
  'Gesicherte Bildvorschau': '',
  'Ohne Bild': '',
  // slide actions of the editor
  'Eigene Farbe': 'Custom color',
  'Schriftart': '',
}
