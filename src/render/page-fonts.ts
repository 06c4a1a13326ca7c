import { FONT_OPTIONS } from '../models/slide/fonts.ts'
import { onHyphenationLoad, provideHyphenation } from '../models/slide/hyphenation.ts'
import { loadHyphenationPatterns } from '../models/slide/hyphenation-patterns.ts'
import { forgetFits, type MeasureContext, rememberFits } from '../models/slide/text-measure.ts'
import type { Typography } from '../models/slide/typography.ts'

/*
 * The fonts shipped with the program, as faces of the page. A face loads when something asks for it.
 */

provideHyphenation(loadHyphenationPatterns)

const declared = new Map<string, FontFace>()
const listeners = new Set<() => void>()
/** By then, a browser that tells of loaded fonts has done so. */
const UNTOLD_AFTER_MS = 50
let revision = 0
let watching = false

function fontsLoaded(): void {
  forgetFits()
  revision++
  for (const listener of listeners) listener()
}

/** Before 26.2, Safari never says that fonts have finished loading. Each face does. */
function followFace({ loaded }: FontFace): void {
  const tell = () => {
    const known = revision
    setTimeout(() => revision === known && fontsLoaded(), UNTOLD_AFTER_MS)
  }
  loaded.then(tell, () => {})
}

function isPageContext(ctx: MeasureContext): boolean {
  return (
    ctx instanceof CanvasRenderingContext2D ||
    (typeof OffscreenCanvasRenderingContext2D !== 'undefined' &&
      ctx instanceof OffscreenCanvasRenderingContext2D)
  )
}

function isFontReady(weight: number | string, family: string): boolean {
  // Fonts that the page doesn't know count as loaded.
  declareFonts()
  try {
    return document.fonts.check(`${weight} 16px ${family}`)
  } catch {
    return false
  }
}

function watchFonts(): void {
  if (watching || typeof document === 'undefined' || !document.fonts) return
  watching = true
  document.fonts.addEventListener('loadingdone', ({ fontfaces }) => {
    // Told of a failure, pictures would be drawn anew and ask for the same file again, without end. Safari names none.
    if (fontfaces?.length !== 0) fontsLoaded()
  })
  // Long words then break at other places.
  onHyphenationLoad(fontsLoaded)
  rememberFits({ covers: isPageContext, isFontReady })
}

function declareFace(family: string, weight: number, source: string): void {
  const key = `${family}|${weight}`
  const known = declared.get(key)
  if (known && known.status !== 'error') return
  if (known) document.fonts.delete(known)
  const face = new FontFace(family, `url("${source}")`, { weight: String(weight) })
  document.fonts.add(face)
  followFace(face)
  declared.set(key, face)
}

let areDeclared = false

/** Makes the page know every slide font. After a file has failed to load, it gets another try. */
function declareFonts(): void {
  if (areDeclared) return
  areDeclared = true
  for (const font of FONT_OPTIONS) {
    const family = font.family.split(',')[0]!.replaceAll('"', '')
    for (const weight of font.weights) {
      const source = font.sources?.[weight] ?? font.source
      if (source) declareFace(family, weight, source)
    }
  }
}

/** Waits until the fonts can be drawn with. One that fails is drawn with its fallback. */
export async function loadTypographyFonts(
  ...typographies: Pick<Typography, 'family' | 'weight'>[]
): Promise<void> {
  if (typeof document === 'undefined' || !document.fonts) return
  watchFonts()
  declareFonts()
  const loads = await Promise.allSettled(
    typographies.map(({ family, weight }) => document.fonts.load(`${weight} 48px ${family}`)),
  )
  if (loads.some((load) => load.status === 'rejected')) areDeclared = false
}

/** Whether texts in these fonts are measured as they will be drawn. */
export function areFontsReady(typographies: readonly Pick<Typography, 'family' | 'weight'>[]): boolean {
  if (typeof document === 'undefined' || !document.fonts) return true
  return typographies.every(({ family, weight }) => isFontReady(weight, family))
}

let measuring: CanvasRenderingContext2D | null = null

/** The page's one context for measuring text, which nothing is drawn on; `null` without a page. */
export function measureContext(): CanvasRenderingContext2D | null {
  if (typeof document === 'undefined') return null
  watchFonts()
  measuring ??= document.createElement('canvas').getContext('2d')
  return measuring
}

/** Rises whenever fonts have finished loading: what was drawn before may look different now. */
export function fontLoadRevision(): number {
  return revision
}

/** Calls the listener after every rise of the revision; answers how to stop. */
export function subscribeFontLoads(listener: () => void): () => void {
  watchFonts()
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
