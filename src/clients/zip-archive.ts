import { strToU8, zipSync } from 'fflate'

/** Text, or bytes that are packed as they are: pictures don't get smaller. */
export type ArchiveEntries = Record<string, string | Uint8Array>

/** Packs files into a ZIP archive. */
export function zipArchive(entries: ArchiveEntries): Blob {
  const files = Object.entries(entries).map(
    ([name, content]) =>
      [name, typeof content === 'string' ? strToU8(content) : [content, { level: 0 }]] as const,
  )
  // `zip` leaves long texts to a worker, which the page's security policy blocks: it would never answer.
  const archive = zipSync(Object.fromEntries(files) as Parameters<typeof zipSync>[0])
  return new Blob([archive as Uint8Array<ArrayBuffer>], { type: 'application/zip' })
}
