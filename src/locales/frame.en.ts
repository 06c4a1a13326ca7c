export default {
  'Diese Seite ist noch nicht fertig.': 'This page is not ready yet.',
  'Deine Slideshows findest du auf der Startseite.': 'You find your slideshows on the home page.',
  'Zur Startseite': 'Go to home',
  'Editor': 'Editor',
}
