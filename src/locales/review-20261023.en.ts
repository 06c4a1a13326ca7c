export default {
  // corrected texts of several areas
  'Verbinde dein Konto erneut, um den sicheren Zugriff wiederherzustellen.': '',
  'Bibliothek': '',
  'Mit einer Vorlage starten': '',
  'Läuft im Hintergrund · Fortschritt unter Aktivitäten': 'Runs in the background · progress in Activity',
  'Beschreibe nur, was dir wichtig ist: Personen, Kleidung und wiederkehrende Merkmale.': 'Describe what matters to you: people, clothing and recurring features.',
  'Kontoprofil stimmt nicht überein': 'Account profile does not match',
  '{channel}: Kontoprofil stimmt nicht überein': '',
  '{channel} konnte nicht geladen werden.': '',
  'Bestätigt · keine Plattform-ID': 'Confirmed · no platform ID',
  'Veröffentlichungen prüfen': '',
  'Diese Versuche sind nicht als veröffentlicht bestätigt und haben keine Kennzahlen.': '',
  'Über dein ChatGPT-Abo · Tariflimits gelten': 'Via your ChatGPT plan · plan limits apply',
  'Die gewählte Sammlung ist nicht mehr verfügbar. Wähle unter Fotos eine andere Quelle.': '',
}
