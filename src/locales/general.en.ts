export default {
  // saved searches and bookmarks
  'Gespeicherte Suche entfernt. Deine Vorlagen bleiben erhalten.': 'Saved search removed. Your templates are kept.',
  // search progress and card notes
  'Suche läuft': 'Searching',
  'Vorlagen gefunden · weitere Treffer unten': 'Templates found · more results below',
  'Suche beendet · keine Treffer für diese Filter': 'Search finished · no results match these filters',
  'Vorschau noch nicht geladen': 'Preview not loaded yet',
  'Original auf TikTok ansehen': 'View original on TikTok',
  'Unter deiner gewählten Grenze': 'Below your minimum views',
  // Discover toolbar and saved searches
  'Daten exportieren': 'Export data',
  'Name oder Thema suchen …': 'Search by name or topic…',
  'Laden': 'Load',
  'Name der gespeicherten Suche': 'Saved search name',
  // research stages and controls
  'Beenden': 'Stop',
  'Vorlagen gefunden': 'templates found',
  'Aufrufen': 'views',
  '· Alle erfassten Themen': '· All saved topics',
  // sorting and filters
  'Sortieren': 'Sort',
  'Meiste Aufrufe': 'Most views',
  'Meiste Likes': 'Most likes',
  'Likes ab': 'Minimum likes',
  'Zum Suchthema zurück': 'Back to the search topic',
  'Nur mit Bildvorschau': 'With image previews only',
  'Ähnliche Themen': 'Similar topics',
  // bookmarks, paging and template cards
  'Deine Merkliste ist noch leer': 'No bookmarks yet',
  'Alle gespeicherten Themen öffnen': 'Open all saved topics',
  'Seite': 'Page',
  'Aus Merkliste entfernen': 'Remove bookmark',
  'Originalvorschau fehlt': 'Original preview missing',
  'Vorschau fehlt': 'Preview missing',
  'Slideshow ansehen: ': 'View slideshow: ',
  'Unbekannt': 'Unknown',
  'Zum Beispiel: Bibel lesen': 'For example: reading habits',
  'Suche speichern': 'Save search',
  'Gesicherte Bildvorschau': 'Saved image preview',
  'Ohne Bild': 'No image',
  // slide actions of the editor
  'Eigene Farbe': 'Custom color',
  'Schriftart': 'Font',
}
