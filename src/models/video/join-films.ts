import { deepEqual } from '../core/deep-values.ts'
import { isRecord, recordsOf } from '../core/json.ts'
import type { VideoProject } from './video-project.ts'

interface Films {
  /** What both went on from. */
  base: VideoProject
  mine: VideoProject
  theirs: VideoProject
}

/** Whether somebody would see or hear the same. */
export function isSameFilm(one: VideoProject, other: VideoProject): boolean {
  const shown = { revision: 0, gone: undefined }
  return deepEqual({ ...one, ...shown }, { ...other, ...shown })
}

/**
 * Joins what two windows made of one film, all of them repaired against the same slides. Theirs itself when it has all
 * of mine, null when both changed the same.
 */
export function joinFilms({ base, mine, theirs }: Films): VideoProject | null {
  const { audio: baseAudio, ...baseParts } = partsOf(base)
  const { audio: myAudio, ...myParts } = partsOf(mine)
  const { audio: theirAudio, ...theirParts } = partsOf(theirs)
  const parts = joinParts(baseParts, myParts, theirParts, joinSettings)
  // Whoever opens a film measures its beats anew.
  const audio = joinParts(baseAudio, { ...myAudio, beats: baseAudio.beats }, theirAudio)
  if (!parts || !audio) return null
  const { track, ...others } = parts
  // What can come back with a slide is no reason to give up either film.
  const { gone } = deepEqual(mine.gone, base.gone) ? theirs : mine
  const joined = { ...theirs, ...others, ...track, audio, ...(gone ? { gone } : {}) }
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

const BOTH_CHANGED = Symbol('both changed')
type Join = (base: unknown, mine: unknown, theirs: unknown) => unknown

function joinParts<Parts extends object>(
  base: Parts,
  mine: Parts,
  theirs: Parts,
  joinWithin: Join = () => BOTH_CHANGED,
): Parts | null {
  const joined = { ...theirs }
  for (const part of new Set([...Object.keys(mine), ...Object.keys(base)]) as Set<keyof Parts>) {
    if (deepEqual(mine[part], base[part]) || deepEqual(mine[part], theirs[part])) continue
    const isMineAlone = deepEqual(theirs[part], base[part])
    const value = isMineAlone ? mine[part] : joinWithin(base[part], mine[part], theirs[part])
    if (value === BOTH_CHANGED) return null
    if (isMineAlone && !(part in mine)) delete joined[part]
    else joined[part] = value as Parts[keyof Parts]
  }
  return joined
}

/** Settings that stand side by side. */
const joinSettings: Join = (base, mine, theirs) =>
  isRecord(base) && isRecord(mine) && isRecord(theirs)
    ? (joinParts(base, mine, theirs, joinLists) ?? BOTH_CHANGED)
    : BOTH_CHANGED

/** Two shots or two captions. Once one window has added, taken out or moved some, the list stands as a whole. */
const joinLists: Join = (base, mine, theirs) => {
  const lists = [base, mine, theirs].map(recordsOf)
  const [order, ...others] = lists.map((list) => list.map(({ id }) => id).join())
  if (!order || others.some((other) => other !== order)) return BOTH_CHANGED
  const [before, own, found] = lists.map((list) => Object.fromEntries(list.map((item) => [item.id, item])))
  const joined = joinParts(before!, own!, found!)
  return joined ? lists[2]!.map(({ id }) => joined[String(id)]) : BOTH_CHANGED
}
