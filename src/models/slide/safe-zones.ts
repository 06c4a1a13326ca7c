import { clamp, roundTo } from '../core/numbers.ts'
import { RENDER_FORMATS, SLIDE_HEIGHT, SLIDE_WIDTH } from './render-formats.ts'
import { sharedArea } from './shared-area.ts'
import type { Frame } from './slide-types.ts'

export const SAFE_ZONE_PLATFORMS = Object.freeze(['tiktok', 'instagram', 'shorts'] as const)
export type SafeZonePlatform = (typeof SAFE_ZONE_PLATFORMS)[number]
export const DEFAULT_SAFE_ZONE_PLATFORM: SafeZonePlatform = 'tiktok'

/** Where a platform lays its own controls over a slide, or cuts the slide off. */
export interface SafeZone extends Frame {
  id: string
  kind: 'rail' | 'caption' | 'badge' | 'crop'
  label: string
}

type Pixels = [x: number, y: number, width: number, height: number]

function onSlide(id: string, kind: SafeZone['kind'], label: string, [x, y, width, height]: Pixels): SafeZone {
  return {
    id,
    kind,
    label,
    x: x / SLIDE_WIDTH,
    y: y / SLIDE_HEIGHT,
    width: width / SLIDE_WIDTH,
    height: height / SLIDE_HEIGHT,
  }
}

/** Measured on the tall picture, of which the slide fills the middle: what lies outside is cut off. */
function onTallPicture(id: string, kind: SafeZone['kind'], label: string, pixels: Pixels): SafeZone {
  const [x, y, width, height] = pixels
  const zone = onSlide(id, kind, label, [x, y - RENDER_FORMATS.tiktok.safe.y, width, height])
  const top = clamp(zone.y, 0, 1)
  return { ...zone, y: top, height: clamp(zone.y + zone.height, 0, 1) - top }
}

const ZONES: Readonly<Record<SafeZonePlatform, readonly SafeZone[]>> = Object.freeze({
  tiktok: [
    onTallPicture('tiktok-rail', 'rail', 'Bedienelemente', [940, 700, 140, 780]),
    onTallPicture('tiktok-caption', 'caption', 'Beschreibung', [0, 1480, 1080, 440]),
  ],
  shorts: [
    onTallPicture('shorts-rail', 'rail', 'Bedienelemente', [930, 860, 150, 580]),
    onTallPicture('shorts-caption', 'caption', 'Titel und Kanal', [0, 1440, 1080, 480]),
  ],
  instagram: [
    onSlide('instagram-counter', 'badge', 'Zähler', [940, 24, 116, 72]),
    onSlide('instagram-grid-left', 'crop', 'Raster', [0, 0, 34, 1350]),
    onSlide('instagram-grid-right', 'crop', 'Raster', [1046, 0, 34, 1350]),
  ],
})

export interface MoveBounds {
  xMin?: number
  yMin?: number
  xMax?: number
  yMax?: number
  minWidth?: number
  minHeight?: number
}

export function normalizeSafeZonePlatform(value: unknown): SafeZonePlatform {
  if (value === 'youtube' || value === 'youtubeShort') return 'shorts'
  return SAFE_ZONE_PLATFORMS.find((platform) => platform === value) ?? DEFAULT_SAFE_ZONE_PLATFORM
}

export function safeZoneRects(platform?: unknown): SafeZone[] {
  return ZONES[normalizeSafeZonePlatform(platform)].map((zone) => ({ ...zone }))
}

/** The zones that a box really reaches into; grazing one is no conflict. */
export function safeZoneConflicts(box: Frame | null | undefined, platform?: unknown): SafeZone[] {
  if (!box || !(box.width > 0) || !(box.height > 0)) return []
  return safeZoneRects(platform).filter((zone) => {
    const { width, height } = sharedArea(box, zone)
    if (width === 0 || height === 0) return false
    // Whole hundredths of a pixel: a box that reaches exactly the limit is in conflict on every side.
    const pixels = roundTo(Math.min(width * SLIDE_WIDTH, height * SLIDE_HEIGHT), 2)
    return (width * height) / (box.width * box.height) >= 0.03 || pixels >= 6
  })
}

/** The box moved, and only where needed made smaller, out of the platform's zones; `null` when it may stay. */
export function moveIntoSafeZone(box: Frame, platform?: unknown, bounds: MoveBounds = {}): Frame | null {
  if (safeZoneConflicts(box, platform).length === 0) return null
  const { xMin = 0, yMin = 0, xMax = 1, yMax = 1, minWidth = 0.02, minHeight = 0.02 } = bounds
  const zones = safeZoneRects(platform)
  const crops = zones.filter((zone) => zone.kind === 'crop')
  const left = Math.max(xMin, ...crops.filter((zone) => zone.x === 0).map((zone) => zone.width))
  const bottom = Math.min(yMax, zones.find((zone) => zone.kind === 'caption')?.y ?? yMax)

  const height = Math.max(minHeight, Math.min(box.height, bottom - yMin))
  const y = clamp(box.y, yMin, Math.max(yMin, bottom - height))

  const besideBox = zones.filter((zone) => {
    if (zone.kind === 'crop') return zone.x > 0
    return zone.kind !== 'caption' && zone.y < y + height && zone.y + zone.height > y
  })
  const right = Math.min(xMax, ...besideBox.map((zone) => zone.x))
  const width = Math.max(minWidth, Math.min(box.width, right - left))
  const x = clamp(box.x, left, Math.max(left, right - width))

  const moved = { x: roundTo(x, 4), y: roundTo(y, 4), width: roundTo(width, 4), height: roundTo(height, 4) }
  const isSame =
    moved.x === box.x && moved.y === box.y && moved.width === box.width && moved.height === box.height
  return isSame ? null : moved
}
