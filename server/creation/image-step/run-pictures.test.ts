import { expect, test } from 'vitest'
import { AppError } from '../../../src/models/core/app-error.ts'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { NativeImage } from '../../../src/models/creation/native-images.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import { createCreationRecords } from '../creation-records.ts'
import type { CreationServices } from '../creation-services.ts'
import type { RemixServices } from '../remix-services.ts'
import { createEarlyStarts } from './early-starts.ts'
import type { ImportPicture } from './import-picture.ts'
import type { Lane, Lanes } from './lanes.ts'
import { endOfRun } from './run-ending.ts'
import { createRunPictures } from './run-pictures.ts'

const DECLINED = new AppError('Declined.')
const imageOf = (index: number): NativeImage => ({ index, assetURL: `/media/${index}.png` })

/** Three slides with people, drawn one after the other. */
function aRun({
  draw,
  wanted = [0, 1, 2],
  motif = 'everyday-person',
  isAwaited = () => true,
  early = new Map<number, Promise<NativeImage | null>>(),
  earlyTries = 0,
  store: storeFile = () => {},
}: {
  draw: (place: number) => Promise<void>
  /** As many slides as pictures, or more. */
  wanted?: number[]
  motif?: string
  isAwaited?: (place: number) => boolean
  early?: Map<number, Promise<NativeImage | null>>
  /** So often all pictures are begun before the run: again when the texts had failed. */
  earlyTries?: number
  /** Takes what was noted onto the disk. */
  store?: (place: number) => void
}) {
  const store = openDocumentStore({ file: ':memory:' })
  const records = createCreationRecords({ store, now: () => new Date().toISOString(), log: () => {} })
  const slides = Array.from({ length: Math.max(3, wanted.length) }, (_, place) => ({
    imagePrompt: String(place),
    visual: { motif },
  }))
  const job = store.put('adaptation-job', {
    id: 'job',
    token: 'run',
    status: 'running',
    idea: early.size > 0 ? '' : 'Tee',
    preparation: { slides },
  }) as unknown as CreationJob
  const shown: number[] = []
  const services = {
    core: { data: '/data' },
    imagePool: {
      request: ({ request }: { request: (state: object) => unknown }) => request({ attempt: 1 }),
      isRetryable: (error: unknown) => storageProblem(error) === null,
      isDeclined: (error: unknown) => error === DECLINED,
    },
    async generateImage({ prompt }: { prompt: string }) {
      await draw(Number(prompt))
      return { path: prompt }
    },
  } as unknown as CreationServices
  const importPicture: ImportPicture = async (_picture, { index }, record) => {
    store.transaction(() => {
      record(imageOf(index))
      storeFile(index)
    })
    return imageOf(index)
  }
  const lane: Lane = {
    limiter: { limit: 1 } as never,
    stickers: null,
    controller: new AbortController(),
    hasBegun: true,
    mayAsk: true,
    earlyImages: early,
  }
  if (earlyTries > 0) {
    store.put('adaptation-job', { ...job, status: 'preparing' })
    const lanes = { find: () => undefined, open: () => lane } as unknown as Lanes
    const shared = { services, records, lanes, importPicture, remix: {} as RemixServices }
    const { prefetchImages } = createEarlyStarts(shared)
    for (let tries = 0; tries < earlyTries; tries++) prefetchImages({ jobId: 'job', slides })
    store.put('adaptation-job', { ...job })
  }
  const pictures = createRunPictures({
    services,
    records,
    importPicture,
    job,
    held: { id: 'job', token: 'run' },
    lane,
    images: slides.map(() => undefined),
    wanted: new Set(wanted),
    isAwaited,
    slideOf: () => undefined,
    signal: new AbortController().signal,
    onPicture: async (index) => void shown.push(index),
  })
  return { pictures, shown }
}

test('when the allowance ends, no other picture is asked for, and those begun early still come', async () => {
  const asked: number[] = []
  const { promise, resolve } = Promise.withResolvers<NativeImage>()
  const { pictures, shown } = aRun({
    early: new Map([[2, promise]]),
    async draw(place) {
      asked.push(place)
      resolve(imageOf(2))
      throw { code: 'CHATGPT_PLAN_LIMIT' }
    },
  })
  await pictures.drawAll()
  expect(asked).toEqual([0])
  expect(shown).toEqual([2])
  expect(pictures.images[2]).toEqual(imageOf(2))
  expect(pictures.trouble.limit?.kind).toBe('plan')
})

