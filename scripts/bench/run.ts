/*
 * Runs the chosen benchmarks one after another and prints a line for each result. The arguments
 * select from the table by the beginning of a name, and no arguments select everything. Results
 * that miss their goal are counted, and the count decides the exit code, so a script can tell
 * success from failure.
 */
import type { Benchmark } from './compare.ts'
import { creationBenchmark } from './creation.ts'
import { discoverBenchmark } from './discover.ts'
import { discoverPageBenchmark } from './discover-page.ts'
import { editorBenchmarks } from './editor.ts'
import { filmMemoryBenchmark } from './film-memory.ts'
import { interfaceBenchmarks } from './interface.ts'
import { joiningBenchmark } from './joining.ts'
import { memoryBenchmark } from './memory.ts'
import { planBenchmark } from './planning.ts'
import { publishingBenchmark } from './publishing.ts'
import { resultsBenchmarks } from './results.ts'
import { coldStateBenchmark, savingBenchmarks, stateBenchmarks } from './service.ts'
import { slideBenchmarks } from './slides.ts'
import { startBenchmark } from './start.ts'
import { thumbnailBenchmark } from './thumbnails.ts'
import { videoBenchmarks } from './video.ts'
import { videoRenderBenchmarks } from './video-render.ts'
import { windowBenchmarks } from './windows.ts'

/** Name (or the beginning of one, as an argument) → benchmark. */
const benchmarks: Record<string, () => Promise<Benchmark[]>> = {
  state: stateBenchmarks,
  cold: coldStateBenchmark,
  saving: savingBenchmarks,
  creation: creationBenchmark,
  start: startBenchmark,
  thumbnails: thumbnailBenchmark,
  publishing: publishingBenchmark,
  slides: slideBenchmarks,
  discover: discoverBenchmark,
  'discover-page': discoverPageBenchmark,
  editor: editorBenchmarks,
  joining: joiningBenchmark,
  interface: interfaceBenchmarks,
  results: resultsBenchmarks,
  plan: planBenchmark,
  memory: memoryBenchmark,
  video: videoBenchmarks,
  'video-render': videoRenderBenchmarks,
  'film-memory': filmMemoryBenchmark,
  windows: windowBenchmarks,
}

/**
 * The first two entries are the Node program and this script.
 */
const chosen = process.argv.slice(2)
/**
 * One decimal below 100 and none from there on: 12.34 becomes 12.3 and 5123.4 becomes 5,123.
 */
const format = (value: number) => value.toLocaleString('en', { maximumFractionDigits: value < 100 ? 1 : 0 })
let missed = 0
for (const [name, run] of Object.entries(benchmarks)) {
  // A beginning can fit several names: `video` runs both `video` and `video-render`, and `sta`
  // runs `state` and `start`. One that fits nothing is passed over silently.
  if (chosen.length > 0 && !chosen.some((start) => name.startsWith(start))) continue
  // Awaited before the next name is looked at, so two benchmarks do not compete for the machine.
  for (const { name: title, unit, ours, bare, goal, met } of await run()) {
    if (!met) missed++
    const numbers = `${format(ours)} ${unit} (bare ${format(bare)})`
    console.log(`${met ? '✓' : '✗'} ${title.padEnd(44)} ${numbers.padEnd(36)} ${goal}`)
  }
}
// Setting the code instead of calling `process.exit` lets pending output be written first.
process.exitCode = missed === 0 ? 0 : 1
