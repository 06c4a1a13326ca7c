/** What the results say. */
const texts: Readonly<Record<string, string>> = {
  'Zu viele offene Anmeldungen.': 'Too many open sign-ins.',
}
export default texts
