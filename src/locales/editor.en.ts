export default {
  'Dein neuer Sticker liegt unter „Meine Sticker“.': 'Your new sticker is under “My stickers”.',
  'Hex': 'Hex',
  'von {total}': 'of {total}',
  'Bild hier ablegen': 'Drop the image here',
  '{label} gestalten': 'Style {label}',
  'Slides mit eigenem Bild behalten es.': 'Slides with an image of their own keep it.',
  'Zeigt sich nur auf Slides mit einem Farbthema.': 'Shows only on slides with a color theme.',
  'Download': 'Download',
  'TikTok · 9:16': 'TikTok · 9:16',
  'Instagram · 4:5': 'Instagram · 4:5',
  'YouTube · 9:16': 'YouTube · 9:16',
}
