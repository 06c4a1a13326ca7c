export default {
  // ideas for the brand
  'Ideen für deine Marke': 'Ideas for your brand',
  'Ideen bereit · weitere folgen': 'ideas ready · more are coming',
  'Ideen für meine Marke': 'Ideas for my brand',
  'Neue Ideen erstellen': 'Create new ideas',
  // look of the slideshow
  'Layoutstil': 'Layout style',
  'Formen & Akzente': 'Shapes & accents',
  'Menschen & Motive': 'People & subjects',
  'Wiederkehrende Figuren': 'Recurring characters',
  'Ohne Menschen': 'No people',
  'Deine Figuren': 'Your characters',
  'Wo spielt die Geschichte?': 'Where does the story take place?',
  'Szene und Umgebung': 'Scene and setting',
  // creating and stopping
  'Bilder in Arbeit wurden abgebrochen. Setzt du fort, entstehen sie neu und werden vielleicht noch einmal berechnet.': 'Images in progress were canceled. If you continue, they are made again and may be charged again.',
  'Ob die Bilder fertig wurden, ist unklar. Setzt du fort, entstehen fehlende neu und werden vielleicht noch einmal berechnet.': "It's unclear whether the images were finished. If you continue, missing ones are made again and may be charged again.",
  'Dein Entwurf': 'Your draft',
}
