export default {
  // Home: the headline
  'Finden. Anpassen. Posten.': 'Find it. Make it yours. Post it.',
  'TikTok-Link, Nische oder Idee': 'TikTok link, niche or idea',
  'So geht es weiter': 'What happens next',
  'Link': 'Link',
  'Nische': 'Niche',
  '→ Analyse': '→ Analysis',
  '→ Viral-Radar': '→ Viral radar',
  '→ Erstellen': '→ Create',
  'Los': 'Go',
  // Home: problems with a pasted link
  'Instagram-Links kann Radarez noch nicht öffnen. Nimm einen TikTok-Foto-Link.': 'Radarez can’t open Instagram links yet. Use a TikTok photo link.',
  'Kurzlinks gehen noch nicht. Öffne ihn einmal und kopiere die volle Adresse.': "Short links don't work yet. Open the link once and copy the full address.",
  'In Entdecken lesen': 'Read it in Discover',
  'Das ist ein Video. Radarez analysiert Foto-Slideshows (…/photo/…).': 'That’s a video. Radarez analyzes photo slideshows (…/photo/…).',
  'Füge den Link zu einem einzelnen Beitrag ein.': 'Paste the link to a single post.',
  'Nur TikTok-Links zu Foto-Slideshows.': 'Only TikTok links to photo slideshows.',
  'Die Erfassung konnte nicht starten.': "The capture couldn't start.",
  // Starter templates
  'Startvorlagen': 'Starter templates',
  'Sofort bearbeitbar': 'Ready to edit',
  '{title} öffnen': 'Open {title}',
  'Alle {count} zeigen': 'Show all {count}',
  'Die Vorlage konnte nicht geöffnet werden.': "The template couldn't be opened.",
  'Erneut versuchen': 'Try again',
  'Deine Entwürfe sind sicher.': 'Your drafts are safe.',
  // Refusal of the local service
  'Diese Startvorlage gibt es nicht.': "This starter template doesn't exist.",
}
