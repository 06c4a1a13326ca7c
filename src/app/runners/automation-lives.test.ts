import { expect, test, vi } from 'vitest'
import { AutomationWorld } from '../../../tests/support/automation-world.ts'

/** `AUTOMATION_RUNS=50` for a thorough look, `AUTOMATION_SEED=7` to see one run again, or to begin there. */
const { AUTOMATION_RUNS = '1', AUTOMATION_SEED = AUTOMATION_RUNS === '1' ? '5' : '1' } = process.env
const seeds = Array.from(
  { length: Number(AUTOMATION_RUNS) },
  (_run, index) => Number(AUTOMATION_SEED) + index,
)

test('whatever its owner does beside it, an automation posts nothing twice, and nothing planned is lost unsaid', {
  timeout: 3_600_000,
}, async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const failures: string[] = []
  let posts = 0
  for (const seed of seeds) {
    const world = new AutomationWorld(seed)
    try {
      await world.live(3)
    } catch (error) {
      failures.push(`seed ${seed}: ${(error as Error).message}\n${world.log.slice(-60).join('\n')}`)
    }
    posts += world.posts.length
    await world.close()
  }
  expect(posts).toBeGreaterThan(0)
  expect(failures.slice(0, 3).join('\n\n'), `${failures.length} of ${seeds.length} runs failed`).toBe('')
})
