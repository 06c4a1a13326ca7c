import { sha256Hex } from '../core/sha256.ts'
import { sortedJson } from '../core/sorted-json.ts'
import type { Draft } from '../drafts/draft-types.ts'
import { exportPlan, publicationProject } from './export-plan.ts'
import { normalizeVideoMusicSelection } from './music-selection.ts'
import { normalizeProject } from './project-normalizer.ts'
import { reconcileWithSlides } from './project-reconcile.ts'
import type { VideoProject } from './video-project.ts'
import { isVoiceAlone } from './voice-alone.ts'

/**
 * Names what a post shows and plays of a draft's film. Stored with posts: another form of it would hold back every
 * planned one.
 */
export function postedFilm(
  stored: VideoProject | null,
  { slides, videoMusicSelection }: Pick<Draft, 'slides' | 'videoMusicSelection'>,
): string {
  // What follows the slides is stored in its repaired form, too, as soon as somebody looks at it.
  const project = publicationProject(normalizeProject(normalizeProject(stored, slides)))
  const { music } = project.audio
  // Posts that were planned with an earlier version are still named after what it made of changed slides.
  const earlier =
    stored && publicationProject(normalizeProject(reconcileWithSlides(stored, slides, { asEarlier: true })))
  const films = [...new Set([project, earlier ?? project].map(filmHash))].join('+')
  // Whoever only looks at a film without music, or at a slideshow without a film, gets the music that suits it.
  const isWithMusic = stored !== null && (music !== null || isVoiceAlone(project))
  const name = `${films}:${isWithMusic ? sha256Hex(sortedJson(music)) : ''}`
  // Without a film, its post plays what was chosen there.
  const { trackId, excerptStart } = normalizeVideoMusicSelection(videoMusicSelection)
  if (stored || !trackId) return name
  const chosen = { trackId, excerptStartMs: Math.round((excerptStart ?? 0) * 1000) }
  return `${name}:${sha256Hex(sortedJson(chosen))}`
}

function filmHash(project: VideoProject): string {
  const { shots, fades, audio } = exportPlan(project)
  const { voiceOver, mix } = audio
  const film = {
    shots,
    fades,
    voiceOver,
    mix: { musicDb: mix.musicDb, voiceDb: mix.voiceDb },
    texts: project.shots.map(({ slideKey }) => project.textAnimations[slideKey] ?? {}),
    captions: project.captions.enabled && shownCaptions(project),
  }
  return sha256Hex(sortedJson(film))
}

/** Whether the slideshow had a film of its own, with its music. */
export const hadOwnFilm = (name: string): boolean => Boolean(name.split(':')[1])

function shownCaptions({ captions, shots, styles }: VideoProject) {
  const { items, styleId, mode, highlightKeywords, animation } = captions
  return {
    items: items.map(({ text, startMs, endMs, words, style = {}, ...place }) => ({
      shot: place.anchor === 'shot' ? shots.findIndex(({ id }) => id === place.shotId) : null,
      text,
      startMs,
      endMs,
      words,
      style,
    })),
    look: { styleId, mode, highlightKeywords, animation, own: styles.caption[styleId] ?? {} },
  }
}

/** What was only tried in the publishing panel since changes no post; what the studio plays does. */
export function isSamePostedFilm(posted: string, current: string): boolean {
  const [films = '', ownMusic, music = ownMusic] = posted.split(':')
  const [currentFilms = '', currentMusic] = current.split(':')
  const isSameFilm = currentFilms.split('+').some((film) => films.split('+').includes(film))
  return isSameFilm && (!music || !currentMusic || music === currentMusic)
}
