import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { CreationProgress } from '../../src/models/creation/creation-progress.ts'
import { type CreationStep, creationSteps } from '../../src/models/creation/creation-steps.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { type CreationWorld, type Question, startCreationWorld } from '../../tests/support/creation-world.ts'
import type { Behaviour } from '../../tests/support/fake-providers.ts'

/** One saves a slideshow with its first picture, the other once all are there. */
let eager: CreationWorld
let patient: CreationWorld
beforeAll(async () => {
  eager = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: '1' } })
  patient = await startCreationWorld()
})
afterAll(() => Promise.all([eager.end(), patient.end()]))

interface Made {
  world: CreationWorld
  id: string
  storyboardId: string
  progress: CreationProgress
}

interface State {
  state: string
  /** Slides whose pictures never come, or are refused. */
  hangs?: readonly Question[]
  refuses?: readonly Question[]
  how?: Behaviour
  /** Whether its slideshow is saved with the first picture. */
  early?: boolean
  /** Not planned first. */
  plain?: boolean
  /** What happens to it before somebody looks. */
  meanwhile?: (made: Made) => Promise<unknown>
  offers: readonly CreationStep[]
}

const ask = async (world: CreationWorld, path: string, body: object) => {
  const reply = await world.service.request(path, { body, headers: { Origin: world.service.url } })
  expect(reply.status, JSON.stringify(reply.body)).toBeLessThan(300)
  return reply.body
}
const stop = ({ world, id }: Made) => world.stop(id)
const edit = (change: (draft: Draft) => Partial<Draft>) => (made: Made) => {
  const { draft } = made.progress
  return ask(made.world, '/api/drafts', { ...draft, ...change(draft!) })
}

const noMoney = { status: 429, code: 'insufficient_quota' } as const
const noKey = { status: 401 } as const
const own = (title: string) => (draft: Draft) => ({
  slides: draft.slides.with(0, { ...draft.slides[0]!, title }),
})

const states: State[] = [
  { state: 'being written', plain: true, hangs: ['words'], offers: ['stop'] },
  {
    state: 'stopped while it was written',
    plain: true,
    hangs: ['words'],
    meanwhile: stop,
    offers: ['continue'],
  },
  { state: 'running', hangs: [3, 4], offers: ['stop'] },
  { state: 'running with an early draft', hangs: [4], early: true, offers: ['stop', 'open-draft'] },
  { state: 'stopped', hangs: [3, 4], meanwhile: stop, offers: ['continue'] },
  {
    state: 'stopped with an early draft',
    hangs: [4],
    early: true,
    meanwhile: stop,
    offers: ['open-draft', 'continue'],
  },
  { state: 'without texts', plain: true, refuses: ['words'], how: 'garbage', offers: ['continue'] },
  {
    state: 'without one picture',
    refuses: [3],
    how: 'garbage',
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'at the end of the allowance',
    refuses: [3],
    how: noMoney,
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'signed out',
    refuses: [1, 2, 3, 4],
    how: noKey,
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'whose picture may have been paid for when the service was killed',
    hangs: [4],
    meanwhile: ({ world }) => world.restart(),
    offers: ['continue'],
  },
  {
    state: 'whose storyboard was discarded',
    refuses: [3],
    how: noKey,
    meanwhile: ({ world, storyboardId }) => ask(world, `/api/storyboards/${storyboardId}/discard`, {}),
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'whose draft was edited',
    refuses: [3],
    how: noKey,
    meanwhile: edit(own('Von mir')),
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'whose missing photo came another way',
    refuses: [3],
    how: noKey,
    meanwhile: edit(({ slides }) => ({ slides: slides.with(2, { ...slides[2]!, image: slides[0]!.image }) })),
    offers: ['open-draft'],
  },
  {
    state: 'whose slides were moved',
    refuses: [3],
    how: noKey,
    meanwhile: edit(({ slides }) => ({ slides: slides.toReversed() })),
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'finished without a slide that has come back since',
    hangs: [3, 4],
    early: true,
    async meanwhile(made) {
      const { world, id } = made
      await stop(made)
      await edit(({ slides }) => ({ slides: slides.slice(0, 3) }))(made)
      world.behave = () => 'good'
      await world.start({ jobId: id })
      await world.reaches(id, ({ job }) => job.status === 'completed')
      await edit(({ slides }) => ({ slides }))(made)
    },
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'whose photo from a template was taken back',
    refuses: [3],
    how: noMoney,
    async meanwhile(made) {
      const { draft } = await press['choose-photos'](made)
      await edit(() => ({ slides: made.progress.draft!.slides }))({
        ...made,
        progress: { ...made.progress, draft },
      })
    },
    offers: ['choose-photos', 'continue', 'open-draft'],
  },
  {
    state: 'whose draft lies in the trash',
    refuses: [3],
    how: noKey,
    async meanwhile(made) {
      await edit(own('Von mir'))(made)
      await ask(made.world, '/api/drafts/trash', { id: made.progress.draft?.id, trashed: true })
    },
    offers: ['continue'],
  },
]

