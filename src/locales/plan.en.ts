/** What the calendar and the automations say. */
const texts: Readonly<Record<string, string>> = {}
export default texts
