export default {
  // Empty drafts list
  'Erstelle eine Slideshow aus deiner eigenen Idee.': 'Create a slideshow from your own idea.',
  // Setup wizard: labels and brand step
  'Einrichtung': 'Setup',
  'Zum Beispiel: ruhige Morgenroutinen für Studierende': 'For example: calm morning routines for students',
  // Setup wizard: AI step
  'API-Keys fügst du in Radarez auf deinem Mac hinzu.': 'Add API keys in Radarez on your Mac.',
  'Empfohlen · Texte und Bilder': 'Recommended · text and images',
  'Nur Texte · Bilder brauchen OpenAI': 'Text only · images need OpenAI',
  'Key holen': 'Get API key',
  'Verbunden · neuen Key einfügen': 'Connected · paste a new key',
  'Verbunden. Sicher im Mac-Schlüsselbund gespeichert.': 'Connected. Stored safely in the Mac Keychain.',
  'Wir prüfen den Key kostenlos, ohne etwas zu erzeugen.': 'We check the key for free, without generating anything.',
  'Der macOS-Schlüsselbund antwortet nicht. Entsperre ihn und versuche es erneut.': "The macOS Keychain isn't responding. Unlock it and try again.",
  'Keys werden im macOS-Schlüsselbund gespeichert. Das geht nur in der Radarez-App auf deinem Mac.': 'Keys are stored in the macOS Keychain. This only works in the Radarez app on your Mac.',
  'Anderer Anbieter': 'Another provider',
  'empfohlen': 'recommended',
  // Setup wizard: channels step and connection states
  'Melde dich einmal im App-Browser an. Deine Passwörter bleiben bei der Plattform.': 'Sign in once in the app browser. Your passwords stay with the platform.',
  // Setup wizard: title and finish page
  'Radarez einrichten': 'Set up Radarez',
  'Alles bereit.': 'You’re all set.',
  'Erstelle jetzt deine erste Slideshow aus deiner eigenen Idee.': 'Create your first slideshow from your own idea.',
  'Erstelle jetzt deine erste Slideshow – oder schau dir zuerst ein Beispiel an.': 'Create your first slideshow now — or look at an example first.',
  'Erste Slideshow erstellen': 'Create your first slideshow',
  '1 Minute': '1 minute',
  'TikTok, Instagram, YouTube': 'TikTok, Instagram, YouTube',
  'Vier kurze Schritte bis zu deinem ersten Beitrag.': 'Four short steps to your first post.',
  'Bearbeiten und Export funktionieren auch ohne Key.': 'Editing and export work without a key.',
  // AI-provider settings
  'Die Anbieter antworten gerade nicht. Prüfe, ob Radarez auf deinem Mac läuft, und lade neu.': "The providers aren't responding right now. Check that Radarez is running on your Mac, then reload.",
  'Key geprüft und gespeichert. Es wurde nichts erzeugt.': 'Key checked and saved. Nothing was generated.',
  'Der macOS-Schlüsselbund antwortet nicht.': "The macOS Keychain isn't responding.",
  'Schlüsselbund nur in der Mac-App': 'Keychain in the Mac app only',
  'Prüfen & speichern': 'Check & save',
  // Shared labels
  'Tour ansehen': 'View tour',
  'Gestern': 'Yesterday',
  // Key check and key guard
  'Key prüfen': 'Check key',
  'Der Schlüsselbund antwortet nicht. Bearbeiten geht trotzdem.': "The Keychain isn't responding. You can still edit.",
  // Draft content states
  'Bilder fehlen': 'Images missing',
  'Textentwurf': 'Text draft',
  'Texte ohne Hintergrundbilder': 'Text without background images',
  '{v0} leere Slide': '{v0} empty slide',
  '{v0} geplante Bild fehlt': '{v0} planned image missing',
}
