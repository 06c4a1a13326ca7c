import { type JSX, memo, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useAnotherTry } from '../../../clients/use-another-try.ts'
import { isBehindText } from '../../../models/editor/slide-elements.ts'
import { readabilityFonts } from '../../../models/slide/readability.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import type { Slide, SlideLayer, TextRole } from '../../../models/slide/slide-types.ts'
import { isTextRoleVisible } from '../../../models/slide/text-frames.ts'
import { drawnRank, referenceTextBoxes } from '../../../models/slide/text-sizing.ts'
import type { DesignedSlide, SlideMarks } from '../../../render/designed-slide.ts'
import { fontLoadRevision, loadTypographyFonts, subscribeFontLoads } from '../../../render/page-fonts.ts'
import { loadRenderImage } from '../../../render/render-images.ts'
import { layerMargin, paintLayerCanvas, paintMarkCanvas, paintRoleCanvas } from './paint-elements.ts'

/** The texts and layers of a slide, each on a canvas of its own: only the one that changes is drawn anew. */
export function PaintedElements({
  slide,
  scale,
  editingId,
  marked,
  ...marks
}: {
  slide: Slide
  /** Pixels of the page per pixel of the slide. */
  scale: number
  editingId: string | null
  /** The slide as it is stored: typing moves neither brand nor progress. */
  marked: Slide
} & SlideMarks): JSX.Element {
  const fonts = useSyncExternalStore(subscribeFontLoads, fontLoadRevision)
  const wanted = readabilityFonts(slide)
  const key = wanted.map(({ family, weight }) => `${weight} ${family}`).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names the fonts
  useEffect(() => {
    void loadTypographyFonts(...wanted)
  }, [key])

  const shown = slide.layers.filter((layer) => layer.visible && layer.opacity > 0)
  const layers = (behind: boolean) =>
    shown
      .filter((layer) => isBehindText(slide, layer) === behind)
      .map((layer) => <PaintedLayer key={layer.id} layer={layer} scale={scale} fonts={fonts} />)
  const mark = (name: 'brand' | 'progress') => {
    const { brandPlacement, progressStyle } = marked.design ?? {}
    const kind = name === 'brand' ? marks.brand && brandPlacement : progressStyle
    return (
      kind &&
      kind !== 'none' && (
        <PaintedMark slide={marked as DesignedSlide} mark={name} marks={marks} scale={scale} fonts={fonts} />
      )
    )
  }
  return (
    <div className="stage-paint" aria-hidden="true">
      {layers(true)}
      {mark('brand')}
      {slide.design &&
        (['title', 'body'] as const).map(
          (role) =>
            (isTextRoleVisible(slide, role) || editingId === role) && (
              <PaintedRole
                key={role}
                slide={slide as DesignedSlide}
                role={role}
                scale={scale}
                fonts={fonts}
              />
            ),
        )}
      {mark('progress')}
      {layers(false)}
    </div>
  )
}

/** What a text looks like and where it stands: the design without what only concerns the other text. */
function roleKey({ design, ...slide }: DesignedSlide, role: TextRole): string {
  const other = role === 'title' ? 'body' : 'title'
  const keys = Object.entries(design).filter(([key]) => !key.startsWith(other) && !key.startsWith('image'))
  // Without a place of its own, a text follows the other one, or the picture.
  const place = referenceTextBoxes(design)[role]
  return JSON.stringify([slide[role], drawnRank({ ...slide, design }) !== null, place, keys])
}

const PaintedRole = memo(function PaintedRole({
  slide,
  role,
  scale,
  fonts,
}: {
  slide: DesignedSlide
  role: TextRole
  scale: number
  fonts: number
}): JSX.Element {
  const canvas = useRef<HTMLCanvasElement>(null)
  const key = roleKey(slide, role)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what the text looks like
  useLayoutEffect(() => {
    if (canvas.current && scale > 0) paintRoleCanvas(canvas.current, slide, role, scale)
  }, [key, scale, fonts])
  return <canvas ref={canvas} className="stage-role" />
})

function PaintedMark({
  slide,
  mark,
  marks,
  scale,
  fonts,
}: {
  slide: DesignedSlide
  mark: 'brand' | 'progress'
  marks: SlideMarks
  scale: number
  fonts: number
}): JSX.Element {
  const canvas = useRef<HTMLCanvasElement>(null)
  const key = JSON.stringify([slide.design, drawnRank(slide) !== null, marks])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what it looks like
  useLayoutEffect(() => {
    if (canvas.current && scale > 0) paintMarkCanvas(canvas.current, slide, mark, marks, scale)
  }, [key, scale, fonts])
  return <canvas ref={canvas} className="stage-role" />
}

function usePicture(src: string | null): HTMLImageElement | null {
  const [loaded, setLoaded] = useState<{ src: string; picture: HTMLImageElement } | null>(null)
  const { attempt, missed } = useAnotherTry()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads it once more
  useEffect(() => {
    if (!src) return
    let isWanted = true
    loadRenderImage(src).then(
      (picture) => isWanted && setLoaded({ src, picture }),
      // The sticker's frame stays, so that it can be replaced.
      missed,
    )
    return () => {
      isWanted = false
    }
  }, [src, attempt])
  return loaded?.src === src ? loaded.picture : null
}

const PLACED = ['id', 'x', 'y', 'rotation', 'opacity', 'visible', 'locked', 'groupId']

const PaintedLayer = memo(function PaintedLayer({
  layer,
  scale,
  fonts,
}: {
  layer: SlideLayer
  scale: number
  fonts: number
}): JSX.Element {
  const canvas = useRef<HTMLCanvasElement>(null)
  const picture = usePicture(layer.type === 'image' ? layer.src : null)
  // Moving or turning it needs no new drawing.
  const key = JSON.stringify(layer, (name, value) => (PLACED.includes(name) ? undefined : value))
  const drawnFonts = layer.type === 'text' ? fonts : 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what the layer looks like
  useLayoutEffect(() => {
    if (canvas.current && scale > 0) paintLayerCanvas(canvas.current, layer, picture, scale)
  }, [key, picture, scale, drawnFonts])

  const margin = layerMargin(layer)
  const [width, height] = [layer.width * SLIDE_WIDTH + 2 * margin, layer.height * SLIDE_HEIGHT + 2 * margin]
  const [left, top] = [layer.x * SLIDE_WIDTH - margin, layer.y * SLIDE_HEIGHT - margin]
  return (
    <canvas
      ref={canvas}
      className="stage-layer"
      style={{
        width: width * scale,
        height: height * scale,
        opacity: layer.opacity,
        transform: `translate(${left * scale}px, ${top * scale}px) rotate(${layer.rotation}deg)`,
      }}
    />
  )
})
