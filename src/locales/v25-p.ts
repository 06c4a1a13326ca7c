export default {
  // Brand setup dialog, step "Kanäle verbinden"
  'Wähle, wohin {brand} postet.': 'Choose where {brand} posts.',
  'Wähle, wohin diese Marke postet.': 'Choose where this brand posts.',
  // Account rows of the channel list in settings and in publishing
  'Weitere Aktionen für {platform}': 'More actions for {platform}',
  'Verbindung prüfen': 'Check connection',
  '{platform} öffnen': 'Open {platform}',
  'Weiteres Konto hinzufügen': 'Add another account',
  'Konto für {platform}': '{platform} account',
  'Noch nicht verbunden': 'Not connected yet',
  'Konten neu laden': 'Reload accounts',
  'YouTube erneut verbinden': 'Reconnect YouTube',
  '{count} Konten verbunden': '{count} accounts connected',
  '{count} Kanäle verbunden': '{count} channels connected',
}
