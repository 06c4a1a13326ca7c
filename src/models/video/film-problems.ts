/**
 * Why there can't be a film before its owner has done something about it. German. A post that needs one says it; of other
 * errors it says only that nothing was sent.
 */
export const FILM_PROBLEMS = Object.freeze({
  noProgram:
    'Für Videos fehlt auf diesem Mac das Programm ffmpeg. Du bekommst es samt ffprobe mit Homebrew (brew.sh): Gib im Terminal „brew install ffmpeg-full“ ein.',
  unfitProgram:
    'Das Programm ffmpeg auf diesem Mac ist zu alt, unvollständig oder beschädigt. Ein vollständiges bekommst du mit Homebrew (brew.sh): Gib im Terminal „brew install ffmpeg-full“ ein.',
  // Linux ends whoever takes the most memory once there is none left, a Mac whatever it doesn't trust.
  endedProgram:
    'Deinem Computer fehlt dafür Arbeitsspeicher. Schließe andere Programme und versuche es noch einmal. Hat macOS das Programm ffmpeg blockiert, erlaube es in den Systemeinstellungen unter „Datenschutz & Sicherheit“.',
  noSound: 'Musik ist stumm, zu leise oder übersteuert.',
})

/** Whether a stored text is one of them. */
export const isFilmProblem = (text: unknown): boolean => Object.values<unknown>(FILM_PROBLEMS).includes(text)
