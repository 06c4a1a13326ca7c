/** Slides are composed on a 1080 x 1350 canvas; taller pictures hold that composition in a band. */
export const SLIDE_WIDTH = 1080
export const SLIDE_HEIGHT = 1350

export type RenderFormatId = 'draft' | 'instagram' | 'tiktok' | 'youtubeShort'

interface Area {
  x: number
  y: number
  width: number
  height: number
}

export interface RenderFormat {
  id: RenderFormatId
  width: number
  height: number
  /** Where the 4:5 composition lies in the picture. */
  safe: Area
}

function format(id: RenderFormatId, height: number): Readonly<RenderFormat> {
  const safe = Object.freeze({
    x: 0,
    y: (height - SLIDE_HEIGHT) / 2,
    width: SLIDE_WIDTH,
    height: SLIDE_HEIGHT,
  })
  return Object.freeze({ id, width: SLIDE_WIDTH, height, safe })
}

export const RENDER_FORMATS: Readonly<Record<RenderFormatId, Readonly<RenderFormat>>> = Object.freeze({
  draft: format('draft', 1350),
  instagram: format('instagram', 1350),
  tiktok: format('tiktok', 1920),
  youtubeShort: format('youtubeShort', 1920),
})

/** A copy of the named format; an unknown name gives the draft format. */
export function renderGeometry(name: string = 'draft'): RenderFormat {
  const id = name === 'youtube' ? 'youtubeShort' : name
  const found = Object.hasOwn(RENDER_FORMATS, id)
    ? RENDER_FORMATS[id as RenderFormatId]
    : RENDER_FORMATS.draft
  return { ...found, safe: { ...found.safe } }
}
