export default {
  // Hand-off to the person while the sound is chosen
  'Braucht dich: Bitte im geöffneten TikTok-Fenster einen Sound wählen – danach geht es automatisch weiter. Nicht selbst posten.': 'Needs you: please pick a sound in the open TikTok window – publishing then continues automatically. Do not post it yourself.',
  'TikTok: Sound „{title}“ übernommen · es geht automatisch weiter': 'TikTok: sound “{title}” applied · continuing automatically',
  'TikTok-Upload-Seite wurde während der Soundauswahl verlassen · Beitrag wird geprüft, kein erneutes Senden': 'The TikTok upload page was left during sound selection · checking for the post, nothing will be sent again',
  'Wähle im TikTok-Fenster einen Sound. Danach geht es automatisch weiter.': 'Pick a sound in the TikTok window. It continues automatically afterwards.',
  'Sound wählen': 'Pick a sound',
  // The chosen sound
  'Sound: {title}': 'Sound: {title}',
  // Outcome when no sound can be chosen and nobody may pick one
  'Kein für dieses TikTok-Konto auswählbarer Sound gefunden. Die Bilder bleiben vorbereitet.': 'No selectable sound found for this TikTok account. The images stay prepared.',
  // Confirming the post automatically once TikTok has taken it
  'Angenommen · Prüfung läuft – wird automatisch bestätigt': 'Accepted · checks running – confirming automatically',
  'Angenommen · Prüfung läuft': 'Accepted · checks running',
  'Wird automatisch bestätigt …': 'Confirming automatically…',
  'Wird automatisch bestätigt': 'Confirming automatically',
  'Die App sucht den Beitrag selbst im Konto und bestätigt ihn. Nichts wird erneut gesendet.': 'The app finds the post in the account and confirms it itself. Nothing is sent again.',
  'Nächste Prüfung {time}': 'Next check {time}',
  'Nicht gefunden – bitte im Konto ansehen': 'Not found – please look in the account',
  'Nicht gefunden – bitte im Konto ansehen.': 'Not found – please look in the account.',
  // Messages of the local service on the automatic confirmation
  'Für diesen Kanal läuft keine automatische Bestätigung.': 'No automatic confirmation is running for this channel.',
  'Unbekannter Bestätigungsstatus.': 'Unknown confirmation status.',
  // YouTube processing after the upload
  'Hochgeladen · YouTube verarbeitet': 'Uploaded · YouTube is processing',
  'Der Short ist hochgeladen. YouTube schließt die Verarbeitung ab.': 'The Short is uploaded. YouTube is finishing processing.',
}
