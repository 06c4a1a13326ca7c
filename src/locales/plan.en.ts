/** What the calendar and the automations say. */
const texts: Readonly<Record<string, string>> = {
  'Wähle einen Termin für „{title}“.': 'Choose a time for “{title}”',
}
export default texts
