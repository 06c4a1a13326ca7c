/*
 * Follows remix stickers from the decorations of a template to layers on new slides: planning what
 * to draw, drawing it, running the orders through a lane and placing the results. Providers and
 * media are stubs, while sharp, the temporary folder and the image limiter are real. Plans mostly
 * come from `planFor`, so the tests also rest on the planner's keys and order. The lane tests
 * claim stickers, start them without waiting, call `drain` and only then look at the record.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Decoration } from '../../src/models/references/decorations.ts'
import type { InsertSlot } from '../../src/models/remix/edit-plan.ts'
import type { StickerItem, StickerResult } from '../../src/models/remix/sticker-plan.ts'
import { normalizeLayers } from '../../src/models/slide/design-contract.ts'
import { sharedArea } from '../../src/models/slide/shared-area.ts'
import type { ImageLayer, SlideLayer } from '../../src/models/slide/slide-types.ts'
import { normalizedTextFrames } from '../../src/models/slide/text-frames.ts'
import { analysedSlide } from '../../tests/support/template-post.ts'
import { createImageLimiter, requestWithSlot, type SlotRequest } from '../ai/image-pool.ts'
import { wishedStickers } from './remix-deck.ts'
import { createStickerLane, type LaneContext } from './remix-sticker-lane.ts'
import { planRemixStickers } from './remix-stickers.ts'
import { createStickerMaker } from './sticker-maker.ts'
import { applyRemixStickers } from './sticker-placement.ts'

let data: string
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-stickers-'))
})
// Returns the promise, so the runner waits for the removal; `recursive` is needed to remove a
// folder.
afterAll(() => rm(data, { recursive: true }))

/** So many at a time, without the pauses. */
const turnsOf = (limit: number) => {
  // One limiter for each call of `turnsOf`, shared by all orders that go through the returned
  // function. Retries follow at once, since neither the sleep nor the backoff takes time.
  const rules = { limiter: createImageLimiter(limit), sleep: async () => {}, backoffMs: () => 0 }
  return <Made>(order: Pick<SlotRequest<Made>, 'signal' | 'request' | 'canRetry'>) =>
    requestWithSlot({ ...rules, ...order })
}

/**
 * Position and size are fractions of the slide: x 0.6 is pixel 600 of a picture 1000 wide.
 */
const decoration = (fields: Partial<Decoration> = {}): Decoration => ({
  kind: 'sticker',
  description: 'yellow star',
  x: 0.1,
  y: 0.1,
  w: 0.2,
  h: 0.2,
  rotation: 0,
  placement: 'front',
  color: null,
  ...fields,
})
/**
 * One argument for each slide. The indices run 0, 1, 2, so every new slide stands for the
 * template's slide at the same place.
 */
const planFor = (...slides: Decoration[][]) =>
  planRemixStickers({
    blueprint: { slides: slides.map((decorations) => ({ ...analysedSlide(1), decorations })) },
    indices: slides.map((_, index) => index),
  })

test('the same decoration is made once and placed on every slide that had it', () => {
  const star = decoration()
  // The third differs in case, punctuation and width, and still counts as the same drawing.
  const plan = planFor([star], [star], [{ ...star, w: 0.3, description: 'Yellow star!' }])
  // The crop comes from slide 2, where the star is largest: 0.3 wide against 0.2.
  expect(plan.items).toMatchObject([{ sourceIndex: 2, crop: { w: 0.3 } }])
  expect(plan.placements.map(({ slide }) => slide)).toEqual([0, 1, 2])
})

test('a wide oval and a round circle are two drawings, and the most visible comes first', () => {
  // Both circles share kind and colour, so only their proportions can keep them apart.
  const circle = { kind: 'circle', color: '#ff0000' } as const
  const plan = planFor([
    decoration({ ...circle, w: 0.6, h: 0.1 }),
    decoration({ ...circle, w: 0.2, h: 0.16 }),
    decoration({ w: 0.25, h: 0.25, placement: 'behind' }),
    decoration({ description: 'a speck of dust', w: 0.05, h: 0.05 }),
  ])
  // The areas are 0.06, 0.032, 0.0625 and 0.0025. The third is the largest but lies behind the
  // text and comes second, so area alone doesn't set the order. The speck is left out, and only
  // the circles are `local`, drawn without the image provider.
  expect(plan.items.map(({ crop, local }) => [crop.w, local])).toEqual([
    [0.6, true],
    [0.25, false],
    [0.2, true],
  ])
})

