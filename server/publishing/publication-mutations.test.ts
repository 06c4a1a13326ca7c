import { expect, test } from 'vitest'
import { createMutationQueue, purgeLineageBlocker } from './publication-mutations.ts'

test('changes wait for each other, and a failed one holds up none', async () => {
  const queue = createMutationQueue()
  const steps: string[] = []
  const step = (name: string, ms: number) => async () => {
    steps.push(`${name} begins`)
    await new Promise((resolve) => setTimeout(resolve, ms))
    steps.push(`${name} ends`)
    if (name === 'first') throw new Error('failed')
    return name
  }
  const [first, second] = [queue(step('first', 10)), queue(step('second', 1))]
  await expect(first).rejects.toThrow('failed')
  expect(await second).toBe('second')
  expect(steps).toEqual(['first begins', 'first ends', 'second begins', 'second ends'])
})

const newer = { id: 'new', republishOf: 'old', workspaceId: 'acme', status: 'blocked' }
const cases = [
  { name: 'one that is scheduled', publication: { ...newer, status: 'scheduled' }, blocks: true },
  {
    name: 'one with a channel that may still send',
    publication: { ...newer, channels: { tiktok: { status: 'ready' } } },
    blocks: true,
  },
  { name: 'one that has ended', publication: newer, blocks: false },
  {
    name: 'one of another brand',
    publication: { ...newer, status: 'publishing', workspaceId: 'main' },
    blocks: false,
  },
  { name: 'one that goes too', publication: { ...newer, id: 'old', status: 'publishing' }, blocks: false },
]
for (const { name, publication, blocks } of cases) {
  test(`${name} ${blocks ? 'keeps' : 'does not keep'} its origin`, () => {
    const blocker = purgeLineageBlocker({ publications: [publication], ids: ['old'], workspaceId: 'acme' })
    expect(blocker !== null).toBe(blocks)
  })
}
