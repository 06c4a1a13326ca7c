import type { JsonRecord } from '../core/json.ts'
import type { FrozenVideo, LicensedMusic } from '../publishing/publication-record.ts'

/** What was measured of a finished video before anybody may post it. */
export interface VideoCheck {
  /** Seconds. */
  duration: number
  video: { codec: string; width: number; height: number; fps: number }
  audio: { codec: string; sampleRate: number; channels: number } & JsonRecord
  /** Every frame could be decoded. */
  fullDecode: boolean
}

/** One vertical video that is ready to be posted, as it is described beside its file. */
export interface PublishingVideo {
  /** Names its folder; the same pictures, timing and music give the same. */
  signature: string
  videoPath: string
  videoSHA256: string
  bytes: number
  /** The licensed track, or what is known of a composition of our own. */
  music: LicensedMusic | JsonRecord | null
  qa: VideoCheck
}

export interface RenderProgress {
  phase: string
  completed?: number
  total?: number
  reused?: boolean
}

interface RenderRequest {
  /** The folder of all rendered videos. */
  outputRoot: string
  music: LicensedMusic | null
  onProgress?: (progress: RenderProgress) => void
}

/** The reviewed slides of a publication, in the timing of its slideshow. */
export interface SlideshowRender extends RenderRequest {
  imagePaths: readonly string[]
  imageHashes: readonly string[]
  /** Missing for PNG. */
  imageFormats?: readonly string[]
  slides: readonly unknown[]
}

/** A video project that was frozen into its publication. */
export interface ProjectRender extends RenderRequest {
  video: FrozenVideo
  /** The user's data directory. */
  data: string
}