async function reach(row: State): Promise<Made> {
  const { hangs = [], refuses = [], how = 'good', early, plain, meanwhile } = row
  const world = early ? eager : patient
  world.asked.length = 0
  world.answered.length = 0
  world.behave = (question) => (hangs.includes(question) ? 'hang' : refuses.includes(question) ? how : 'good')
  const idea = `Ruhige Morgenroutine ${crypto.randomUUID()}`
  let storyboardId = ''
  if (!plain) {
    const brief = { topic: idea, slideCount: 4, language: 'de' }
    const { storyboard } = await ask(world, '/api/storyboards', { kind: 'create', brief })
    storyboardId = storyboard.id
    await ask(world, `/api/storyboards/${storyboardId}/approve`, {})
  }
  const id = await world.start({ idea, ...(storyboardId && { storyboardId }) })
  const made = 4 - hangs.length
  const progress = await world.reaches(id, ({ job, draft }) =>
    hangs.includes('words')
      ? job.status === 'preparing' && world.asked.includes('words')
      : hangs.length > 0
        ? job.imageCount === made && (!early || draft?.slides.filter(({ image }) => image).length === made)
        : job.status === 'needsReview' || job.status === 'blocked',
  )
  await meanwhile?.({ world, id, storyboardId, progress })
  // Whoever begins another slideshow looks for storyboards that nobody has built.
  if (storyboardId) await storyboardOf({ world, storyboardId })
  return { world, id, storyboardId, progress: await world.progressOf(id) }
}

async function storyboardOf({ world, storyboardId }: Pick<Made, 'world' | 'storyboardId'>): Promise<string> {
  return (await world.service.request(`/api/storyboards/${storyboardId}`)).body.storyboard.status
}

const offeredIn = ({ job }: CreationProgress) => creationSteps(job, job.missingPhotos)

/** Presses a button, and tells how the creation is once it has done what it says. */
const press: Record<CreationStep, (made: Made) => Promise<CreationProgress>> = {
  async stop(made) {
    await stop(made)
    const progress = await made.world.progressOf(made.id)
    expect(progress.job.status).toBe('cancelled')
    return progress
  },
  async continue({ world, id, storyboardId, progress: { job: stopped } }) {
    world.behave = () => 'good'
    // Also one in the trash.
    const { body } = await world.service.request(`/api/drafts/${stopped.draftId}`)
    const draft: Draft | null = stopped.draftId ? body : null
    const { job } = await ask(world, '/api/public-adapt', { jobId: id })
    expect(job.id).toBe(id)
    const progress = await world.reaches(id, ({ job: { status } }) => status === 'completed')
    if (storyboardId) expect(await storyboardOf({ world, storyboardId })).toMatch(/^(built|discarded)$/)
    if (draft) {
      expect(progress.draft?.id).toBe(draft.id)
      // What a person wrote, moved or was given stays.
      const titles = (slides: Draft['slides'] = []) => slides.map(({ title }) => title)
      expect(titles(progress.draft?.slides)).toEqual(titles(draft.slides))
      const kept = draft.slides.map(({ image }, index) => image || progress.draft?.slides[index]?.image)
      expect(progress.draft?.slides.map(({ image }) => image)).toEqual(kept)
    }
    return progress
  },
  async 'choose-photos'({ world, id, progress: { job, draft } }) {
    // Otherwise the panel for it stays away.
    expect(job.imageLimit).toBeTruthy()
    expect(job.imageLimit?.resolved).toBeUndefined()
    await ask(world, '/api/image-limit/fill', { draftId: draft?.id, jobId: id, source: 'template' })
    return world.progressOf(id)
  },
  async 'open-draft'(made) {
    await edit(own('Später geschrieben'))(made)
    const progress = await made.world.progressOf(made.id)
    expect(progress.draft?.slides[0]?.title).toBe('Später geschrieben')
    return progress
  },
}

describe('a slideshow in the making,', () => {
  const rows = states.flatMap((row) => row.offers.map((button) => ({ ...row, button })))
  test.each(rows)('$state: $button', async ({ button, ...row }) => {
    const made = await reach(row)
    expect(offeredIn(made.progress)).toEqual(row.offers)

    const after = await press[button](made)

    expect(offeredIn(after), 'a way on').not.toEqual([])
    if (button === 'continue' || button === 'choose-photos') {
      expect(after.job).toMatchObject({ status: 'completed', missingPhotos: 0 })
      expect(new Set(after.draft?.slides.map(({ image }) => image)).size).toBe(4)
    }
    const { id, world } = made
    // The post's description follows in its own time.
    const paid = world.answered.filter((question) => question !== 'copy').toSorted()
    expect(paid, 'paid for once').toEqual([...new Set(paid)])
    if (offeredIn(after).includes('stop')) await world.stop(id)
  })
})

