import type sharp from 'sharp'

/** A small file can unpack to gigabytes. No photo that people may add has more pixels than this. */
const maxPixels = 100_000_000

/**
 * The image library, loaded with the first picture, so that the service starts without it. Whoever reads a picture
 * may allow fewer pixels than everybody.
 */
export async function loadSharp(): Promise<typeof sharp> {
  const library = (await import('sharp')).default
  return new Proxy(library, {
    apply(open, _self, [input, options]: Parameters<typeof sharp>) {
      const isFile = typeof input === 'string' || ArrayBuffer.isView(input)
      return open(input, isFile ? { limitInputPixels: maxPixels, ...options } : options)
    },
  })
}
