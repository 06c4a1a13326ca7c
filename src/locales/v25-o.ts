export default {
  // Starter templates
  'Themen': 'Topics',
  '{niche} · {count} Slides': '{niche} · {count} slides',
}
