export default {
  // The option of my version that brings over the template's stickers and graphics
  'Sticker & Grafiken übernehmen': 'Bring over stickers & graphics',
  'Neu gestaltet über dein ChatGPT-Abo, keine Kosten pro Bild. Kreise, Pfeile und Linien entstehen lokal.': 'Redrawn via your ChatGPT plan, no cost per image. Circles, arrows and lines are drawn locally.',
  'Bis zu 12 Sticker, je 1 Bild über deinen API-Key. Kreise, Pfeile und Linien entstehen lokal und kostenlos.': 'Up to 12 stickers, 1 image each via your API key. Circles, arrows and lines are drawn locally for free.',
  'Sticker, Emojis und Pfeile der Vorlage werden nicht übernommen.': "The template's stickers, emojis and arrows aren't brought over.",
  // Sticker progress of a remix
  'Sticker: {count} von {total}': 'Stickers: {count} of {total}',
  '{n} übersprungen': '{n} skipped',
  'Sticker {done} von {total} ist gespeichert.': 'Sticker {done} of {total} is saved.',
  'Sticker {position} von {total} wurde übersprungen: {reason}': 'Sticker {position} of {total} was skipped: {reason}',
  '{count} Sticker aus der Vorlage werden neu gestaltet.': '{count} stickers from the template are being redesigned.',
  'Sticker aus der Vorlage sind bereits gespeichert.': 'Stickers from the template are already saved.',
  // Refusal of the local service when the option is neither on nor off
  '„Sticker & Grafiken übernehmen" muss an oder aus sein.': '“Bring over stickers & graphics” must be on or off.',
}
