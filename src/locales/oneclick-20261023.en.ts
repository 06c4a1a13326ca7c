export default {
  // Publish dialog: post copy
  'Texte und Hashtags werden automatisch erstellt …': 'Writing copy and hashtags automatically …',
  'Texte werden an den aktuellen Entwurf angepasst …': 'Updating the copy to match your draft …',
  'Automatisch erstellt': 'Written automatically',
  'Aus deinen Slides erstellt': 'Written from your slides',
  'neu erstellen': 'rewrite',
  'Hashtags': 'Hashtags',
  'Hashtags werden recherchiert …': 'Finding hashtags …',
  '#thema #nische': '#topic #niche',
  // Publish dialog: rights remembered per brand
  'Für diese Marke merken': 'Remember for this brand',
  'Rechte für diese Marke bestätigt': 'Rights confirmed for this brand',
  'Nicht mehr merken': 'Stop remembering',
  // Pre-publish checklist
  'Texte werden automatisch erstellt …': 'Writing copy automatically …',
  'Beitragstexte fehlen ({count})': 'Post copy missing ({count})',
  'Instagram-Beschreibung zu kurz ({count}/60 Zeichen)': 'Instagram caption too short ({count}/60 characters)',
  'TikTok-Beschreibung zu kurz ({count}/60 Zeichen)': 'TikTok description too short ({count}/60 characters)',
  'YouTube-Beschreibung zu kurz ({count}/60 Zeichen)': 'YouTube description too short ({count}/60 characters)',
  'TikTok- & YouTube-Beschreibung zu kurz ({count}/60 Zeichen)': 'TikTok & YouTube description too short ({count}/60 characters)',
  '1 Slide anpassen': 'Adjust 1 slide',
  '{count} Slides anpassen': 'Adjust {count} slides',
  'Slides {list}': 'Slides {list}',
  'Automatisch beheben': 'Fix automatically',
  'Slides werden angepasst …': 'Adjusting slides …',
  // Publish-copy service messages
  'Bitte ausdrücklich wählen.': 'Please choose explicitly.',
  'Dieser Entwurf liegt im Papierkorb.': 'This draft is in the trash.',
  'Zuerst einen vollständigen Entwurf mit 2–35 Slides speichern.': 'Save a complete draft with 2–35 slides first.',
  'Diese Vorlage ist noch nicht übersetzt. Übersetze sie zuerst im Editor.': 'This template isn’t translated yet. Translate it in the editor first.',
  'Die KI hat unvollständige Beitragstexte geliefert.': 'The AI returned incomplete post copy.',
  'Die Beitragstexte konnten nicht erstellt werden.': 'The post copy could not be written.',
}
