export default {
  // Channel rows
  'Berechtigungen ausblenden': '',
  'Bestätige unten in der YouTube-Zeile die Anmeldung. Die Google-Einwilligung bleibt erforderlich.': '',
  'Einrichtung erneut starten': 'Run setup again',
  'Ergebnisse erneut anmelden': '',
  'Ergebnisse trennen': '',
  'Ergebnisse trennen?': '',
  'Ergebnisse verbinden': '',
  'Radarez liest danach keine Aufrufe und Likes mehr von {platform}. Veröffentlichen bleibt verbunden.': '',
  'Wird getrennt …': 'Disconnecting …',
  '{platform}-Ergebnisse von Radarez trennen': 'Disconnect {platform} results from Radarez',
  'Kanal trennen?': '',
  'Radarez löscht den gespeicherten Schlüssel für {platform} aus dem macOS-Schlüsselbund. Deine Beiträge dort bleiben erhalten.': '',
  '{platform} von Radarez trennen': '',
}
