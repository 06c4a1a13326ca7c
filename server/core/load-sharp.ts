import type sharp from 'sharp'

/** The image library, loaded with the first picture, so that the service starts without it. */
export async function loadSharp(): Promise<typeof sharp> {
  return (await import('sharp')).default
}