const done = (fields: Partial<StickerResult> = {}): StickerResult => ({
  status: 'done',
  assetURL: '/media/star.png',
  assetId: 'star',
  width: 400,
  height: 300,
  generator: null,
  ...(fields as object),
})
/**
 * The title is hidden, so only the frame of the body has to stay free.
 */
const design = { bodyY: 0.5, bodyHeight: 0.3, bodyVisible: true, titleVisible: false }
const slide = (layers: SlideLayer[] = []) => ({ title: '', body: 'Lies mich', design, layers })
const accent = { id: 'generated-icon-1', type: 'icon' } as SlideLayer

test('a sticker leaves the new text free, unless it lay behind the old one', () => {
  const plan = planFor([
    decoration({ y: 0.55, w: 0.3 }),
    decoration({ y: 0.55, w: 0.25, description: 'blue dot', placement: 'behind' }),
  ])
  const items = Object.fromEntries(plan.items.map(({ key }) => [key, done()]))
  const [decorated] = applyRemixStickers([slide([accent])], { plan, results: { items } })
  const [free, behind] = decorated!.layers as ImageLayer[]
  const text = normalizedTextFrames(design).body
  const covered = ({ width, height }: { width: number; height: number }) => width * height
  // The share of the sticker that lies over the text, which may be 2.1 percent at most.
  expect(covered(sharedArea(free!, text)) / covered(free!)).toBeLessThan(0.021)
  // The sticker from behind the old text may overlap the new one, as it is marked `behindText`.
  expect(covered(sharedArea(behind!, text))).toBeGreaterThan(0)
  expect(behind).toMatchObject({ behindText: true })
  // The slide began with one accent and got two stickers. Two layers in all mean that the accent
  // made way for them.
  expect(normalizeLayers(decorated!.layers)).toHaveLength(2)
})

test('a text that fills its slide is read over the sticker', () => {
  const plan = planFor([decoration({ w: 0.4, h: 0.4 })])
  const items = Object.fromEntries(plan.items.map(({ key }) => [key, done()]))
  // Title and body together take 0.96 of the height, so a sticker 0.4 high finds no room above or
  // below them.
  const full = { titleY: 0.02, titleHeight: 0.48, bodyY: 0.5, bodyHeight: 0.48 }
  const long = { ...slide(), title: 'Lies mich zuerst', design: full }
  const [decorated] = applyRemixStickers([long], { plan, results: { items } })
  // The decoration lay in front, yet its sticker goes behind the text rather than being dropped.
  expect(decorated!.layers).toMatchObject([{ behindText: true }])
})

test('a slide whose stickers all failed keeps its accent, and a full one takes no more', () => {
  const plan = planFor([decoration(), decoration({ description: 'blue dot', x: 0.5 })])
  const [first, second] = plan.items.map(({ key }) => key)
  const failed = { [first!]: { status: 'failed', error: 'No.' } as const }
  const untouched = slide([accent])
  // `toBe` asks for the very same object: without a finished sticker the slide isn't even copied.
  expect(applyRemixStickers([untouched], { plan, results: { items: failed } })[0]).toBe(untouched)
  const layers = Array.from(
    { length: 19 },
    (_, index) => ({ id: `own-${index}`, type: 'line' }) as SlideLayer,
  )
  const items = { [first!]: done(), [second!]: done() }
  // Nineteen own layers and two finished stickers would make 21. Only one sticker is added, and no
  // own layer is pushed out.
  expect(applyRemixStickers([slide(layers)], { plan, results: { items } })[0]?.layers).toHaveLength(20)
})

