export default {
  // Empty drafts list
  'Erstelle eine Slideshow aus deiner eigenen Idee.': '',
  // Setup wizard: labels and brand step
  'Einrichtung': '',
  'Zum Beispiel: ruhige Morgenroutinen für Studierende': '',
  // Setup wizard: AI step
  'API-Keys fügst du in Radarez auf deinem Mac hinzu.': '',
  'Empfohlen · Texte und Bilder': '',
  'Nur Texte · Bilder brauchen OpenAI': '',
  'Key holen': 'Get API key',
  'Verbunden · neuen Key einfügen': 'Connected · paste a new key',
  'Verbunden. Sicher im Mac-Schlüsselbund gespeichert.': '',
  'Wir prüfen den Key kostenlos, ohne etwas zu erzeugen.': '',
  'Der macOS-Schlüsselbund antwortet nicht. Entsperre ihn und versuche es erneut.': '',
  'Keys werden im macOS-Schlüsselbund gespeichert. Das geht nur in der Radarez-App auf deinem Mac.': '',
  'Anderer Anbieter': '',
  'empfohlen': 'recommended',
  // Setup wizard: channels step and connection states
  'Melde dich einmal im App-Browser an. Deine Passwörter bleiben bei der Plattform.': '',
  // Setup wizard: title and finish page
  'Radarez einrichten': '',
  'Alles bereit.': 'You’re all set.',
  'Erstelle jetzt deine erste Slideshow aus deiner eigenen Idee.': 'Create your first slideshow from your own idea.',
  'Erstelle jetzt deine erste Slideshow – oder schau dir zuerst ein Beispiel an.': 'Create your first slideshow now — or look at an example first.',
  'Erste Slideshow erstellen': '',
  '1 Minute': '',
  'TikTok, Instagram, YouTube': '',
  'Vier kurze Schritte bis zu deinem ersten Beitrag.': '',
  'Bearbeiten und Export funktionieren auch ohne Key.': 'Editing and export work without a key.',
  // AI-provider settings
  'Die Anbieter antworten gerade nicht. Prüfe, ob Radarez auf deinem Mac läuft, und lade neu.': '',
  'Key geprüft und gespeichert. Es wurde nichts erzeugt.': '',
  'Der macOS-Schlüsselbund antwortet nicht.': '',
  'Schlüsselbund nur in der Mac-App': '',
  'Prüfen & speichern': '',
  // Shared labels
  'Tour ansehen': '',
  'Gestern': '',
  // Key check and key guard
  'Key prüfen': '',
  'Der Schlüsselbund antwortet nicht. Bearbeiten geht trotzdem.': '',
  // Draft content states
  'Bilder fehlen': 'Images missing',
  'Textentwurf': 'Text draft',
  'Texte ohne Hintergrundbilder': '',
  '{v0} leere Slide': '',
  '{v0} geplante Bild fehlt': '',
}