test('a provider that never delivers is not asked for all 35 pictures', async () => {
  const ask = async (delivers: (place: number) => boolean) => {
    const asked: number[] = []
    const { pictures } = aRun({
      motif: 'object-detail',
      wanted: [...Array(35).keys()],
      async draw(place) {
        asked.push(place)
        if (!delivers(place)) throw new AppError('No answer.', { details: { recovery: 'retry' } })
      },
    })
    await pictures.drawAll()
    return [asked.length, pictures.trouble.refusal !== null]
  }
  expect(await ask(() => false)).toEqual([8, true])
  expect(await ask((place) => place % 8 === 7)).toEqual([35, false])
})

test('a picture that the disk refuses is no picture of the slideshow, which says why in words', async () => {
  const { pictures, shown } = aRun({
    motif: 'object-detail',
    draw: async () => {},
    store(place) {
      if (place === 1) throw Object.assign(new Error(), { code: 'ENOSPC' })
    },
  })
  await pictures.drawAll()
  expect(shown).toEqual([0])
  expect(pictures.images).toEqual([imageOf(0), undefined, undefined])
  const draft = { slides: [{ title: 'Brot', backgroundPending: true }] } as unknown as Draft
  const end = endOfRun({ job: {} as CreationJob, pictures, draft, draftId: 'one', at: '' })
  expect(end.fields).toMatchObject({
    status: 'needsReview',
    errorDetail: expect.stringContaining('kein Speicherplatz'),
    recovery: 'retry',
  })
})

test('when the first picture of people is declined, the next one shows who they are', async () => {
  const asked: number[] = []
  const { pictures, shown } = aRun({
    async draw(place) {
      asked.push(place)
      if (place === 0) throw DECLINED
    },
  })
  await pictures.drawAll()
  expect(asked).toEqual([0, 1, 2])
  expect(shown).toEqual([1, 2])
  expect(pictures.trouble).toMatchObject({ refusal: null, declined: { error: DECLINED } })
})

test('what was declined while the texts were written is not asked for again, and keeps no others from coming', async () => {
  const places = [...Array(35).keys()]
  const isDeclined = (place: number) => place % 4 === 1
  const asked: number[] = []
  const { pictures, shown } = aRun({
    earlyTries: 1,
    motif: 'object-detail',
    wanted: places,
    async draw(place) {
      asked.push(place)
      if (isDeclined(place)) throw DECLINED
    },
  })
  await pictures.drawAll()
  expect(asked).toEqual(places)
  expect(shown).toEqual(places.filter((place) => !isDeclined(place)))
  expect(pictures.trouble).toMatchObject({ refusal: null, declined: { error: DECLINED } })
})

test('whoever tries again after the texts had failed gets what was declined before from another provider', async () => {
  const asked: number[] = []
  const { pictures, shown } = aRun({
    earlyTries: 2,
    motif: 'object-detail',
    async draw(place) {
      asked.push(place)
      if (asked.length === 2) throw DECLINED
    },
  })
  await pictures.drawAll()
  expect(asked).toEqual([0, 1, 2, 1])
  expect(shown).toEqual([0, 1, 2])
})

test('a slide that was taken out and has come back gets its picture last', async () => {
  const asked: number[] = []
  const { pictures } = aRun({
    motif: 'object-detail',
    isAwaited: (place) => place !== 1 || asked.includes(2),
    draw: async (place) => void asked.push(place),
  })
  await pictures.drawAll()
  expect(asked).toEqual([0, 2, 1])
})

test('people are drawn though their first picture was replaced by a photo of the user', async () => {
  const { pictures, shown } = aRun({ wanted: [1, 2], draw: async () => {} })
  await pictures.drawAll()
  expect(shown).toEqual([1, 2])
  expect(pictures.trouble).toEqual({ limit: null, refusal: null, declined: null, failures: [] })
})