test('art is drawn after a crop of the original, plain shapes here, and no file stays behind', async () => {
  const red = { r: 255, g: 0, b: 0 }
  const note = await sharp({ create: { width: 300, height: 300, channels: 3, background: red } })
    .png()
    .toBuffer()
  // White with a red square from 600 to 900 across and 100 to 400 down, just the area that the
  // decoration below names. A crop from the right place is therefore red.
  const original = await sharp({ create: { width: 1000, height: 1000, channels: 3, background: '#fff' } })
    .composite([{ input: note, left: 600, top: 100 }])
    .jpeg()
    .toBuffer()
  let crop: Buffer | undefined
  let shape: Buffer | undefined
  const generateImage = vi.fn(
    async ({ referencePath }: { referencePath?: string; prompt: string; orderId: string }) => {
      // Read during the call, because the maker deletes the reference file afterwards. Without a
      // path the variable is cleared, so a crop of an earlier call can't linger.
      crop = referencePath ? await readFile(referencePath) : undefined
      return { path: '/none.png', generator: 'test', provider: null, model: null }
    },
  )
  const asset = { id: 'a', url: '/media/a.png', width: 10, height: 10 }
  const make = createStickerMaker({
    data,
    generateImage,
    stickers: {
      fromPicture: async () => asset,
      async fromDrawing(path) {
        shape = await readFile(path)
        return asset
      },
    },
    readMedia: async () => original,
    originalPath: () => 'original.jpg',
  })
  const [art] = planFor([decoration({ x: 0.6, y: 0.1, w: 0.3, h: 0.3 })]).items
  expect(await make(art!, { job: {} })).toMatchObject({ assetURL: '/media/a.png', generator: 'test' })
  const { dominant } = await sharp(crop).stats()
  // JPEG doesn't keep colours exactly, hence the margins. A white crop would fail on green, which
  // would be near 255.
  expect(dominant.r).toBeGreaterThan(200)
  expect(dominant.g).toBeLessThan(60)
  // The reference crop is gone once the sticker is made.
  await expect(readFile(String(generateImage.mock.calls[0]?.[0].referencePath))).rejects.toThrow()

  // Another try of the same creation asks for the same drawing.
  await make(art!, { job: {} })
  // The order id must depend on the sticker and its job, not on the attempt.
  const [first, again] = generateImage.mock.calls.map(([{ orderId }]) => orderId)
  expect(again).toBe(first)

  // A wished sticker has no slide in the template, so there is nothing to crop and the prompt
  // mustn't speak of a reference.
  await make({ ...art!, sourceIndex: null, wished: true }, { job: {} })
  expect(crop).toBeUndefined()
  expect(generateImage.mock.lastCall?.[0].prompt).not.toContain('reference crop')

  const [line] = planFor([decoration({ kind: 'underline', x: 0, w: 0.8, h: 0.08 })]).items
  await make(line!, { job: {} })
  expect(await sharp(shape).metadata()).toMatchObject({ width: 640, height: 96, hasAlpha: true })
  // Two calls for the art and one for the wished sticker; the underline added none.
  expect(generateImage).toHaveBeenCalledTimes(3)
})

test('stickers share the limit of their creation, and a failed one is named and left out', async () => {
  const names = ['star', 'moon', 'sun', 'cloud', 'rain']
  const plan = planFor(...names.map((description) => [decoration({ description })]))
  const [saved] = plan.items
  const events: string[] = []
  let running = 0
  let most = 0
  // The finished star is taken over, while the failed moon gets another chance. That leaves four
  // to make: moon, sun, cloud and rain.
  const lane = createStickerLane({
    plan,
    saved: { items: { [saved!.key]: done(), [plan.items[1]!.key]: { status: 'failed' } } },
    inTurn: turnsOf(2),
    async makeSticker({ description }: StickerItem) {
      most = Math.max(most, ++running)
      // Lets other calls start before this one ends. Without the pause each would finish at once,
      // and `most` could never rise above 1.
      await new Promise(setImmediate)
      running--
      if (description === 'sun') throw new Error('Kein Motiv.')
      return { assetURL: '/media/x.png', assetId: null, width: 1, height: 1, generator: null }
    },
  })
  const context: LaneContext = {
    job: {},
    slides: [],
    canWrite: () => true,
    write: (text) => events.push(text),
  }
  const take = (prefetch: boolean) => {
    const item = lane.claim({ prefetch })
    // Started but not awaited, so that several run side by side; `drain` waits for them later.
    if (item) void lane.run(item, context)
    return item?.description
  }
  expect([take(true), take(true)]).toEqual(['moon', 'sun'])
  lane.closePrefetch()
  // Once closed, an early claim gets nothing and takes nothing from the queue: cloud is still
  // there for the next ordinary claim.
  expect([take(true), take(false), take(false), take(false)]).toEqual([undefined, 'cloud', 'rain', undefined])
  await lane.drain()
  expect(most).toBe(2)
  // The 3 is the place in the plan, after star and moon, not the order in which the stickers
  // ended.
  expect(events).toContain('Sticker 3 von 5 wurde übersprungen: Kein Motiv.')
  // The saved star counts along with moon, cloud and rain; only the sun failed.
  expect(lane.record()).toMatchObject({ total: 5, done: 4, failed: 1 })
})