test('a new window takes up what waits for somebody, and nothing else', async () => {
  const takenUp = async () =>
    (
      await patient.service.request('/api/public-adapt?active=1', {
        headers: { Origin: patient.service.url },
      })
    ).body.job?.id
  const row = states.find(({ state }) => state === 'without one picture')!
  const made = await reach(row)
  expect(await takenUp()).toBe(made.id)
  await edit(({ slides }) => ({ slides: slides.with(2, { ...slides[2]!, image: slides[0]!.image }) }))(made)
  expect(await takenUp()).not.toBe(made.id)

  const gone = await reach(row)
  const { id } = gone.progress.draft!
  await ask(patient, '/api/drafts/trash', { id, trashed: true })
  await ask(patient, '/api/drafts/purge', { ids: [id], confirm: 'KMOVI_OLVBSBJ_VKDCBG' })
  expect(await takenUp()).not.toBe(gone.id)
  // Nothing speaks of a trash in which it no longer lies.
  expect((await patient.progressOf(gone.id)).job).toMatchObject({ status: 'cancelled', draftId: null })
  const { items } = (await patient.service.request('/api/activity')).body
  expect(items.map(({ objectId }: { objectId: string }) => objectId)).toContain(made.id)
  expect(items.map(({ objectId }: { objectId: string }) => objectId)).not.toContain(gone.id)

  // Whoever makes it again after all, and stops it before its turn, finds it there.
  const first = await reach({ state: 'running', hangs: [3, 4], offers: [] })
  await ask(patient, '/api/public-adapt', { jobId: gone.id })
  await patient.stop(gone.id)
  const { items: later } = (await patient.service.request('/api/activity')).body
  expect(later.map(({ objectId }: { objectId: string }) => objectId)).toContain(gone.id)
  await patient.stop(first.id)
})

test('a slideshow that waits for another one can be stopped', async () => {
  const first = await reach({ state: 'running', hangs: [3, 4], offers: [] })
  const second = await patient.start({ idea: 'Die nächste' })
  const progress = await patient.progressOf(second)
  expect([progress.job.queue?.position, offeredIn(progress)]).toEqual([2, ['stop']])
  await patient.stop(second)
  await patient.stop(first.id)
})

test.each(['continued', 'built with other words'])(
  'a stop that a phone could only deliver later does not end what was %s since',
  async (since) => {
    const { storyboardId, id } = await reach({ state: 'stopped', hangs: [3, 4], meanwhile: stop, offers: [] })
    if (since === 'continued') await ask(patient, '/api/public-adapt', { jobId: id })
    else await patient.start({ idea: await reword(storyboardId), storyboardId })
    const body = { action: 'cancel', jobId: id, ageMs: 3_600_000 }
    const headers = { Origin: patient.service.url }
    expect(await patient.service.request('/api/public-adapt', { body, headers })).toMatchObject({
      status: 409,
    })
    expect((await patient.progressOf(id)).job.status).not.toBe('cancelled')
    await ask(patient, '/api/public-adapt', { ...body, ageMs: 0 })
    expect((await patient.progressOf(id)).job.status).toBe('cancelled')
  },
)

async function reword(storyboardId: unknown): Promise<string> {
  const path = `/api/storyboards/${storyboardId}`
  const { storyboard } = (await patient.service.request(path)).body
  const slides = storyboard.slides.with(1, { ...storyboard.slides[1], title: 'Von mir' })
  await ask(patient, path, { slides })
  await ask(patient, `${path}/approve`, {})
  return storyboard.brief.topic
}

test.each(['after its creation was stopped', 'after that went on with the earlier ones'])(
  'a storyboard that is built again, with other words, pays only for pictures that it lacks: %s',
  async (since) => {
    const { storyboardId, id } = await reach({ state: 'stopped', hangs: [3, 4], meanwhile: stop, offers: [] })
    const idea = await reword(storyboardId)
    patient.behave = () => 'good'
    const isMade = ({ job }: CreationProgress) => job.status === 'completed'
    const wentOn = since.includes('went on')
    if (wentOn) {
      await ask(patient, '/api/public-adapt', { jobId: id })
      await patient.reaches(id, isMade)
    }
    const rebuilt = await patient.start({ idea, storyboardId })
    expect(rebuilt === id).toBe(!wentOn)
    const { draft } = await patient.reaches(rebuilt, isMade)
    expect(draft?.slides[1]?.title).toBe('Von mir')
    expect(patient.answered.filter((question) => question !== 'copy').toSorted()).toEqual([
      1,
      2,
      3,
      4,
      'words',
    ])
  },
)

