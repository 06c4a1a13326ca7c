/** What research and Discover say. */
const texts: Readonly<Record<string, string>> = {
  Slideshows: 'Slideshows',
  'z. B. 250000': 'e.g. 250000',
  'z. B. 10000': 'e.g. 10000',
  // what an own version of a found post becomes
  'Tipp-Liste': 'Tip list',
  'App-Promo': 'App promo',
}
export default texts
