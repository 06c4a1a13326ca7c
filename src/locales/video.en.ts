/** What the video studio and its service say. */
const texts: Readonly<Record<string, string>> = {
  'Der Ausschnitt läuft in Schleife, bis das Video endet.': 'The excerpt repeats until the video ends.',
  // Elsewhere, the same German word shows what is hidden: the places stay empty.
  'Einblenden{movement}': 'Fade in{movement}',
  'Einblenden{line}': 'Entrance{line}',
  // A key that is held down.
  halten: 'hold',
  'Dein Video wird ohne Musik gesendet': 'Your video will be sent without music',
  'Das Video benötigt 2–{v0} Szenen.': 'The video needs 2–{v0} scenes.',
  'Datei zu groß (max. 80 MB).': 'File too large (max. 80 MB).',
  'Der Export wurde abgebrochen.': 'The export was canceled.',
  'Für Videos fehlt auf diesem Mac das Programm ffmpeg.': 'Videos need the program ffmpeg, which this Mac lacks.',
  'Szene verschieben': 'Move shot',
  'Ungültiges Video-Projekt.': 'Invalid video project.',
  'Unbekanntes Format.': 'Unknown format.',
}
export default texts