test('a storyboard that is built again shows the pictures that it has, also when it is stopped before another one', async () => {
  const made = await reach({ state: 'stopped', hangs: [3, 4], meanwhile: stop, offers: [] })
  const { storyboardId, id } = made
  await patient.start({ idea: await reword(storyboardId), storyboardId })
  await patient.reaches(id, ({ job }) => job.imageCount === 2 && job.imagesRunning === 2)
  await stop(made)
  const { slides } = await patient.progressOf(id)
  expect(slides?.map(({ image }) => image !== '')).toEqual([true, true, false, false])
})

interface Gap {
  draftId?: string
  jobId: string
}
/** Each has the third picture made. */
const orders = {
  'in the editor': ({ draftId }: Gap) => ({
    path: '/api/agent/slide-image',
    body: { prompt: 'Scene number 3', draftId, slide: 2 },
  }),
  'beside the original': ({ jobId }: Gap) => ({ path: '/api/remix/image', body: { jobId, index: 2 } }),
  'with the missing ones': ({ jobId }: Gap) => ({ path: '/api/public-adapt', body: { jobId } }),
}
test.each(Object.keys(orders) as (keyof typeof orders)[])(
  'a picture that is ordered %s is ordered nowhere else meanwhile',
  async (first) => {
    const { world, id, progress } = await reach({ state: '', refuses: [3], how: noMoney, offers: [] })
    const order = (where: keyof typeof orders) => {
      const { path, body } = orders[where]({ draftId: progress.draft?.id, jobId: id })
      return world.service.request(path, { body, headers: { Origin: world.service.url } })
    }
    world.behave = (question) => (question === 'words' ? 'good' : 'hang')
    // Behind another slideshow, the missing ones wait for their turn.
    const other = first === 'with the missing ones' ? await world.start({ idea: 'Eine andere' }) : null
    if (other) await world.reaches(other, ({ job }) => job.status === 'running')
    world.asked.length = 0
    // Words for its posts may still be on their way.
    const drawn = () => world.asked.filter((question) => question !== 'copy')
    const ordered = order(first).catch(() => null)
    if (other) await ordered
    else await expect.poll(drawn).toEqual([3])
    for (const where of Object.keys(orders) as (keyof typeof orders)[]) {
      if (where !== first) expect((await order(where)).status, where).toBe(409)
    }
    if (other) await Promise.all([other, id].map(world.stop))
    else expect(drawn()).toEqual([3])
    await world.restart()
    await ordered
  },
)

const withoutThird = (draft: Draft) => ({ slides: draft.slides.with(2, { ...draft.slides[2]!, image: '' }) })
test.each([
  { does: 'takes the earlier one away', act: edit(withoutThird) },
  {
    does: 'goes on without it',
    act: ({ world, id }: Made) => ask(world, '/api/public-adapt', { action: 'leave-pictures', jobId: id }),
  },
])('a picture that is made beside the original stays off the slide of whoever $does', async ({ act }) => {
  const world = patient
  world.behave = () => 'good'
  const id = await world.start({ idea: `Ruhige Morgenroutine ${crypto.randomUUID()}` })
  const progress = await world.reaches(id, ({ job }) => job.status === 'completed')
  const { promise: until, resolve: answer } = Promise.withResolvers<void>()
  world.behave = () => ({ status: 200, until })
  world.asked.length = 0
  const made = ask(world, '/api/remix/image', { jobId: id, index: 2 })
  await expect.poll(() => world.asked).toEqual([3])
  await act({ world, id, storyboardId: '', progress })
  const { draft: before } = await world.progressOf(id)
  answer()
  const { draft, draftUpdated } = await made
  expect([draft.slides[2].image, draftUpdated]).toEqual([before?.slides[2]?.image, false])
})

test('ideas and post texts that are still being written are stopped in the list of activities', async () => {
  const { service } = patient
  patient.behave = () => 'hang'
  const slides = [{ title: 'Tee' }, { title: 'Kaffee' }]
  const { id: draftId } = await ask(patient, '/api/drafts', { title: 'Tee', slides })
  await ask(patient, '/api/studio/ideas', { brand: 'Loma', async: true })
  // It waits for the model until the service ends.
  service.request('/api/studio/social-copy', { body: { draftId } }).catch(() => {})
  const listed = async () => {
    const { items } = (await service.request('/api/activity')).body
    const writing = items.filter(({ kind }: { kind: string }) => /^(creator-ideas|copy-job)$/.test(kind))
    return new Map<string, string>(
      writing.map(({ kind, objectId }: Record<string, string>) => [kind, objectId]),
    )
  }
  await expect.poll(async () => (await listed()).size).toBe(2)
  for (const [kind, id] of await listed()) {
    expect((await ask(patient, '/api/activity/stop', { kind, id })).item).toMatchObject({
      status: 'cancelled',
    })
  }
})
