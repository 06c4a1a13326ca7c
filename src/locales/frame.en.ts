export default {
  'Diese Seite ist noch nicht fertig.': 'This page is not ready yet.',
  'Deine Slideshows findest du auf der Startseite.': 'Your slideshows are on the home page.',
  'Zur Startseite': 'Go to Home',
  'Auf Englisch umstellen': 'Switch to English',
  'Editor': 'Editor',
}
