import { deepFreeze } from '../core/deep-freeze.ts'
import { CHANNEL_CAPABILITIES } from './channel-capabilities.ts'
import { CAPTION_LIMITS, TITLE_MIN_LENGTH } from './publication-copy.ts'

// How a slide and its caption look on each platform: the frame, what the platform's own controls cover, and where
// it folds the caption.

export type PreviewTargetId = 'tiktok' | 'instagram-carousel' | 'instagram-reel' | 'youtube'

export interface PreviewTarget {
  readonly id: PreviewTargetId
  readonly platform: 'tiktok' | 'instagram' | 'youtube'
  readonly label: string
  readonly width: number
  readonly height: number
  /** Covered by the platform's interface, as fractions of the frame's width and height. */
  readonly insets: {
    readonly top: number
    readonly right: number
    readonly bottom: number
    readonly left: number
  }
  /** Characters of the caption that show before the rest is folded away. */
  readonly fold: number
  readonly titleMax?: number
}

const { tiktok, youtube } = CHANNEL_CAPABILITIES

export const PREVIEW_TARGETS = deepFreeze<Record<PreviewTargetId, PreviewTarget>>({
  tiktok: {
    id: 'tiktok',
    platform: 'tiktok',
    label: 'TikTok · 9:16',
    width: 1080,
    height: 1920,
    insets: { top: 0.08, right: 0.14, bottom: 0.22, left: 0.05 },
    fold: 80,
    titleMax: tiktok.title.max,
  },
  'instagram-carousel': {
    id: 'instagram-carousel',
    platform: 'instagram',
    label: 'Instagram · 4:5',
    width: 1080,
    height: 1350,
    insets: { top: 0.05, right: 0.05, bottom: 0.05, left: 0.05 },
    fold: 125,
  },
  'instagram-reel': {
    id: 'instagram-reel',
    platform: 'instagram',
    label: 'Instagram Reel · 9:16',
    width: 1080,
    height: 1920,
    insets: { top: 0.08, right: 0.14, bottom: 0.24, left: 0.05 },
    fold: 125,
  },
  youtube: {
    id: 'youtube',
    platform: 'youtube',
    label: 'YouTube Short · 9:16',
    width: 1080,
    height: 1920,
    insets: { top: 0.07, right: 0.14, bottom: 0.2, left: 0.05 },
    fold: 100,
    titleMax: youtube.title.max,
  },
})

export type InstagramMediaType = 'carousel' | 'reel'

export function previewTarget(
  channel: string,
  instagramMediaType: InstagramMediaType = 'carousel',
): PreviewTarget {
  switch (channel) {
    case 'instagram':
      return PREVIEW_TARGETS[instagramMediaType === 'reel' ? 'instagram-reel' : 'instagram-carousel']
    case 'youtube':
      return PREVIEW_TARGETS.youtube
    default:
      return PREVIEW_TARGETS.tiktok
  }
}

export interface PreviewChoice {
  channels?: readonly string[]
  youtubeEnabled?: boolean
  instagramMediaType?: InstagramMediaType
}

/** The preview tabs of the selected channels; the one for TikTok when there is none. */
export function previewTargets({
  channels = [],
  youtubeEnabled = false,
  instagramMediaType = 'carousel',
}: PreviewChoice = {}): PreviewTarget[] {
  const shown = ['tiktok', 'instagram'].filter((channel) => channels.includes(channel))
  if (youtubeEnabled) shown.push('youtube')
  return (shown.length > 0 ? shown : ['tiktok']).map((channel) => previewTarget(channel, instagramMediaType))
}

export interface PixelRect {
  x: number
  y: number
  width: number
  height: number
}

/** What the platform's own controls leave free. */
export function safeRect({ width, height, insets }: PreviewTarget): PixelRect {
  return {
    x: Math.round(width * insets.left),
    y: Math.round(height * insets.top),
    width: Math.round(width * (1 - insets.left - insets.right)),
    height: Math.round(height * (1 - insets.top - insets.bottom)),
  }
}

export interface CaptionPreview {
  visible: string
  hidden: string
  /** Beyond what the platform accepts. */
  over: string
  length: number
  limit: number
  folded: boolean
  overLimit: number
}

function foldPosition(text: string, fold: number): number {
  const lineBreak = text.indexOf('\n')
  if (lineBreak !== -1 && lineBreak < fold) return lineBreak
  if (text.length <= fold) return fold
  const space = text.lastIndexOf(' ', fold)
  // A cut far before the fold would hide more than the platform does.
  return space > fold * 0.6 ? space : fold
}

export function captionPreview(text: string | null | undefined, target: PreviewTarget): CaptionPreview {
  const caption = text ?? ''
  // The frame for YouTube shows the caption written for TikTok.
  const limit = CAPTION_LIMITS[target.platform === 'instagram' ? 'instagram' : 'tiktok']
  const allowed = caption.slice(0, limit)
  const over = caption.slice(limit)
  const fold = foldPosition(allowed, target.fold)
  const hidden = allowed.slice(fold).trimStart()
  return {
    visible: allowed.slice(0, fold).trimEnd(),
    hidden,
    over,
    length: caption.length,
    limit,
    folded: hidden !== '',
    overLimit: over.length,
  }
}

export interface TitleState {
  length: number
  /** 0 where the platform shows no title. */
  max: number
  short: boolean
  long: boolean
}

export function titleState(
  title: string | null | undefined,
  { titleMax: max = 0 }: PreviewTarget,
): TitleState {
  const { length } = (title ?? '').trim()
  return { length, max, short: max > 0 && length < TITLE_MIN_LENGTH, long: max > 0 && length > max }
}
