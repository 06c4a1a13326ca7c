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
  'Dein Entwurf': 'Your draft',
}
