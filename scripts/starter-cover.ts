import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { type Canvas, setTextRenderer } from '@napi-rs/canvas'
import sharp from 'sharp'
import { readyToHyphenate } from '../src/models/slide/hyphenation.ts'
import type { Slide } from '../src/models/slide/slide-types.ts'
import { starterCoverUrl, starterImageUrl } from '../src/models/starter/starter-pictures.ts'
import { starterSlides } from '../src/models/starter/starter-slides.ts'
import type { StarterLanguage, StarterTemplate } from '../src/models/starter/starter-types.ts'
import { drawSlide } from '../src/render/slide-renderer.ts'
import { installNodeCanvas } from '../tests/support/node-canvas.ts'

// The system's own way of drawing letters is the one that browsers use.
setTextRenderer('system')
installNodeCanvas()

/** 432 x 540 pixels: sharp at the width of a card. */
const SCALE = 0.4

const publicFile = (address: string) => fileURLToPath(new URL(`../public${address}`, import.meta.url))

/** Where the finished picture of a template's first slide lies. */
export function starterCoverFile({ id }: StarterTemplate, language: StarterLanguage): string {
  return publicFile(starterCoverUrl(id, language))
}

async function coverSlide(template: StarterTemplate, language: StarterLanguage): Promise<Slide> {
  await readyToHyphenate(language)
  return starterSlides(template, language, {
    imageFor: (file) => starterImageUrl(file, { thumb: true }),
  })[0]!
}

/** Names everything that a cover shows: its texts, their layout, and the content of its photos. */
export async function coverContent(template: StarterTemplate, language: StarterLanguage): Promise<string> {
  const slide = await coverSlide(template, language)
  const hash = createHash('sha256').update(JSON.stringify(slide))
  for (const layer of [{ src: slide.image }, ...(slide.layers ?? [])]) {
    if ('src' in layer && layer.src) hash.update(readFileSync(publicFile(layer.src)))
  }
  return hash.digest('hex').slice(0, 32)
}

/** Draws a cover as small as the gallery shows it, and notes in the picture what it shows. */
export async function drawStarterCover(
  template: StarterTemplate,
  language: StarterLanguage,
): Promise<Buffer> {
  const canvas = new OffscreenCanvas(1, 1) as OffscreenCanvas & Canvas
  await drawSlide(canvas, await coverSlide(template, language), 0, 2, 'photo', '', '', 'en', { scale: SCALE })
  const { width, height } = canvas
  return sharp(canvas.data(), { raw: { width, height, channels: 4 } })
    .removeAlpha()
    .webp({ quality: 84, smartSubsample: true })
    .withExif({ IFD0: { ImageDescription: await coverContent(template, language) } })
    .toBuffer()
}
