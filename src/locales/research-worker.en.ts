/** What the research worker says, in its own page and in the events of a search. */
const texts: Readonly<Record<string, string>> = {
  'Mit lokalem Dienst verbunden.': 'Connected to the local service.',
  'Diese Seite übernehmen': 'Capture this page',
  'Automatische Recherche': 'Automatic research',
}
export default texts
