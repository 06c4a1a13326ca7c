export default {
  // Photo source of the create step and of the automation editor
  'KI-Bilder': 'AI images',
  'Nur Text': 'Text only',
  'Meine Fotos': 'My photos',
  'Andere Sammlung': 'Other collection',
  'Pinterest': 'Pinterest',
  'Sammlung': 'Collection',
  '{n} Bilder': '{n} images',
  'Fotos pro Slide': 'Photos per slide',
  'Noch keine Fotos in dieser Sammlung.': 'No photos in this collection yet.',
  // Create buttons of the create step and the line
  'Feinschliff': 'Fine-tuning',
  'Slideshow erstellen': 'Create slideshow',
  'Slideshow ohne KI erstellen': 'Create slideshow without AI',
  'Füge zuerst Fotos zu deiner Sammlung hinzu.': 'Add photos to your collection first.',
  'Fotos aus deiner Sammlung · kostenlos': 'Photos from your collection · free',
  'Über dein ChatGPT-Abo · Fotos aus deiner Sammlung, keine Bildkosten': 'Via your ChatGPT plan · photos from your collection, no image costs',
  'Über deinen API-Key: {text}× Text · Fotos aus deiner Sammlung, keine Bildkosten': 'Via your API key: {text}× text · photos from your collection, no image costs',
  // Refusal of the local service when the chosen image collection holds no images
  'Die Bildsammlung ist leer. Füge zuerst Bilder hinzu.': 'The image collection is empty. Add images first.',
}
