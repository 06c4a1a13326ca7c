export default {
  // Remix closeness and photos
  'Wie nah am Original?': 'How close to the original?',
  'Nah am Original': 'Close to the original',
  'Gleicher Inhalt, ähnliche Textlänge, gleiche Optik. Danach im Editor anpassen.': 'Same content, similar text length, same visual style. Adjust it in the editor afterwards.',
  'Eigenes Thema': 'Your own topic',
  'Aufbau des Originals für dein Thema oder deine Marke.': "The original's structure for your topic or your brand.",
  'Aufbau, Hook-Formel und Slide-Rollen bleiben wie im Original.': 'Structure, hook formula and slide roles stay as in the original.',
  'Gleiche Fotos': 'Same photos',
  'Fast 1:1 neu erstellt, nach den Original-Slides': 'Recreated almost 1:1 from the original slides',
  // Remix summary and comparison
  'Text neu formuliert · gleicher Inhalt': 'New wording · same content',
  'Foto fast 1:1 neu': 'Photo recreated almost 1:1',
  'gleicher Inhalt und Aufbau wie das Original': 'same content and structure as the original',
  'ähnliche Textlänge in derselben Schrift-Optik': 'similar text length in the same text style',
  'fast gleiche, neu erstellte Fotos': 'nearly identical, newly made photos',
  'Gleicher Inhalt, ähnliche Textlänge, gleiche Optik': 'Same content, similar text length, same visual style',
  // Discover searches and preview
  'Deine Suchen': 'Your searches',
  'Suche „{query}“ schließen': 'Close search “{query}”',
  'Weitere Slideshows werden geladen …': 'Loading more slideshows…',
  'Bild gerade nicht verfügbar': 'Image unavailable right now',
  'Slide {index} von {total}': 'Slide {index} of {total}',
  'Vorherige Slide': 'Previous slide',
  'Nächste Slide': 'Next slide',
  // Making an image again
  'Bild neu erzeugen': 'Make image again',
  'Bild von Slide {n} neu erzeugen': 'Make the image of slide {n} again',
  'Neues Bild für Slide {n}.': 'New image for slide {n}.',
  'Ein Bild konnte nicht erstellt werden. Wie soll es weitergehen?': 'One image could not be created. How would you like to continue?',
  'Neu erzeugen': 'Make again',
  // Own instructions
  'Eigene Anweisungen': 'Your own instructions',
  'optional': 'optional',
  'Zum Beispiel: Färbe alle Bilder rot statt schwarzweiß. Füge am Ende eine Slide mit meinem Logo und Payoff hinzu.': 'For example: Color all images red instead of black and white. Add a slide with my logo and payoff at the end.',
  'Alles geht: Farben und Look, Text einzelner Folien, Folien tauschen oder entfernen, neue Folien mit Bild, Sticker oder gedrehtem Text.': 'Anything goes: colors and look, the text of single slides, swapping or removing slides, new slides with an image, a sticker or rotated text.',
  'Deine Anweisungen werden ausgewertet.': 'Reading your instructions.',
  'Die Anweisungen müssen Text sein.': 'The instructions must be text.',
  'Die Anweisungen dürfen höchstens 600 Zeichen lang sein.': 'The instructions can be at most 600 characters long.',
  // Image regeneration replies
  'Bilder können gerade nicht neu erzeugt werden.': 'Images cannot be made again right now.',
  'Der Hinweis darf höchstens 300 Zeichen lang sein.': 'The hint can be at most 300 characters long.',
  'Das Bild konnte nicht neu erzeugt werden.': 'The image could not be made again.',
  'Dieses Bild wird schon neu erzeugt.': 'This image is already being made again.',
  'Diese Slide gibt es nicht.': 'This slide does not exist.',
  'Nur die fehlenden Bilder, ca. 35 s': 'Only the missing images, about 35 s',
  'Bild {n} konnte nicht erstellt werden; die anderen Bilder laufen weiter.': 'Image {n} could not be created; the other images continue.',
  // Discover introduction
  'Finde Slideshows, die in deiner Nische am besten laufen – und mach deine eigene Version.': 'Find the slideshows that perform best in your niche — and make your own version.',
  'Suche ein Thema oder füge einen TikTok-Link ein. Radarez sammelt öffentliche Foto-Slideshows mit Aufrufen, Likes und Speicherungen und sortiert sie nach dem, was am besten läuft.':
    'Search for a topic or paste a TikTok link. Radarez collects public photo slideshows with views, likes and saves and sorts them by what performs best.',
  'Wir lesen passende Foto-Slideshows mit Aufrufen, Likes und Speicherungen direkt aus der TikTok-Suche.': 'We read matching photo slideshows with views, likes and saves straight from TikTok search.',
  // Research worker
  'TikTok lässt den Recherche-Browser gerade nicht zu (Access Denied). Bitte etwa 30 Minuten warten und die Suche dann fortsetzen.': 'TikTok is not letting the research browser in right now (Access Denied). Please wait about 30 minutes, then resume the search.',
  '{count} Vorschauen direkt aus TikTok-Daten gesichert.': '{count} previews saved straight from TikTok data.',
}
