import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { Canvas, GlobalFonts, Image, Path2D } from '@napi-rs/canvas'
import { FONT_OPTIONS } from '../../src/models/slide/fonts.ts'

const publicFile = (address: string) => fileURLToPath(new URL(`../../public${address}`, import.meta.url))

const nativeSource = Object.getOwnPropertyDescriptor(Image.prototype, 'src')!

/** Loads the interface's static pictures by the addresses that a page uses. */
class PageImage extends Image {
  constructor() {
    super()
    Object.defineProperty(this, 'src', {
      set: (address: string) => {
        const content = address.startsWith('data:') ? address : readFileSync(publicFile(address))
        nativeSource.set!.call(this, content)
      },
    })
  }
}

/** Makes Node know the slide fonts under the weights that pages declare for them. */
export function registerSlideFonts(): void {
  for (const { family, weights, sources, source } of FONT_OPTIONS) {
    const name = family.split(',')[0]!.replaceAll('"', '')
    for (const weight of weights) {
      GlobalFonts.registerFromPath(publicFile(sources?.[weight] ?? source!), name, { weight })
    }
  }
}

/** Gives Node what slides are drawn with in a page: canvases, images, paths and the same font files. */
export function installNodeCanvas(): void {
  registerSlideFonts()
  Object.assign(globalThis, { OffscreenCanvas: Canvas, Image: PageImage, Path2D })
}
