import { afterEach, expect, test } from 'vitest'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

let service: RunningService
afterEach(() => service.stop())

const idea = { idea: 'Ruhige Morgenroutine', generateImages: true, slideCount: 4, language: 'de' }

async function start(body: object = idea): Promise<string> {
  const { status, body: answer } = await service.request('/api/public-adapt', {
    body,
    headers: { Origin: service.url },
  })
  expect([200, 201], JSON.stringify(answer)).toContain(status)
  return answer.job.id
}

async function progressOf(id: string): Promise<CreationProgress> {
  const { body } = await service.request(`/api/public-adapt?jobId=${id}`, {
    headers: { 'Sec-Fetch-Site': 'same-origin' },
  })
  return body
}

async function reaches(id: string, fits: (progress: CreationProgress) => boolean): Promise<CreationProgress> {
  let progress = await progressOf(id)
  await expect
    .poll(
      async () => {
        progress = await progressOf(id)
        return fits(progress) || JSON.stringify(progress.job.events)
      },
      { timeout: 60_000, interval: 50 },
    )
    .toBe(true)
  return progress
}

test('an idea becomes a finished slideshow', async () => {
  service = await startService()
  const id = await start()
  const { draft } = await reaches(id, ({ job }) => job.status === 'completed')
  expect(draft?.slides.map(({ title }) => title)[0]).toBe('Ruhige Morgenroutine')
  expect(draft?.slides.every(({ image }) => image.startsWith('/media/'))).toBe(true)
})
