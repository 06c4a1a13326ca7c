/** Of a cover inside it. A small one can unpack to a gigabyte, and a larger one is passed over. */
const maxCoverPixels = 16_000_000
const formats = ['aac', 'aiff', 'caf', 'flac', 'matroska', 'mov', 'mp3', 'ogg', 'wav']

/**
 * How media programs are told to open a recording, music or the sound of a video. Left to themselves they go by the
 * content: a playlist in a file named like a recording would bring other files of this computer into a film.
 */
export function soundInput(path: string): string[] {
  return ['-format_whitelist', formats.join(), '-max_pixels', String(maxCoverPixels), '-i', path]
}
