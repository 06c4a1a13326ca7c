export default {
  'Kein passender Plattformabgleich.': 'No matching platform check.',
  'Die Plattform hat den Beitrag abgelehnt. Es wurde nichts gesendet. Prüfe den Inhalt und starte den Kanal neu.': 'The platform refused the post. Nothing was sent. Check the content and start the channel again.',
}
