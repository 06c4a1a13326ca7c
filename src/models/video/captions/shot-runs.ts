import { type PlacedShot, shotLayout, transitionTailMs, type VideoProject } from '../video-project.ts'

/** Shots that show one slide without a break, together. */
export function shotRuns(project: Pick<VideoProject, 'shots'>): PlacedShot[][] {
  const runs: PlacedShot[][] = []
  for (const shot of shotLayout(project)) {
    const run = runs.at(-1)
    if (run?.[0]?.slideIndex === shot.slideIndex) run.push(shot)
    else runs.push([shot])
  }
  return runs
}

/** How long captions can stand on a slide from each of its shots on: until it begins to leave. */
export function captionSpans(project: Pick<VideoProject, 'shots'>): Map<string, number> {
  const spans = new Map<string, number>()
  for (const run of shotRuns(project)) {
    const last = run.at(-1)!
    for (const { id, startMs } of run) {
      if (!spans.has(id)) spans.set(id, last.endMs - startMs - transitionTailMs(last))
    }
  }
  return spans
}
