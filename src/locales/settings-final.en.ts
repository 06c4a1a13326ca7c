export default {
  // Names of the About pages
  'Info': 'Info',
  'Nutzung': 'Usage',
  'Hilfe': 'Help',
  // Version and update check
  'Aktuell': 'Up to date',
  'Build vom {v0}': 'Build from {v0}',
  'Nach Updates suchen': 'Check for updates',
  'Auf dem Mac prüfen': 'Check on Mac',
  'Öffentliche Version in Vorbereitung': 'Public version in preparation',
  'Update verfügbar': 'Update available',
  'Noch nicht geprüft': 'Not checked yet',
  // Confirmations of the AI providers section
  'Aufgabenverteilung gespeichert.': 'Task assignments saved.',
  'API-Key entfernt.': 'API key removed.',
  'Key entfernen': 'Remove key',
  Sprachspur: 'Voice track',
  'Sprachspur erstellt.': 'Voice track created.',
  // What an AI can't do just now, and what helps
  'Für die ChatGPT-Verbindung ist zu wenig Speicherplatz frei. Sie braucht für einen Moment gut 600 MB.': 'There is too little free disk space for the ChatGPT connection. It briefly needs a little over 600 MB.',
  'Texte und Analyse laufen über dein Konto. Bilder erstellt der kostenlose Plan nicht: Nimm Fotos oder einen API-Key von OpenAI. Hast du inzwischen ein Abo, melde dich einmal neu an.':
    'Text and analysis run on your account. The free plan creates no images: use photos or an OpenAI API key. If you have upgraded since, sign in once more.',
  'Ein Teil deiner Aufgaben läuft über deinen eigenen API-Key und wird pro Nutzung berechnet.': 'Some of your tasks run on your own API key, which bills each use.',
  'Meldest du dich ab, macht dein API-Key weiter, auch mit Slideshows, die noch warten. Er rechnet pro Nutzung ab.': 'If you sign out, your API key carries on, also with slideshows that are waiting their turn. It is billed per use.',
  'Deine Anmeldung bei ChatGPT gilt nicht mehr. Melde dich erneut an.': 'Your ChatGPT sign-in is no longer valid. Sign in again.',
  '{provider} ist verbunden und kann deine Aufgaben übernehmen.': '{provider} is connected and can take over your tasks.',
  '{provider} übernehmen lassen': 'Let {provider} take over',
  'Dein Key rechnet pro Nutzung ab.': 'Your key is billed per use.',
  '{provider} ist nicht verbunden. Deine Aufgaben übernimmt, was verbunden ist.': '{provider} isn’t connected. Whatever is connected takes over your tasks.',
  'Dein ChatGPT-Plan enthält diese KI-Funktionen nicht. Melde dich ab und nutze einen API-Key oder einen anderen Plan.': 'Your ChatGPT plan doesn’t include these AI features. Sign out and use an API key or another plan.',
  'Mit dem kostenlosen ChatGPT-Plan lassen sich keine Bilder erstellen. Nimm Fotos oder verbinde einen API-Key von OpenAI.': 'The free ChatGPT plan can’t create images. Use photos or connect an OpenAI API key.',
  'Deine KI erstellt keine Bilder': 'Your AI creates no images',
  'Nimm Fotos, melde dich mit ChatGPT an oder verbinde einen API-Key von OpenAI.': 'Use photos, sign in with ChatGPT or connect an OpenAI API key.',
  'Die Abmeldung hat nicht geklappt. Du bist noch mit ChatGPT verbunden.': 'Signing out didn’t work. You are still connected to ChatGPT.',
  '{provider} ist gerade überlastet oder gestört': '{provider} is busy or down right now',
  'Dein Key konnte noch nicht geprüft werden. Versuche es in ein paar Minuten erneut.': "Your key couldn't be checked yet. Try again in a few minutes.",
}
