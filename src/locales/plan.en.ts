/** What the calendar and the automations say. */
const texts: Readonly<Record<string, string>> = {
  'Wähle einen Termin für „{title}“.': 'Choose a time for “{title}”',
  'Diese Automation wurde inzwischen gelöscht. Du kannst sie neu starten.':
    'This automation has been deleted meanwhile. You can start it anew.',
}
export default texts
