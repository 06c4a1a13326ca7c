import { type TransitionId, transitionInfo } from '../../src/models/video/video-transitions.ts'

/** Without a matrix, older versions write the colours of one standard under the name of another. */
export const toVideoColors = 'scale=out_color_matrix=bt709:out_range=tv'
/** Newer versions forget half of these on the way. */
const nameColors = 'setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709'
export const filmColors = `${toVideoColors},format=yuv420p,${nameColors}`

interface TransitionFilters {
  /** What each slide is turned into. */
  outgoing: string
  incoming: string
  /** Makes one picture of the two. */
  blend: (outgoing: string, incoming: string) => string
}

/** How one slide turns into the next over a number of frames. */
export function transitionFilters(id: TransitionId, frames: number, fps: number): TransitionFilters {
  const seconds = (frames / fps).toFixed(6)
  // The usual one in half the time, with the same result.
  if (id === 'fade') {
    return {
      outgoing: filmColors,
      incoming: `${toVideoColors},format=yuva420p`,
      blend: (outgoing, incoming) => {
        const clearing = incoming.replace(']', 'f]')
        const appear = `${incoming}fade=t=in:s=0:n=${frames}:alpha=1${clearing}`
        return `${appear};${outgoing}${clearing}overlay=format=yuv420,${nameColors}`
      },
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
