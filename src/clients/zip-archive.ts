/** Text, or bytes that are packed as they are: pictures don't get smaller. */
export type ArchiveEntries = Record<string, string | Uint8Array>

/** Packs files into a ZIP archive. The packer loads with the first one. */
export async function zipArchive(entries: ArchiveEntries): Promise<Blob> {
  const { strToU8, zip } = await import('fflate')
  const files = Object.entries(entries).map(
    ([name, content]) =>
      [name, typeof content === 'string' ? strToU8(content) : [content, { level: 0 }]] as const,
  )
  return new Promise((resolve, reject) => {
    zip(Object.fromEntries(files) as Parameters<typeof zip>[0], (error, archive) => {
      if (error) reject(error)
      else resolve(new Blob([archive as Uint8Array<ArrayBuffer>], { type: 'application/zip' }))
    })
  })
}
