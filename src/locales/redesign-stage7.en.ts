export default {
  // Channel rows
  'Berechtigungen ausblenden': 'Hide permissions',
  'Bestätige unten in der YouTube-Zeile die Anmeldung. Die Google-Einwilligung bleibt erforderlich.': "Confirm the sign-in below in the YouTube row. Google's consent is still required.",
  'Einrichtung erneut starten': 'Run setup again',
  'Ergebnisse erneut anmelden': 'Sign in to results again',
  'Ergebnisse trennen': 'Disconnect results',
  'Ergebnisse trennen?': 'Disconnect results?',
  'Ergebnisse verbinden': 'Connect results',
  'Radarez liest danach keine Aufrufe und Likes mehr von {platform}. Veröffentlichen bleibt verbunden.': 'Radarez will then no longer read views and likes from {platform}. Publishing stays connected.',
  'Wird getrennt …': 'Disconnecting …',
  '{platform}-Ergebnisse von Radarez trennen': 'Disconnect {platform} results from Radarez',
  'Kanal trennen?': 'Disconnect channel?',
  'Radarez löscht den gespeicherten Schlüssel für {platform} aus dem macOS-Schlüsselbund. Deine Beiträge dort bleiben erhalten.': 'Radarez deletes the saved key for {platform} from the macOS Keychain. Your posts there are kept.',
  '{platform} von Radarez trennen': 'Disconnect {platform} from Radarez',
}
