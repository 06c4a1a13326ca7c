import {
  type CaptionItem,
  type CaptionStylePatch,
  commit,
  makeId,
  projectDurationMs,
  type VideoProject,
} from '../video-project.ts'
import { joinWords, readingMs, splitWords, timeWords } from './caption-text.ts'
import { resolveCaptions, SHORTEST_SHOWN_MS } from './resolved-captions.ts'

const SHORTEST_EDITED_MS = 200

const withItems = (project: VideoProject, items: CaptionItem[]): VideoProject =>
  commit(project, { captions: { ...project.captions, items } })

function changeItem(
  project: VideoProject,
  id: string,
  change: (item: CaptionItem) => CaptionItem,
): VideoProject {
  return withItems(
    project,
    project.captions.items.map((item) => (item.id === id ? change(item) : item)),
  )
}

export function removeCaption(project: VideoProject, id: string): VideoProject {
  return withItems(
    project,
    project.captions.items.filter((item) => item.id !== id),
  )
}

/** A caption without words is removed. */
export function editCaptionText(project: VideoProject, id: string, text: string): VideoProject {
  const words = splitWords(text)
  if (words.length === 0) return removeCaption(project, id)
  return changeItem(project, id, (item) => ({
    ...item,
    text: joinWords(words),
    words: timeWords(words, item.startMs, item.endMs),
  }))
}

/** Makes two captions of one, cut before a word. */
export function splitCaption(project: VideoProject, id: string, wordIndex: number): VideoProject {
  const { items } = project.captions
  const index = items.findIndex((item) => item.id === id)
  const item = items[index]
  const cutMs = item?.words[wordIndex]?.startMs
  if (!item || wordIndex <= 0 || cutMs === undefined) return project
  const [before, after] = [item.words.slice(0, wordIndex), item.words.slice(wordIndex)]
  return withItems(
    project,
    items.toSpliced(
      index,
      1,
      { ...item, endMs: cutMs, text: joinWords(before), words: before },
      { ...item, id: makeId('cap'), startMs: cutMs, text: joinWords(after), words: after },
    ),
  )
}

/** Moves the start or end of a caption, as far as its neighbours let it. */
export function setCaptionEdge(
  project: VideoProject,
  id: string,
  edge: 'start' | 'end',
  absoluteMs: number,
): VideoProject {
  const captions = resolveCaptions(project)
  const index = captions.findIndex((caption) => caption.id === id)
  const caption = captions[index]
  if (!caption) return project
  const t = Math.round(absoluteMs)
  let { startMs, endMs } = caption
  if (edge === 'start') {
    // That of a slide is never stored with an earlier start than its slide's.
    const earliestMs = Math.max(captions[index - 1]?.endMs ?? 0, caption.offsetMs)
    startMs = Math.max(earliestMs, Math.min(endMs - SHORTEST_EDITED_MS, t))
  } else {
    const next = captions[index + 1]?.startMs ?? Number.POSITIVE_INFINITY
    endMs = Math.min(next, Math.max(startMs + SHORTEST_EDITED_MS, t))
  }
  // Captions may overlap; between two of them there may be no room at all.
  if (endMs - startMs < SHORTEST_SHOWN_MS) return project
  const times = { startMs: startMs - caption.offsetMs, endMs: endMs - caption.offsetMs }
  const texts = caption.words.map(({ text }) => text)
  return changeItem(project, id, (item) => ({
    ...item,
    ...times,
    words: timeWords(texts, times.startMs, times.endMs),
  }))
}

/** Adds a line for as long as it takes to read, at most until the next one. */
export function addCaption(project: VideoProject, startMs: number, text: string): VideoProject {
  const words = splitWords(text)
  const next = resolveCaptions(project).find((caption) => caption.startMs > startMs)
  const endMs = Math.min(startMs + readingMs(words.length), next?.startMs ?? Number.POSITIVE_INFINITY)
  if (words.length === 0 || endMs - startMs < SHORTEST_EDITED_MS) return project
  const [start, end] = [Math.round(startMs), Math.round(endMs)]
  const added: CaptionItem = {
    id: makeId('cap'),
    anchor: 'audio',
    startMs: start,
    endMs: end,
    text: joinWords(words),
    words: timeWords(words, start, end),
  }
  const { captions } = project
  return commit(project, {
    captions: {
      ...captions,
      enabled: true,
      source: captions.source ?? 'srt',
      items: [...captions.items, added],
    },
  })
}

/** At this moment, or where the next line or the end of the film leaves time for it: what was typed is never lost. */
export function addCaptionNear(project: VideoProject, ms: number, text: string): VideoProject {
  const starts = resolveCaptions(project).map(({ startMs }) => startMs)
  const filmEndMs = projectDurationMs(project)
  const latestMs = filmEndMs - SHORTEST_EDITED_MS
  if (ms > latestMs) {
    const inTimeMs = filmEndMs - readingMs(splitWords(text).length)
    return addCaption(project, Math.max(0, inTimeMs, ...starts.filter((start) => start <= latestMs)), text)
  }
  const next = starts.find((start) => start > ms)
  const isTooClose = next !== undefined && next - ms < SHORTEST_EDITED_MS
  return addCaption(project, isTooClose ? next : ms, text)
}

/** A look of its own for one caption; null gives it that of the others again. */
export function setCaptionStyleOverride(
  project: VideoProject,
  id: string,
  style: CaptionStylePatch | null,
): VideoProject {
  return changeItem(project, id, ({ style: _, ...item }) => (style ? { ...item, style } : item))
}
