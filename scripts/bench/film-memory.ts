/*
 * Measures whether rendering a longer film takes more memory. The benchmark draws 35 pictures into
 * a temporary folder, renders a film of 24 seconds from them and then one of 35 times 5, or 175,
 * seconds, and compares the two peaks. Each peak comes from a timer that samples resident memory
 * while the export runs. The folder is removed in the end, also when a render fails.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { renderExport } from '../../server/video/export-renderer.ts'
import { validatePlan } from '../../server/video/plan-check.ts'
import { root } from '../import-graph.ts'
import type { Benchmark } from './compare.ts'
import { drawPictures } from './video-render.ts'

/** A long film of as many slides as there may be, beside a short one that keeps both passes just as busy. */
export async function filmMemoryBenchmark(): Promise<Benchmark[]> {
  const dir = mkdtempSync(join(tmpdir(), 'radarez-bench-film-memory-'))
  try {
    await drawPictures(dir, 35)
    // One film after the other: renderingMb counts this process and its children, so two exports
    // at once would add up in both peaks.
    const short = await peakOfFilm(dir, { slides: 16, secondsEach: 1.5 })
    const long = await peakOfFilm(dir, { slides: 35, secondsEach: 5 })
    return [
      {
        name: 'memory of a film of 3 minutes',
        unit: 'MB',
        ours: long,
        bare: short,
        goal: 'at most 15 % more than for one of 24 seconds',
        met: long <= short * 1.15,
      },
    ]
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
}

async function peakOfFilm(dir: string, film: { slides: number; secondsEach: number }): Promise<number> {
  const shots = Array.from({ length: film.slides }, (_, slideIndex) => ({
    slideIndex,
    durationMs: 1000 * film.secondsEach,
    transition: 'fade',
    transitionMs: 500,
  }))
  const audio = { music: { trackId: 'wide-open-day', excerptStartMs: 0 } }
  const size = { width: 1080, height: 1920, fps: 30 }
  const plan = validatePlan({ version: 1, preset: 'tiktok', ...size, shots, overlay: null, audio })
  let peak = 0
  const watch = setInterval(() => {
    peak = Math.max(peak, renderingMb())
  }, 100)
  const musicPath = join(root, 'resources/music/wide-open-day.mp3')
  await renderExport({ plan, dir, musicPath, encoder: 'libx264' })
  clearInterval(watch)
  return peak
}

/** What this process and the programs that it started hold at the moment. */
function renderingMb(): number {
  const processes = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,rss='], { encoding: 'utf8' })
  // The empty line at the end of the output becomes pid 0 without a parent and adds 0. Direct
  // children count, ps itself among them, but not the children of those.
  const kilobytes = processes.split('\n').map((line) => {
    const [pid, parent, resident = 0] = line.trim().split(/\s+/).map(Number)
    return pid === process.pid || parent === process.pid ? resident : 0
  })
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024
}
