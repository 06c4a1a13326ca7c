/** What settings, channels and help say. */
const texts: Readonly<Record<string, string>> = {
  // Connecting ChatGPT
  'Die ChatGPT-Verbindung konnte nicht geladen werden. Prüfe deine Internetverbindung und versuche es erneut.': "The ChatGPT connection couldn't be downloaded. Check your internet connection and try again.",
  'Die ChatGPT-Verbindung wird geladen … {percent} %': 'Downloading the ChatGPT connection… {percent}%',
  // First-run setup
  'Drei kurze Schritte, jeder lässt sich überspringen.': 'Three short steps; you can skip each one.',
  // About
  'Version': 'Version',
  // Help
  'Wähle unten links die Marke, für die du Konten verbinden willst.': 'At the bottom left, choose the brand you want to connect accounts for.',
}
export default texts