test('an account that takes few pictures a minute is asked again for a sticker, and nobody else is', async () => {
  const [tooSoon, broken] = ['Please try again in 0.01s.', 'Kein Motiv.']
  const plan = planFor([decoration({ description: tooSoon })], [decoration({ description: broken })])
  const asked: string[] = []
  const lane = createStickerLane({
    plan,
    inTurn: turnsOf(1),
    async makeSticker({ description }: StickerItem) {
      asked.push(description)
      if (description === broken) throw new Error(broken)
      // Recognised as a rate limit, for which the lane allows another try. The plain error of the
      // other sticker isn't.
      const refusal = { code: 'AI_PROVIDER_HTTP', providerStatus: 429, message: tooSoon }
      if (asked.length === 1) throw refusal
      return { assetURL: '/media/x.png', assetId: null, width: 1, height: 1, generator: null }
    },
  })
  const context: LaneContext = { job: {}, slides: [], canWrite: () => true, write: () => {} }
  for (let item = lane.claim(); item; item = lane.claim()) void lane.run(item, context)
  await lane.drain()
  // Sorted, because only the number of requests matters: two for the refused sticker, one for the
  // broken one.
  expect(asked.toSorted()).toEqual([broken, tooSoon, tooSoon])
  expect(lane.record()).toMatchObject({ done: 1, failed: 1 })
})

test('a sticker that still waits for its turn when its creation ends is not asked for, nor paid', async () => {
  const plan = planFor(...['star', 'moon'].map((description) => [decoration({ description })]))
  let isOpen = true
  const makeSticker = vi.fn(async () => {
    // The first request ends the creation. The lane asks `canWrite` again right before a request,
    // so the second sticker never gets as far as the maker.
    isOpen = false
    return { assetURL: '/media/x.png', assetId: null, width: 1, height: 1, generator: null }
  })
  const lane = createStickerLane({ plan, inTurn: turnsOf(1), makeSticker })
  const context: LaneContext = { job: {}, slides: [], canWrite: () => isOpen, write: () => {} }
  for (let item = lane.claim(); item; item = lane.claim()) void lane.run(item, context)
  await lane.drain()
  expect(makeSticker).toHaveBeenCalledOnce()
})

test('once the allowance is used up, no further sticker is asked for', async () => {
  const plan = planFor(...['star', 'moon', 'sun'].map((description) => [decoration({ description })]))
  const makeSticker = vi.fn(() => Promise.reject({ code: 'CHATGPT_PLAN_LIMIT', message: 'Limit.' }))
  const lane = createStickerLane({ plan, inTurn: turnsOf(1), makeSticker })
  const context: LaneContext = { job: {}, slides: [], canWrite: () => true, write: () => {} }
  for (let item = lane.claim(); item; item = lane.claim()) void lane.run(item, context)
  await lane.drain()
  expect(makeSticker).toHaveBeenCalledTimes(1)
  // The lane remembers the first refusal and fails the other two with it, so they count as failed
  // although nobody asked for them.
  expect(lane.record()).toMatchObject({ total: 3, done: 0, failed: 3 })
})

test('a wished sticker stays with its slide, also where the storyboard was moved around since', async () => {
  // The address holds the description, so the test can tell which drawing ended up where.
  const makeSticker = async ({ description }: StickerItem) => ({
    assetURL: `/media/${description}.png`,
    assetId: null,
    width: 1,
    height: 1,
    generator: null,
  })
  const laneFor = (wishes: string[], saved?: object) => {
    const slots = wishes.map((sticker) => ({ kind: 'insert', sticker }) as InsertSlot)
    const plan = { ...wishedStickers(slots), version: 1 }
    return createStickerLane({ plan, saved, inTurn: turnsOf(2), makeSticker })
  }
  const context: LaneContext = { job: {}, slides: [], canWrite: () => true, write: () => {} }
  const lane = laneFor(['moon', 'candle', 'sun'])
  for (let item = lane.claim(); item; item = lane.claim()) void lane.run(item, context)
  await lane.drain()

  // Candle and moon have swapped places, and star is new. Wished stickers are matched by
  // description, since their keys only name places; the sun is no longer wished and isn't carried
  // over.
  const moved = laneFor(['candle', 'moon', 'star'], lane.record())
  expect(moved.state.items).toMatchObject({
    'wish-1': { assetURL: '/media/candle.png' },
    'wish-2': { assetURL: '/media/moon.png' },
  })
  // The claim runs first and takes the only sticker still missing, so none remains.
  expect([moved.claim()?.description, moved.remaining]).toEqual(['star', 0])
})
