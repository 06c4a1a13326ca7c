/** Everything that an answer brings, or null as soon as it is more than the limit. The rest is never loaded. */
export async function readUpTo(
  answer: AsyncIterable<Uint8Array> | null,
  maxBytes: number,
): Promise<Buffer | null> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer ?? []) {
    size += chunk.length
    // Leaving the loop ends the transfer.
    if (size > maxBytes) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
