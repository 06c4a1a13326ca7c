import { type TransitionId, transitionInfo } from '../../src/models/video/video-transitions.ts'
import { changedFrames, type OverlayTrack, repeated } from './overlay-track.ts'

// One run of ffmpeg over a few shots. A film in passes needs the memory of one pass, however long it is.

export const MAX_SHOTS_PER_PASS = 8

export type VideoEncoder = 'libx264' | 'videotoolbox'

/** A stretch of one slide; its last frames lead into the slide that follows. */
export interface PictureShot {
  slide: number
  frames: number
  tailFrames: number
  transition: TransitionId
}

export interface PicturePass {
  shots: readonly PictureShot[]
  /** What the last shot leads into; null where the film ends. */
  nextSlide: number | null
  width: number
  height: number
  fps: number
  /** The file of a slide. */
  still: (slide: number) => string
  overlay?: OverlayTrack | null
  fadeInMs?: number
  fadeOutMs?: number
}

/** Every encoding run ends with these, so that the same input gives the same file. */
export const BIT_EXACT = [
  ...['-fflags', '+bitexact', '-flags:v', '+bitexact', '-flags:a', '+bitexact'],
  ...['-map_metadata', '-1'],
]

export const QUIETLY = ['-nostdin', '-y', '-nostats', '-v', 'error']

export function encoderArgs(encoder: VideoEncoder): string[] {
  return encoder === 'videotoolbox'
    ? ['-c:v', 'h264_videotoolbox', '-q:v', '57', '-profile:v', 'high', '-allow_sw', '1', '-realtime', '0']
    : ['-c:v', 'libx264', '-preset', 'veryfast', '-tune', 'stillimage', '-crf', '20', '-threads', '4']
}

/** Without a matrix, older versions write the colours of one standard under the name of another. */
const toVideoColors = 'scale=out_color_matrix=bt709:out_range=tv'
/** Newer versions forget half of these on the way. */
const nameColors = 'setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709'
const filmColors = `${toVideoColors},format=yuv420p,${nameColors}`
const letterbox = '0x161b29'

export interface PassRun extends PicturePass {
  encoder: VideoEncoder
  output: string
}

/** The arguments that encode the pictures of one pass, without sound. */
export function buildPassArgs(pass: PassRun): string[] {
  const { fps, shots, encoder, output } = pass
  const { inputs, graph } = passGraph(pass)
  return [
    ...QUIETLY,
    // The encoder keeps the processor busy; more threads here only get in its way.
    ...['-filter_complex_threads', '2'],
    ...inputs,
    ...['-filter_complex', graph, '-map', '[video]', '-an'],
    ...encoderArgs(encoder),
    ...['-pix_fmt', 'yuv420p', '-color_range', 'tv'],
    ...['-color_primaries', 'bt709', '-color_trc', 'bt709', '-colorspace', 'bt709'],
    ...['-r', String(fps), '-frames:v', String(frameCount(shots))],
    ...BIT_EXACT,
    output,
  ]
}

export function frameCount(shots: readonly PictureShot[]): number {
  return shots.reduce((total, { frames }) => total + frames, 0)
}

export const partName = (pass: number) => `part-${pass + 1}.mp4`

/** For joining the passes, with the exact length of each: the files know theirs only in milliseconds. */
export function partsList(passes: readonly Pick<PicturePass, 'shots' | 'fps'>[]): string {
  return passes
    .map(({ shots, fps }, pass) => {
      const seconds = (frameCount(shots) / fps).toFixed(6)
      return `file '${partName(pass)}'\nduration ${seconds}`
    })
    .join('\n')
}

/** A stretch of one picture; the filters prepare it once before it is repeated. */
interface Branch {
  label: string
  frames: number
  filters: string
}

