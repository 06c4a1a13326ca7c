import { expect, test } from 'vitest'
import { purgeLineageBlocker } from './publication-mutations.ts'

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
