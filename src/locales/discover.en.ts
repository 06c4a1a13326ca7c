/** What research and Discover say. */
const texts: Readonly<Record<string, string>> = {
  Slideshows: 'Slideshows',
  'z. B. 250000': 'e.g. 250000',
  'z. B. 10000': 'e.g. 10000',
  'Weitere gemerkte Slideshows zeigen': 'Show other saved slideshows',
  // a search that lost its worker
  'Suche wartet': 'Search is waiting',
  'Sie startet, sobald das Recherche-Fenster frei ist.': 'It starts as soon as the research window is free.',
  'Sie geht von selbst weiter, sobald das Recherche-Fenster wieder da ist. Deine Treffer sind gespeichert.': 'It goes on by itself once the research window is back. Your results are saved.',
  // what an own version of a found post becomes
  'Tipp-Liste': 'Tip list',
  'App-Promo': 'App promo',
}
export default texts
