export default {
  // Pages and help guide
  'Füg einen TikTok-Link ein, nenn eine Nische oder schreib deine Idee.': 'Paste a TikTok link, name a niche or write down your idea.',
  'Eine Vorlage merkt sich Format, Look und Fotos. Nutze sie für neue Slideshows und Automationen.': 'A template remembers format, look and photos. Use it for new slideshows and automations.',
  'In dieser Woche ist noch nichts geplant.': 'Nothing is planned this week yet.',
  'Keine Anleitung gefunden': 'No guide found',
  'Versuch ein anderes Wort.': 'Try another word.',
  'Schreib unter „Worum geht es in deiner Slideshow?“ einen Satz, zum Beispiel „5 Gewohnheiten für ruhige Morgen“.': 'Under “What is your slideshow about?”, write one sentence, for example “5 habits for calm mornings”.',
  'Stil wählen': 'Pick a style',
  'Tippe einen der sechs Stile an. Er legt Aufbau, Schrift und Bildstimmung fest; Feinheiten stehen unter „Anpassen“.': 'Tap one of the six styles. It sets the structure, the type and the image mood; details are under “Adjust”.',
  'Storyboard prüfen': 'Review the storyboard',
  'Klicke auf „Storyboard planen“. Du siehst jede Slide mit Text und Bildidee und kannst sie ändern, löschen oder verschieben.': 'Click “Plan the storyboard.” You see every slide with its text and image idea and can change, delete or move it.',
  'Freigeben und bauen': 'Approve and build',
  'Klicke auf „Freigeben und bauen“. Erst jetzt entstehen die Bilder; du kannst die Seite dabei verlassen.': 'Click “Approve and build.” Only now are the images made; you can leave the page while they are.',
}
