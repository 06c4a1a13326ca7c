export default {
  // Results: title of the empty state when there are no numbers yet
  'Noch keine Zahlen': 'No numbers yet',
  'Höchster ×N': 'Highest ×N',
  // Titles of the three sample slides drawn by the shared empty state
  'Weniger ist mehr': 'Less is more',
  'POV: Morgen': 'POV: mornings',
  '10-Min-Reset': '10-min reset',
  // Hint
  'Verbinde deine Konten. Gepostet wird nur mit deinem Klick.': 'Connect your accounts. Nothing is posted without your click.',
}
