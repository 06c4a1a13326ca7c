import { afterAll, beforeAll, expect, test } from 'vitest'
import { type CreationWorld, type Question, startCreationWorld } from '../../tests/support/creation-world.ts'

let world: CreationWorld
beforeAll(async () => {
  world = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: '1' } })
})
afterAll(() => world.end())

const pictures = [1, 2, 3, 4]

async function fromStoryboard(): Promise<{ id: string; storyboardId: string }> {
  const ask = async (path: string, body: object) => {
    const reply = await world.service.request(`/api/storyboards${path}`, { body })
    expect(reply.status, JSON.stringify(reply.body)).toBeLessThan(300)
    return reply.body.storyboard
  }
  const topic = `Ruhige Morgenroutine ${crypto.randomUUID()}`
  const brief = { topic, slideCount: 4, language: 'de' }
  const storyboard = await ask('', { kind: 'create', brief })
  await ask(`/${storyboard.id}/approve`, {})
  const id = await world.start({ idea: topic, storyboardId: storyboard.id })
  return { id, storyboardId: storyboard.id }
}

test('a slideshow built from a storyboard goes on where a picture failed', async () => {
  world.behave = (question) => (question === 3 ? { status: 401 } : 'good')
  const { id } = await fromStoryboard()
  await world.reaches(id, ({ job }) => job.status === 'needsReview')
  world.behave = () => 'good'
  expect(await world.start({ jobId: id })).toBe(id)
  await world.reaches(id, ({ job }) => job.status === 'completed')
  expect(world.answered.filter((q: Question) => q !== 'copy').toSorted()).toEqual([...pictures, 'words'])
})
