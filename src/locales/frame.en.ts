export default {
  'Diese Seite ist noch nicht fertig.': 'This page is not ready yet.',
  'Deine Slideshows findest du auf der Startseite.': 'Your slideshows are on the home page.',
  'Zur Startseite': 'Go to Home',
  'Schreib deine Idee auf oder fang mit einer Vorlage an.': 'Write down your idea, or start with a template.',
  'Links kann Radarez noch nicht öffnen. Schreib deine Idee in eigenen Worten.': "Radarez can't open links yet. Write your idea in your own words.",
  'Marke umbenennen': 'Rename brand',
  'Auf Englisch umstellen': 'Switch to English',
  'Editor': 'Editor',
  'Slide {n} von {total}': 'Slide {n} of {total}',
  'Deine letzten Änderungen konnten weder gespeichert noch auf diesem Gerät gesichert werden. Lass den Entwurf offen und versuche es erneut.': "Your latest changes couldn't be saved or kept on this device. Leave the draft open and try again.",
  'Google-Anmeldung konnte nicht geöffnet werden.': 'Google sign-in could not be opened.',
}
