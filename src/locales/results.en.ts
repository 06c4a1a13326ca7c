/** What the results say. */
const texts: Readonly<Record<string, string>> = {
  '{count} Aufrufe': '{count} views',
  '{count} Follower': '{count} followers',
  'Zu viele offene Anmeldungen.': 'Too many open sign-ins.',
}
export default texts
