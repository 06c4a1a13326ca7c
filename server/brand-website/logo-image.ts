import type { Sharp } from 'sharp'
import { trimLogoPixels } from '../../src/models/slide/logo-trim.ts'
import { loadSharp } from '../core/load-sharp.ts'
import { type LogoKind, MAX_SVG_LENGTH } from './page-facts.ts'
import { hexOf } from './site-colors.ts'

export const MAX_LOGO_BYTES = 2_000_000
const logoSize = 512
const maxPixels = 25_000_000
const formats = ['png', 'jpeg', 'webp', 'gif', 'svg', 'avif', 'heif']

export interface LogoImage {
  png: Buffer
  width: number
  height: number
  sourceWidth: number
  sourceHeight: number
  /** Its main colour. */
  color: string | null
}

/** The drawing when it can neither run anything nor load anything, else null. Filters may work for minutes. */
export function safeSvg(source: string): string | null {
  if (!/<svg\b/i.test(source) || source.length > MAX_SVG_LENGTH) return null
  if (/<!DOCTYPE|<!ENTITY|<(?:script|foreignObject|iframe)\b|\bon[a-z]+\s*=|@import/i.test(source))
    return null
  if (/<(?:[\w-]+:)?filter\b|\bfilter\s*[=:]/i.test(source)) return null
  const links = source.matchAll(/(?:\bhref\s*=\s*["']?|\burl\(\s*["']?)\s*(.?)/gis)
  for (const [, start] of links) if (start !== '#') return null
  if (/\sxmlns\s*=/i.test(source)) return source
  return source.replace(/<svg\b/i, '$& xmlns="http://www.w3.org/2000/svg"')
}

/** The widest picture of an icon file, or null when it only holds old bitmaps. */
export function pngFromIco(bytes: Buffer): Buffer | null {
  if (bytes.length < 6 || bytes.readUInt16LE(0) !== 0 || bytes.readUInt16LE(2) !== 1) return null
  let widest: { width: number; png: Buffer } | null = null
  const count = Math.min(bytes.readUInt16LE(4), 64)
  for (let at = 6; at < 6 + count * 16 && at + 16 <= bytes.length; at += 16) {
    const width = bytes[at] || 256
    const start = bytes.readUInt32LE(at + 12)
    const png = bytes.subarray(start, start + bytes.readUInt32LE(at + 8))
    const isWhole = png.length >= 8 && png.length === bytes.readUInt32LE(at + 8)
    const isPng = isWhole && png.toString('latin1', 0, 8) === '\x89PNG\r\n\x1a\n'
    if (isPng && width > (widest?.width ?? 0)) widest = { width, png }
  }
  return widest?.png ?? null
}

/** Turns any picture that sites use for their logo into a small PNG without a margin. */
export async function normalizeLogoImage(bytes: Buffer, contentType: string): Promise<LogoImage> {
  if (bytes.length > MAX_LOGO_BYTES) throw new Error('image-too-large')
  const sharp = await loadSharp()
  const { source, isSvg } = readable(bytes, contentType)
  const limits = { limitInputPixels: maxPixels, pages: 1, failOn: 'error' } as const
  const { width, height, format } = await sharp(source, limits).metadata()
  if (!width || !height) throw new Error('no-dimensions')
  // A drawing that passed for a photo was looked through by nobody.
  if (!formats.includes(format ?? '') || (format === 'svg' && !isSvg)) throw new Error('unsupported-format')

  const density = Math.min(2400, Math.max(72, Math.round((72 * logoSize) / Math.max(width, height))))
  const png = await sharp(source, isSvg ? { ...limits, density } : limits)
    .resize({ width: logoSize, height: logoSize, fit: 'inside', withoutEnlargement: !isSvg })
    .png({ compressionLevel: 9 })
    .toBuffer()
  const trimmed = await withoutMargin(sharp(png))
  const raw = { width: trimmed.width, height: trimmed.height, channels: 4 } as const
  const logo = trimmed.changed
    ? await sharp(trimmed.data, { raw }).png({ compressionLevel: 9 }).toBuffer()
    : png
  return {
    png: logo,
    width: trimmed.width,
    height: trimmed.height,
    sourceWidth: isSvg ? logoSize : width,
    sourceHeight: isSvg ? Math.round((logoSize * height) / width) : height,
    color: await mainColor(sharp(logo)),
  }
}

function readable(bytes: Buffer, contentType: string): { source: Buffer; isSvg: boolean } {
  const start = bytes.toString('utf8', 0, 300)
  if (/svg/i.test(contentType) || /^\s*(?:<\?xml[^>]*>\s*)?<svg\b/i.test(start)) {
    const svg = safeSvg(bytes.toString('utf8'))
    if (!svg) throw new Error('unsafe-svg')
    return { source: Buffer.from(svg), isSvg: true }
  }
  if (!/icon/i.test(contentType) && bytes.toString('latin1', 0, 4) !== '\0\0\x01\0') {
    return { source: bytes, isSvg: false }
  }
  const png = pngFromIco(bytes)
  if (!png) throw new Error('unsupported-ico')
  return { source: png, isSvg: false }
}

async function withoutMargin(image: Sharp): Promise<ReturnType<typeof trimLogoPixels>> {
  const { data, info } = await image.ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return trimLogoPixels(data, info.width, info.height)
}

async function mainColor(image: Sharp): Promise<string | null> {
  const stats = await image.stats().catch(() => null)
  if (stats?.channels[3]?.max === 0) throw new Error('empty-image')
  return stats ? hexOf([stats.dominant.r, stats.dominant.g, stats.dominant.b]) : null
}

/** How much each place on a site speaks for a picture being the logo. */
export const LOGO_WEIGHTS: Readonly<Record<LogoKind, number>> = {
  manifest: 50,
  'apple-touch-icon': 46,
  'svg-icon': 42,
  'logo-svg': 40,
  'logo-img': 36,
  icon: 22,
  'og-image': 8,
  favicon: 6,
}

/** Large and square is best: the logo shows in a small tile. */
export function logoScore(kind: LogoKind, width: number, height: number): number {
  const short = Math.min(width, height)
  const ratio = Math.max(width, height) / Math.max(1, short)
  const wide = ratio > 1.3 ? 30 + Math.min(20, 4 * ratio) : 0
  return LOGO_WEIGHTS[kind] + (40 * Math.min(short, logoSize)) / logoSize - wide - (short < 32 ? 15 : 0)
}
