/*
 * Measures one creation of eight slides with pictures, on a service whose fake AI has a fixed
 * delay. Two observers run side by side: a poll of the service's output notes when picture answers
 * come, and the event stream prompts a fetch of the progress, which notes when texts and pictures
 * can be seen. Pairing the two lists by position gives each picture's lag.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { isOpenCreation } from '../../src/models/creation/creation-job.ts'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { atMost, type Benchmark } from './compare.ts'

const slideCount = 8
/** How long the fake AI takes for a picture; it writes words at once. */
const answerMs = 6000

/** Calls `look` as a page does: whenever the service tells of a change. */
async function followChanges(service: RunningService, look: () => Promise<boolean>): Promise<void> {
  const closed = new AbortController()
  const { body } = await fetch(`${service.url}/api/events?workspaceId=main`, { signal: closed.signal })
  // What a chunk says is ignored, its arrival is the signal. One chunk may carry several changes.
  for await (const _frame of body ?? []) {
    if (await look()) break
  }
  closed.abort()
}

/** What a creation costs besides the time of the AI, and how soon its results are seen. */
export async function creationBenchmark(): Promise<Benchmark[]> {
  const service = await startService({ env: { RADAREZ_REMIX_STUB_DELAY_MS: String(answerMs) } })
  const headers = { Origin: service.url }
  const answers: number[] = []
  const seen: number[] = []
  let textsSeenAt = 0
  const watching = new AbortController()
  const watch = async () => {
    while (!watching.signal.aborted) {
      const { length } = service.output().match(/phase=image /g) ?? []
      // Answers found in the same poll share one time.
      while (answers.length < length) answers.push(performance.now())
      await pause(5)
    }
  }
  try {
    // Not awaited: it polls beside the requests until the abort in `finally`.
    void watch()
    const startedAt = performance.now()
    const creatorOptions = { people: 'none' }
    const idea = { idea: 'Ruhige Morgenroutine', generateImages: true, slideCount, creatorOptions }
    const { body: started } = await service.request('/api/public-adapt', { body: idea, headers })
    await followChanges(service, async () => {
      const path = `/api/public-adapt?jobId=${started.job.id}`
      const { job, slides }: CreationProgress = (await service.request(path, { headers })).body
      const now = performance.now()
      if (slides.length > 0) textsSeenAt ||= now
      // If the count went from 2 to 5 since the last look, three pictures get this same time.
      while (seen.length < job.imageCount) seen.push(now)
      return !isOpenCreation(job)
    })
    const total = performance.now() - startedAt
    const lags = seen.map((at, index) => at - (answers[index] ?? 0))
    // The total may be 6000 * 1.1 + 1000 = 7600 ms, so the pictures must overlap: eight in a row
    // would take 48 s.
    return [
      atMost('eight slides, with an AI of 6 s', 'ms', total, Math.round(answerMs * 1.1) + 1000),
      atMost('words on screen after their answer', 'ms', textsSeenAt - startedAt, 500),
      atMost('a picture on screen after its answer', 'ms', Math.max(...lags), 800),
    ]
  } finally {
    watching.abort()
    await service.stop()
  }
}
