import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { readAsDataUrl } from '../../clients/read-as-data-url.ts'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { animatedLayers } from '../../models/video/video-frame.ts'
import type { VideoProject } from '../../models/video/video-project.ts'
import { sizedContext } from '../../render/canvas.ts'
import { encodePicture } from '../../render/encode-picture.ts'
import {
  prepareSlideAssets,
  type SlideAsset,
  type SlideAssets,
  type SlideLook,
} from '../../render/video/slide-assets.ts'

export const PREVIEW_WIDTH = 480
const THUMBNAIL_WIDTH = 54
const MAX_VARIANTS = 4

interface Still {
  asset: SlideAsset
  thumbnail: string
}

export interface Stills {
  assets: SlideAssets
  thumbnails: ReadonlyMap<number, string>
  /** How many slides are still to be drawn. */
  rendering: number
}

/** What a slide looks like in the video, as text: its own timing plays no part. */
function variantKeys(project: VideoProject, { slides, theme, brand, image, language }: SlideLook): string[] {
  const animated = animatedLayers(project)
  const shared = [project.export.preset, theme, brand, image, language].join('|')
  return slides.map(({ videoDurationSeconds, videoTransition, ...slide }, index) => {
    const moving = animated.get(index)?.join(',') ?? ''
    return `${shared}|${index}/${slides.length}|${JSON.stringify(slide)}#${moving}`
  })
}

async function thumbnailOf({ base, sprites, width: fullWidth }: SlideAsset): Promise<string> {
  if (!base) return ''
  const width = Math.round(THUMBNAIL_WIDTH * Math.min(2, Math.max(1, devicePixelRatio)))
  const height = Math.round((width * base.height) / base.width)
  const ctx = sizedContext(new OffscreenCanvas(1, 1), width, height)
  ctx.drawImage(base, 0, 0, width, height)
  // The texts that move belong to the slide, too.
  const scale = width / fullWidth
  for (const { canvas, x, y, width: w, height: h } of sprites.values()) {
    ctx.drawImage(canvas, x * scale, y * scale, w * scale, h * scale)
  }
  const canvas = ctx.canvas as OffscreenCanvas
  const picture = await encodePicture(canvas, 'image/jpeg', 0.8)
  return picture ? readAsDataUrl(picture) : ''
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Draws the slides as the video needs them, each once, and shows them as they come. */
export function useStills(project: VideoProject, look: SlideLook): Stills {
  const [shown, setShown] = useState<Stills>({
    assets: new Map(),
    thumbnails: new Map(),
    rendering: look.slides.length,
  })
  const cache = useRef<Map<string, Still>[]>([])
  const { attempt, missed } = useAnotherTry()
  const keys = variantKeys(project, look)

  const show = (wanted: readonly string[], rendering: number) => {
    const assets: SlideAssets = new Map()
    const thumbnails = new Map<number, string>()
    for (const [index, key] of wanted.entries()) {
      const still = cache.current[index]?.get(key)
      if (!still) continue
      assets.set(index, still.asset)
      thumbnails.set(index, still.thumbnail)
    }
    // While a slide is drawn anew, its earlier picture stays.
    setShown((before) => ({
      assets: rendering > 0 ? new Map([...before.assets, ...assets]) : assets,
      thumbnails: rendering > 0 ? new Map([...before.thumbnails, ...thumbnails]) : thumbnails,
      rendering,
    }))
  }

  const drawMissing = useEffectEvent(async (isCancelled: () => boolean) => {
    cache.current.length = Math.min(cache.current.length, keys.length)
    const missing = [...keys.entries()].filter(([index, key]) => !cache.current[index]?.has(key))
    show(keys, missing.length)
    const failures: unknown[] = []
    for (const [done, [index, key]] of missing.entries()) {
      await nextFrame()
      if (isCancelled()) return
      const assets = await prepareSlideAssets({
        ...look,
        project: { shots: project.shots.filter(({ slideIndex }) => slideIndex === index) },
        preset: project.export.preset,
        animated: animatedLayers(project),
        previewWidth: PREVIEW_WIDTH,
        isCancelled,
      }).catch((error: unknown) => {
        // The other slides can still be seen.
        failures.push(error)
        missed()
        return null
      })
      const asset = assets?.get(index)
      if (asset) {
        const variants = cache.current[index] ?? new Map<string, Still>()
        cache.current[index] = variants.set(key, { asset, thumbnail: await thumbnailOf(asset) })
        const [oldest] = variants.keys()
        if (variants.size > MAX_VARIANTS && oldest !== undefined) variants.delete(oldest)
      }
      if (isCancelled()) return
      show(keys, missing.length - done - 1)
    }
    if (failures.length > 0) throw failures[0]
  })

  const signature = keys.join('\n')
  // biome-ignore lint/correctness/useExhaustiveDependencies: drawn again whenever a slide looks different
  useEffect(() => {
    let isCancelled = false
    drawMissing(() => isCancelled).catch((error: unknown) => {
      if (isCancelled) return
      setShown((before) => ({ ...before, rendering: 0 }))
      showToast({ message: messageOf(error) || 'Die Vorschau konnte nicht erstellt werden.', tone: 'error' })
    })
    return () => {
      isCancelled = true
    }
  }, [signature, attempt])
  return shown
}
