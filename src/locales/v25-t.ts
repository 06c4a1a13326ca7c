export default {
  // Website field of a brand
  'Website': 'Website',
  'Website (optional)': 'Website (optional)',
  'Aus Website ausfüllen': 'Fill in from website',
  // Review sheet of what was read from the website
  'Aus deiner Website': 'From your website',
  'Logo': 'Logo',
  'Logo gefunden': 'Logo found',
  'Ohne Logo': 'No logo',
  'Kein Logo gefunden': 'No logo found',
  'Wähle, was neben deinem Markennamen steht.': '',
  'Der Anfangsbuchstabe bleibt.': 'The first letter stays.',
  'Logo wählen': 'Choose logo',
  'Logo {n}': 'Logo {n}',
  'Keins': 'None',
  'Schon so gespeichert': 'Already saved',
  'Ein Thema pro Zeile.': 'One topic per line.',
  'Aufruf': 'Call to action',
  // Brand settings
  'Logo entfernen': 'Remove logo',
  'Ein Thema pro Zeile, zum Beispiel: Morgenroutine': '',
  'Zum Beispiel: Jetzt kostenlos testen': 'For example: Try it free',
  // Brand set up from its website
  'Profil aus der Website übernommen': '',
  'Profiltext': 'Profile text',
  '{n} Themen': '{n} topics',
  // Second line of a brand card
  '1 Kanal': '1 channel',
  '{n} Kanäle': '{n} channels',
  // Messages of the local service when a website cannot be read
  'Nur HTTPS-Websites können gelesen werden.': 'Only HTTPS websites can be read.',
  'Diese Adresse ist nicht öffentlich erreichbar.': '',
  'Die Website ist gerade nicht erreichbar.': '',
  'Auf der Website steht zu wenig lesbarer Text.': '',
  'Kein Logo gefunden. Der Anfangsbuchstabe bleibt.': '',
}
