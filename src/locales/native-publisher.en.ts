export default {
  'Das freigegebene Reel fehlt oder hat eine andere Größe als freigegeben.': 'The approved Reel is missing, or its size is not the approved one.',
  'Das Ergebnis des vorigen Kanals ließ sich noch nicht speichern. Für diesen Kanal wurde nichts gesendet.': "The previous channel's result couldn't be saved yet. Nothing was sent for this channel.",
  'Testlauf: alles bis vor dem Senden geprüft. Nichts wurde gesendet.': 'Test run: everything was checked up to sending. Nothing was sent.',
  '{v0} Auf der Seite ist eine Frage offen: „{v1}“': '{v0} The page is waiting for an answer: “{v1}”',
  '{v0} Kein automatischer Neuversuch.': '{v0} No automatic retry.',
  'Während der Soundauswahl wurde vielleicht von Hand gepostet. Bitte im TikTok-Konto prüfen; Radarez sendet nicht erneut.': "Somebody may have posted by hand while the sound was being chosen. Please check the TikTok account; Radarez won't send again.",
  'Im Kontofenster wurde vielleicht von Hand gepostet. Bitte das Konto prüfen; Radarez sendet nicht erneut.': "Somebody may have posted by hand in the account's window. Please check the account; Radarez won't send again.",
  'Das Veröffentlichungsmanifest konnte nicht geladen werden.': "The approved post couldn't be loaded.",
  'Nicht gesendet: Dieser Beitrag wurde schon von Hand gepostet.': 'Not sent: this post has already been posted by hand.',
  'Das erwartete Eingabefeld fehlt.': 'The expected text field is missing.',
  'Suchfeld nicht geleert ({v0}; {v1}).': 'Search field not cleared ({v0}; {v1}).',
}
