/** What the video studio and its service say. */
const texts: Readonly<Record<string, string>> = {
  'Deine Slides haben keinen Text.': 'Your slides have no text.',
  'Deine Aufnahme ist älter als diese Slides.': 'Your recording is older than these slides.',
  'Deine eigenen Untertitel wurden ersetzt.': 'Your own captions were replaced.',
  'Slide {v0} sagt jetzt etwas anderes als deine Untertitel.': 'Slide {v0} now says something different from your captions.',
  'Schalte dazu in den Systemeinstellungen unter „Tastatur“ das Diktat für {v0} ein.': 'Turn on Dictation for {v0} in System Settings, under “Keyboard”.',
  'Untertitel sagen noch etwas anderes.': 'Captions still say something else.',
  'Instagram nimmt Reels erst ab 3 Sekunden an.': 'Instagram only takes Reels of 3 seconds or more.',
  'Slide-Text übernehmen': 'Use the slide’s text',
  'Szene zurückholen': 'Bring back a scene',
  'Ohne zusätzliche Musik': 'No extra music',
  'Musik deines Videos': 'Your video’s music',
  'In deinem Video ist nur deine Aufnahme zu hören.': 'Only your recording can be heard in your video.',
  'Dein Video hat keine eigene Musik.': 'Your video has no music of its own.',
  'Im Video-Studio ändern': 'Change it in the video studio',
  'Der Ausschnitt läuft in Schleife, bis das Video endet.': 'The excerpt repeats until the video ends.',
  // Elsewhere, the same German word shows what is hidden: the places stay empty.
  'Einblenden{movement}': 'Fade in{movement}',
  'Einblenden{line}': 'Entrance{line}',
  // A key that is held down.
  halten: 'hold',
  'Lange Beschreibung: auf YouTube kann ihr Ende fehlen': 'Long description: its end may be missing on YouTube',
  'Statt deiner Musik spielt ein ruhiges Ersatzstück': 'A quiet stand-in piece will play instead of your music',
  'Dein Video zeigt die Slides in anderer Reihenfolge': 'Your video shows the slides in another order',
  'Alle Slides kürzen': 'Shorten all slides',
  'Wie in der Slideshow ordnen': 'Order as in the slideshow',
  'Das Video benötigt 2–{v0} Szenen.': 'The video needs 2–{v0} scenes.',
  'Datei zu groß (max. 80 MB).': 'File too large (max. 80 MB).',
  'Der Export wurde abgebrochen.': 'The export was canceled.',
  'Für Videos fehlt auf diesem Mac das Programm ffmpeg. Du bekommst es samt ffprobe mit Homebrew (brew.sh): Gib im Terminal „brew install ffmpeg-full“ ein.': 'Videos need the program ffmpeg, which this Mac lacks. You get it, with ffprobe, from Homebrew (brew.sh): type “brew install ffmpeg-full” in Terminal.',
  'Das Programm ffmpeg auf diesem Mac ist zu alt, unvollständig oder beschädigt. Ein vollständiges bekommst du mit Homebrew (brew.sh): Gib im Terminal „brew install ffmpeg-full“ ein.':
    'The program ffmpeg on this Mac is too old, incomplete or damaged. You get a complete one from Homebrew (brew.sh): type “brew install ffmpeg-full” in Terminal.',
  'Deinem Computer fehlt dafür Arbeitsspeicher. Schließe andere Programme und versuche es noch einmal. Hat macOS das Programm ffmpeg blockiert, erlaube es in den Systemeinstellungen unter „Datenschutz & Sicherheit“.':
    'Your computer lacks the memory for this. Close other programs and try again. If macOS has blocked the program ffmpeg, allow it in System Settings under “Privacy & Security”.',
  'Szene verschieben': 'Move shot',
  'Ungültiges Video-Projekt.': 'Invalid video project.',
  'Unbekanntes Format.': 'Unknown format.',
}
export default texts
