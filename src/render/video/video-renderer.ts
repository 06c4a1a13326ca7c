import { fadeBlackWeights } from '../../models/video/slide-timing.ts'
import type { VideoFrame } from '../../models/video/video-frame.ts'
import { EXPORT_PRESETS, type VideoProject } from '../../models/video/video-project.ts'
import { type LayerTransform, layerTransform } from '../../models/video/video-transitions.ts'
import { releaseCanvas, type SlideContext } from '../canvas.ts'
import { drawCaption } from './captions.ts'
import type { SlideAssets } from './slide-assets.ts'
import { drawSpriteState, scaleAbout } from './text-sprites.ts'

const GROUND = '#18181b'
const HIGHLIGHTER = '#6d4cff'
const BLUR_STEPS = 12

interface FrameSize {
  width: number
  height: number
}

/** Moves, cuts and fades whatever is drawn next, as a transition does with its slide. */
function applyTransform(
  ctx: SlideContext,
  { alpha, clip, dx = 0, zoom = 1 }: LayerTransform,
  { width, height }: FrameSize,
): void {
  ctx.globalAlpha *= alpha
  if (clip) {
    ctx.beginPath()
    ctx.rect(...clip)
    ctx.clip()
  }
  ctx.translate(dx, 0)
  if (zoom !== 1) scaleAbout(ctx, width / 2, height / 2, 1 / zoom)
}

/** The moving texts and the caption of a frame, over whatever the canvas holds. */
export function drawOverlay(
  ctx: SlideContext,
  frame: VideoFrame,
  project: VideoProject,
  assets: SlideAssets,
  { width, height, scale = 1 }: FrameSize & { scale?: number },
): void {
  for (const { slideIndex, key, state, mix } of frame.texts) {
    const sprite = assets.get(slideIndex)?.sprites.get(key)
    if (!sprite) continue
    ctx.save()
    if (mix) {
      const transform = layerTransform(mix.transition, mix.role, mix.p, width, height)
      applyTransform(ctx, transform, { width, height })
    }
    drawSpriteState(ctx, sprite, state, scale, HIGHLIGHTER)
    ctx.restore()
  }
  drawCaption(ctx, frame, project, width, height, scale)
}

/** The slides of a frame, with the transition between two of them as ffmpeg computes it. */
export function drawBase(
  ctx: SlideContext,
  base: VideoFrame['base'],
  assets: SlideAssets,
  width: number,
  height: number,
): void {
  const current = base && assets.get(base.current)?.base
  const next = base && assets.get(base.next)?.base
  if (!current) return
  const { blend, transition } = base
  if (!next || blend <= 0 || transition === 'cut') {
    ctx.drawImage(current, 0, 0, width, height)
    return
  }
  if (transition === 'fadeblack' || transition === 'fadewhite') {
    const weights = fadeBlackWeights(blend)
    ctx.save()
    ctx.fillStyle = '#000000'
    ctx.fillRect(0, 0, width, height)
    ctx.globalCompositeOperation = 'lighter'
    ctx.globalAlpha = weights.current
    ctx.drawImage(current, 0, 0, width, height)
    ctx.globalAlpha = weights.next
    ctx.drawImage(next, 0, 0, width, height)
    ctx.fillStyle = '#ffffff'
    ctx.globalAlpha = weights.black
    if (transition === 'fadewhite') ctx.fillRect(0, 0, width, height)
    ctx.restore()
    return
  }
  const outgoing = layerTransform(transition, 'out', blend, width, height)
  const incoming = layerTransform(transition, 'in', blend, width, height)
  for (const [picture, transform] of [
    [current, outgoing],
    [next, incoming],
  ] as const) {
    ctx.save()
    applyTransform(ctx, transform, { width, height })
    ctx.drawImage(picture, 0, 0, width, height)
    ctx.restore()
  }
  if (outgoing.hblur) horizontalBlur(ctx, width, height, outgoing.hblur / 2)
}

/** The mean of copies spread evenly to both sides: each is blended in at its share. */
function horizontalBlur(ctx: SlideContext, width: number, height: number, radius: number): void {
  if (radius < 1) return
  const copy = new OffscreenCanvas(width, height)
  copy.getContext('2d')!.drawImage(ctx.canvas, 0, 0)
  ctx.save()
  for (let i = 0; i <= BLUR_STEPS; i++) {
    ctx.globalAlpha = 1 / (i + 1)
    ctx.drawImage(copy, -radius + (2 * radius * i) / BLUR_STEPS, 0)
  }
  ctx.restore()
  releaseCanvas(copy)
}

/** A whole frame as the exported video will show it. */
export function drawPreviewFrame(
  ctx: SlideContext,
  frame: VideoFrame,
  project: VideoProject,
  assets: SlideAssets,
  { width, height }: FrameSize,
): void {
  ctx.save()
  ctx.fillStyle = GROUND
  ctx.fillRect(0, 0, width, height)
  drawBase(ctx, frame.base, assets, width, height)
  const scale = width / EXPORT_PRESETS[project.export.preset].width
  drawOverlay(ctx, frame, project, assets, { width, height, scale })
  if (frame.fade > 0) {
    ctx.fillStyle = '#000000'
    ctx.globalAlpha = frame.fade
    ctx.fillRect(0, 0, width, height)
  }
  ctx.restore()
}
