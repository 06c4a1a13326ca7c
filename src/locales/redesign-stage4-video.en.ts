export default {
  // Design check and video studio
  'Diese Slide ist in Ordnung. 1 Hinweis auf einer anderen Slide.': 'This slide is fine. 1 note on another slide.',
  'Diese Slide ist in Ordnung. {count} Hinweise auf anderen Slides.': 'This slide is fine. {count} notes on other slides.',
  'Dazu 1 Hinweis auf einer anderen Slide.': 'Plus 1 note on another slide.',
  'Dazu {count} Hinweise auf anderen Slides.': 'Plus {count} notes on other slides.',
  'Alle ansehen': 'See all',
  'Video-Studio': 'Video studio',
  'Zurück zum Editor': 'Back to editor',
  'Nicht gespeichert · wird erneut versucht': 'Not saved · trying again',
  'In einem anderen Fenster geändert. Neuester Stand geladen. „Rückgängig“ holt deine Fassung zurück.': 'Changed in another window. Latest version loaded. “Undo” brings yours back.',
  'Textlook': 'Text look',
  'Textbewegung': 'Text move',
  '{count} Beats': '{count} beats',
  'Lautheit angleichen (−14 LUFS)': 'Normalize loudness (−14 LUFS)',
  'Export starten': 'Start export',
  '{lufs} LUFS · Spitze {peak} dBTP': '{lufs} LUFS · peak {peak} dBTP',
}