function passGraph(pass: PicturePass): { inputs: string[]; graph: string } {
  const { shots, nextSlide, width, height, fps, still, overlay, fadeInMs = 0, fadeOutMs = 0 } = pass
  const branches = new Map<number, Branch[]>()
  function show(slide: number, branch: Branch): void {
    branches.set(slide, [...(branches.get(slide) ?? []), branch])
  }

  const segments: string[] = []
  const transitions: string[] = []
  for (const [index, { slide, frames, tailFrames, transition }] of shots.entries()) {
    const following = shots[index + 1]?.slide ?? nextSlide
    const tail = following === null ? 0 : tailFrames
    show(slide, { label: `s${index}`, frames: frames - tail, filters: filmColors })
    segments.push(`[s${index}]`)
    if (following === null || tail === 0) continue
    const { outgoing, incoming, blend } = transitionFilters(transition, tail, fps)
    show(slide, { label: `a${index}`, frames: tail, filters: outgoing })
    show(following, { label: `b${index}`, frames: tail, filters: incoming })
    transitions.push(`${blend(`[a${index}]`, `[b${index}]`)}[t${index}]`)
    segments.push(`[t${index}]`)
  }

  const clock = `setpts=N/(${fps}*TB)`
  const chains = [...branches.values()].flatMap((shown, input) => {
    const fitted = [
      `[${input}:v]scale=${width}:${height}:force_original_aspect_ratio=decrease`,
      'format=rgba',
      `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=${letterbox}`,
      'setsar=1',
    ]
    const labels = shown.map((_branch, index) => `[i${input}_${index}]`)
    return [
      `${fitted.join(',')},split=${shown.length}${labels.join('')}`,
      ...shown.map(({ label, frames, filters }, index) => {
        const repeat = `loop=loop=-1:size=1:start=0,${clock},trim=end_frame=${frames}`
        return `${labels[index]}${filters},${repeat}[${label}]`
      }),
    ]
  })
  const total = frameCount(shots)
  const joined = `${segments.join('')}concat=n=${segments.length}:v=1:a=0`
  const changes = overlay && changedFrames(shots, overlay.changes, total)
  const pictures = overlay
    ? [
        // Whole frames on both sides, else rounding lets a picture come one frame late.
        `${joined},settb=1/${fps},setpts=N${changes ? `,select='${changes}'` : ''}[base]`,
        `[${branches.size}:v]${toVideoColors},format=yuva420p[over]`,
        `[base][over]overlay=0:0:format=yuv420:eof_action=repeat${changes ? `,${repeated(total, fps)}` : ''}[film]`,
      ]
    : [`${joined}[film]`]
  const seconds = (ms: number) => (ms / 1000).toFixed(3)
  const fadeOutStartMs = Math.max(0, (total * 1000) / fps - fadeOutMs)
  const finish = [
    ...(fadeInMs > 0 ? [`fade=t=in:st=0:d=${seconds(fadeInMs)}`] : []),
    ...(fadeOutMs > 0 ? [`fade=t=out:st=${seconds(fadeOutStartMs)}:d=${seconds(fadeOutMs)}`] : []),
    'format=yuv420p',
  ]
  const stills = [...branches.keys()].flatMap((slide) => [
    ...['-f', 'image2', '-pattern_type', 'none', '-framerate', String(fps)],
    ...['-i', still(slide)],
  ])
  return {
    inputs: [...stills, ...(overlay ? ['-f', 'concat', '-safe', '0', '-i', overlay.list] : [])],
    graph: [...chains, ...transitions, ...pictures, `[film]${finish.join(',')}[video]`].join(';'),
  }
}

interface TransitionFilters {
  /** What each slide is turned into. */
  outgoing: string
  incoming: string
  /** Makes one picture of the two. */
  blend: (outgoing: string, incoming: string) => string
}

function transitionFilters(id: TransitionId, frames: number, fps: number): TransitionFilters {
  const seconds = (frames / fps).toFixed(6)
  // The usual one in half the time, with the same result.
  if (id === 'fade') {
    return {
      outgoing: filmColors,
      incoming: `${toVideoColors},format=yuva420p`,
      blend: (outgoing, incoming) =>
        `${incoming}fade=t=in:s=0:n=${frames}:alpha=1${faded(incoming)};${outgoing}${faded(incoming)}overlay=format=yuv420,${nameColors}`,
    }
  }
  // All others are mixed in the colours that the preview mixes.
  const filter =
    id === 'slide'
      ? // Older versions have no `coverleft`, and would refuse the whole film.
        `overlay=x=W*(1-t/${seconds}):y=0:format=gbrp`
      : `xfade=transition=${transitionInfo(id).xfade}:duration=${seconds}:offset=0`
  return {
    outgoing: 'format=gbrp',
    incoming: 'format=gbrp',
    blend: (outgoing, incoming) => `${outgoing}${incoming}${filter},${filmColors}`,
  }
}

const faded = (label: string) => label.replace(']', 'f]')
