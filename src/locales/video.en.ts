/** What the video studio and its service say. */
const texts: Readonly<Record<string, string>> = {
  'Der Ausschnitt läuft in Schleife, bis das Video endet.': 'The excerpt repeats until the video ends.',
}
export default texts
