export default {
  // Website field of a brand
  'Website': 'Website',
  'Website (optional)': 'Website (optional)',
  'deinemarke.de': 'yourbrand.com',
  'Aus Website ausfüllen': 'Fill in from website',
  // Review sheet of what was read from the website
  'Aus deiner Website': 'From your website',
  'Logo': 'Logo',
  'Logo gefunden': 'Logo found',
  'Ohne Logo': 'No logo',
  'Kein Logo gefunden': 'No logo found',
  'Wähle, was neben deinem Markennamen steht.': 'Choose what stands next to your brand name.',
  'Der Anfangsbuchstabe bleibt.': 'The first letter stays.',
  'Logo wählen': 'Choose logo',
  'Logo {n}': 'Logo {n}',
  'Keins': 'None',
  'Schon so gespeichert': 'Already saved',
  'Ein Thema pro Zeile.': 'One topic per line.',
  'Aufruf': 'Call to action',
  // Brand settings
  'Logo hochladen': 'Upload logo',
  'Logo entfernen': 'Remove logo',
  'Ein Thema pro Zeile, zum Beispiel: Morgenroutine': 'One topic per line, for example: morning routine',
  'Zum Beispiel: Jetzt kostenlos testen': 'For example: Try it free',
  // Brand set up from its website
  'Profil aus der Website übernommen': 'Profile taken from the website',
  'Profiltext': 'Profile text',
  '{n} Themen': '{n} topics',
  // Second line of a brand card
  '1 Kanal': '1 channel',
  '{n} Kanäle': '{n} channels',
  // Messages of the local service when a website cannot be read
  'Nur HTTPS-Websites können gelesen werden.': 'Only HTTPS websites can be read.',
  'Gib eine vollständige Website ein, zum Beispiel https://deinemarke.de.': 'Enter a full website address, for example https://yourbrand.com.',
  'Diese Adresse ist nicht öffentlich erreichbar.': "This address isn't publicly reachable.",
  'Die Website ist gerade nicht erreichbar.': "The website can't be reached right now.",
  'Auf der Website steht zu wenig lesbarer Text.': 'The website has too little readable text.',
  'Kein Logo gefunden. Der Anfangsbuchstabe bleibt.': 'No logo found. The first letter stays.',
}
