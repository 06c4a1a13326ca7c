/** What the video studio and its service say. */
const texts: Readonly<Record<string, string>> = {
  'Der Ausschnitt läuft in Schleife, bis das Video endet.': 'The excerpt repeats until the video ends.',
  'Dein Video wird ohne Musik gesendet': 'Your video will be sent without music',
}
export default texts
