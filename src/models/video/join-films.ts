import { deepEqual } from '../core/deep-values.ts'
import type { VideoProject } from './video-project.ts'

interface Films {
  /** What both went on from. */
  base: VideoProject
  mine: VideoProject
  theirs: VideoProject
}

/** Whether somebody would see or hear the same. */
export function isSameFilm(one: VideoProject, other: VideoProject): boolean {
  return deepEqual({ ...one, revision: 0 }, { ...other, revision: 0 })
}

/**
 * Joins what two windows made of one film, all of them repaired against the same slides. Theirs itself when it has all
 * of mine, null when both changed the same.
 */
export function joinFilms({ base, mine, theirs }: Films): VideoProject | null {
  const { audio: baseAudio, ...baseParts } = partsOf(base)
  const { audio: myAudio, ...myParts } = partsOf(mine)
  const { audio: theirAudio, ...theirParts } = partsOf(theirs)
  const parts = joinParts(baseParts, myParts, theirParts)
  // Whoever opens a film measures its beats anew.
  const audio = joinParts(baseAudio, { ...myAudio, beats: baseAudio.beats }, theirAudio)
  if (!parts || !audio) return null
  const { track, ...others } = parts
  const joined = { ...theirs, ...others, ...track, audio }
  return isSameFilm(joined, theirs) ? theirs : joined
}

/** Shots name slides by their place among those that the film knows. */
function partsOf({
  shots,
  slides,
  captions,
  textAnimations,
  styles,
  audio,
  export: output,
  fades,
}: VideoProject) {
  return { track: { shots, slides }, captions, textAnimations, styles, audio, export: output, fades }
}

function joinParts<Parts extends object>(base: Parts, mine: Parts, theirs: Parts): Parts | null {
  const joined = { ...theirs }
  for (const part of new Set([...Object.keys(mine), ...Object.keys(base)]) as Set<keyof Parts>) {
    if (deepEqual(mine[part], base[part]) || deepEqual(mine[part], theirs[part])) continue
    if (!deepEqual(theirs[part], base[part])) return null
    joined[part] = mine[part]
  }
  return joined
}
