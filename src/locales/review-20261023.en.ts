export default {
  // corrected texts of several areas
  'Verbinde dein Konto erneut, um den sicheren Zugriff wiederherzustellen.': 'Reconnect your account to restore secure access.',
  'Bibliothek': 'Library',
  'Mit einer Vorlage starten': 'Start with a template',
  'Läuft im Hintergrund · Fortschritt unter Aktivitäten': 'Runs in the background · progress in Activity',
  'Beschreibe nur, was dir wichtig ist: Personen, Kleidung und wiederkehrende Merkmale.': 'Describe what matters to you: people, clothing and recurring features.',
  'Kontoprofil stimmt nicht überein': 'Account profile does not match',
  '{channel}: Kontoprofil stimmt nicht überein': '{channel}: account profile does not match',
  '{channel} konnte nicht geladen werden.': '{channel} could not be loaded.',
  'Bestätigt · keine Plattform-ID': 'Confirmed · no platform ID',
  'Veröffentlichungen prüfen': 'Check publications',
  'Diese Versuche sind nicht als veröffentlicht bestätigt und haben keine Kennzahlen.': 'These attempts are not confirmed as published and have no metrics.',
  'Über dein ChatGPT-Abo · Tariflimits gelten': 'Via your ChatGPT plan · plan limits apply',
  'Die gewählte Sammlung ist nicht mehr verfügbar. Wähle unter Fotos eine andere Quelle.': 'The selected collection is no longer available. Choose another source under Photos.',
}
