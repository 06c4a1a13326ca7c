/*
 * Runs whole slideshow creations against a service whose providers are played by a test world, and
 * checks what is left after restarts, stops and failures. A test sets how the world behaves for
 * each question, starts a creation, waits until its progress meets a condition and then looks at
 * the draft. What was asked and what was answered are kept apart, which shows whether anything was
 * ordered twice. The world is shared by a variable that the tests fill anew, and it is ended after
 * each one.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { type CreationWorld, type Question, startCreationWorld } from '../../tests/support/creation-world.ts'
import { startService } from '../../tests/support/start-service.ts'
import { resolveNativeMediaProvenance } from '../publishing/native-provenance.ts'

let world: CreationWorld
afterEach(() => world?.end())

/**
 * Pictures are asked for by the number of their slide, counted from 1, while 'words' and 'copy'
 * are texts. Question 3 therefore belongs to slides[2].
 */
const isPicture = (question: Question) => typeof question === 'number'
const isDone = ({ job }: { job: { status: string } }) => job.status === 'completed'

// The second start has the same input and must find the first creation instead of making another.
test('an idea becomes a finished slideshow, and nobody is asked twice', async () => {
  world = await startCreationWorld()
  const id = await world.start()
  expect(await world.start()).toBe(id)
  const { draft } = await world.reaches(id, isDone)
  expect(draft?.slides.map(({ title }) => title)).toEqual([1, 2, 3, 4].map((n) => `Schritt ${n} am Morgen`))
  expect(new Set(draft?.slides.map(({ image }) => image)).size).toBe(4)
  const descriptionOf = async () => {
    const { body } = await world.service.request(`/api/studio/social-copy?draftId=${draft?.id}`)
    return body.copy?.instagram?.title
  }
  // Polled, because the description may arrive after the creation is already completed.
  await expect.poll(descriptionOf).toBe('Ein Morgen ohne Eile')
  // The exact list proves that each of the six questions was asked once. Numbers sort before the
  // words here, since toSorted compares as text.
  expect(world.asked.toSorted()).toEqual([1, 2, 3, 4, 'copy', 'words'])
})

describe('killed and started again', () => {
  // hangs lists the questions that get no answer before the restart, and until is the one that
  // must have been asked by then. With early, the slideshow can be opened while pictures are still
  // missing.
  const phases: { when: string; hangs: Question[]; until: Question; early?: boolean }[] = [
    { when: 'while the words are written', hangs: ['words'], until: 'words' },
    { when: 'before the first picture', hangs: [1, 2, 3, 4], until: 4 },
    { when: 'between two pictures', hangs: [2, 4], until: 4 },
    { when: 'while the slideshow is already edited', hangs: [3, 4], until: 4, early: true },
  ]
  test.each(phases)('$when, a creation ends in one complete slideshow', async ({ hangs, until, early }) => {
    // One millisecond brings the early slideshow almost at once; 90 seconds keep it out of the
    // other cases.
    world = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: early ? '1' : '90000' } })
    world.behave = (question) => (hangs.includes(question) ? 'hang' : 'good')
    const id = await world.start()
    // The pictures that are answered before the restart: with 2 and 4 hanging, 4 - 2 = 2. The case
    // of the words doesn't use this number, as its condition ends earlier.
    const before = 4 - hangs.filter(isPicture).length
    // Restarting sooner would test another moment. All four pictures must have been asked for and
    // the answered ones counted in the creation; in the early case they must stand in the draft as
    // well.
    const { draft: open } = await world.reaches(
      id,
      ({ job, draft }) =>
        world.asked.includes(until) &&
        // They are asked for in any order.
        (until === 'words' || (world.asked.filter(isPicture).length === 4 && job.imageCount === before)) &&
        (!early || draft?.slides.filter(({ image }) => image).length === before),
    )
    if (open) {
      // The copy waits for the same picture.
      const copy = open.slides[2]!
      // The draft grows to five slides: the first three, a second slide that waits for picture 3,
      // and the fourth with a title of its own, now at index 4.
      const slides = [...open.slides.slice(0, 3), copy, { ...open.slides[3]!, title: 'Von mir geschrieben' }]
      const saved = await world.service.request('/api/drafts', { body: { ...open, slides } })
      expect(saved.status).toBe(200)
    }
    // A copy of the list, because the world goes on adding to its own after the restart.
    const answered = [...world.answered]

    world.behave = () => 'good'
    await world.restart()
    // A picture may have been paid for, though nobody got it: its owner decides.
    if (until !== 'words') {
      const { job } = await world.progressOf(id)
      expect(job).toMatchObject({ status: 'blocked', errorDetail: expect.stringContaining('unklar') })
      // Still four, so the restart alone has ordered no picture. The start with the jobId below is
      // the owner's consent to ask again.
      expect(world.asked.filter(isPicture)).toHaveLength(4)
      await world.start({ jobId: id })
    }
    const { draft } = await world.reaches(id, isDone)

    // Four different pictures also in the early case with its five slides, as the doubled slide
    // shares one.
    expect(new Set(draft?.slides.map(({ image }) => image)).size).toBe(4)
    expect(draft?.slides.every(({ image, imagePending }) => image && !imagePending)).toBe(true)
    // The edited slideshow is completed in place: same id, and the title written before the
    // restart is kept.
    if (open) expect([draft?.id, draft?.slides[4]?.title]).toEqual([open.id, 'Von mir geschrieben'])
    expect(await world.drafts()).toHaveLength(1)
    // What was answered and stored before is not asked again.
    const made = world.answered.filter((question) => question !== 'copy')
    // Hanging questions were asked twice but answered once. With 2 and 4 hanging, the words, 1 and
    // 3 come from before the restart, and 2 and 4 from after it.
    expect(made.toSorted()).toEqual([1, 2, 3, 4, 'words'])
    expect(answered).toHaveLength(new Set(answered).size)
  })
})

describe('stopped', () => {
  const phases: { when: string; hangs: Question[]; until: Question; early?: boolean }[] = [
    { when: 'while the words are written', hangs: ['words'], until: 'words' },
    { when: 'while pictures are made', hangs: [2, 4], until: 4 },
    { when: 'while the slideshow is already edited', hangs: [4], until: 4, early: true },
  ]
  test.each(phases)('$when, a creation leaves nothing running behind', async ({ hangs, until, early }) => {
    world = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: early ? '1' : '90000' } })
    world.behave = (question) => (hangs.includes(question) ? 'hang' : 'good')
    const id = await world.start()
    // In the early case the stop has to wait for the draft too, or there would be no slideshow to
    // leave behind.
    await world.reaches(id, ({ draft }) => world.asked.includes(until) && (!early || draft !== null))
    await world.stop(id)
    // Going on asks for those pictures again.
    expect(Boolean((await world.progressOf(id)).job.droppedPictures)).toBe(until !== 'words')
    const drafts = await world.drafts()
    // A stop keeps a slideshow that was already open, and makes none where there wasn't one.
    expect(drafts).toHaveLength(early ? 1 : 0)

    // The next one has the way to itself at once.
    world.behave = () => 'good'
    const next = await world.start({ idea: 'Etwas anderes' })
    await world.reaches(next, isDone)
    // Checked after the next creation is done, so that a late write by the stopped one would show.
    expect((await world.progressOf(id)).job).toMatchObject({ status: 'cancelled' })
    // Covers the drafts of both creations: a slide left pending by the stop would wait for a
    // picture that nobody makes.
    const left = (await world.drafts()).flatMap(({ slides }) => slides)
    expect(left.filter(({ imagePending }) => imagePending)).toEqual([])
  })
})

test('a variant that is stopped names the others of its idea, which go on', async () => {
  world = await startCreationWorld()
  // Nothing is answered, so all variants stay open while they are stopped one by one.
  world.behave = () => 'hang'
  const styles = ['question', 'statement', 'moment']
  const [first = '', second = '', third] = await Promise.all(
    styles.map((hookStyle) => world.start({ hookStyle })),
  )
  // Shares its style with the first variant but not the idea, so it must not be named below.
  await world.start({ idea: 'Etwas anderes', hookStyle: 'question' })
  expect((await world.stop(first)).toSorted()).toEqual([second, third].toSorted())
  // The first is cancelled by now and no longer counts as open, which leaves the third.
  expect(await world.stop(second)).toEqual([third])
})

test('creations of three brands end one after the other', async () => {
  world = await startCreationWorld()
  const brands = ['main']
  for (const name of ['Zweite', 'Dritte']) {
    const { body } = await world.service.request('/api/workspaces', { body: { name } })
    brands.push(body.workspace?.id ?? body.id)
  }
  const preferences = { textProvider: 'openai', imageProvider: 'openai' }
  // Preferences are stored per workspace, so each brand needs its own request before it can start.
  for (const workspace of brands) {
    await world.service.request('/api/ai/preferences', { body: preferences, workspace })
  }
  const ids = await Promise.all(brands.map((workspace) => world.start({}, workspace)))
  // The input is the same three times; the workspace alone keeps the creations apart.
  expect(new Set(ids).size).toBe(3)
  const ends = []
  for (const [index, id] of ids.entries()) {
    // Asked with the brand, since a creation isn't found from another workspace.
    const { job } = await world.reaches(id, isDone, brands[index])
    ends.push(job.updatedAt)
  }
  // Three different times of the last change: no two creations ended at the same moment.
  expect(new Set(ends).size).toBe(3)
})

describe('a provider', () => {
  const troubles = [
    { what: 'refuses the key for pictures', behaviour: { status: 401 }, reason: 'failed' },
    { what: 'answers garbage for pictures', behaviour: 'garbage', reason: 'failed' },
    {
      what: 'has no allowance left in the middle',
      behaviour: { status: 429, code: 'insufficient_quota' },
      reason: undefined,
    },
  ] as const
  test.each(troubles)('that $what leaves a slideshow that can be edited', async ({ behaviour, reason }) => {
    world = await startCreationWorld()
    // Only the third picture fails; the words and the other pictures would be answered well.
    world.behave = (question) => (question === 3 ? behaviour : 'good')
    const id = await world.start()
    const { job, draft } = await world.reaches(id, ({ job: { status } }) => status === 'needsReview')
    expect(draft?.slides).toHaveLength(4)
    expect(draft?.slides[2]?.image).toBe('')
    expect(draft?.slides.some(({ imagePending }) => imagePending)).toBe(false)
    // Slides are counted from 0 here, so picture 3 is missing as 2. Others may be missing too,
    // which is why the list isn't compared as a whole.
    expect(job.imageLimit?.missing).toContain(2)
    expect(job.imageLimit?.reason).toBe(reason)

    // Started again, only what is missing is made, in the same slideshow.
    const answered = [...world.answered]
    world.behave = () => 'good'
    expect(await world.start()).toBe(id)
    const again = await world.reaches(id, isDone)
    expect(again.draft?.id).toBe(draft?.id)
    expect(again.draft?.slides.every(({ image }) => image)).toBe(true)
    // Whatever was answered in the first round must not show up a second time after the new start.
    expect(world.answered.filter((question) => answered.includes(question)).toSorted()).toEqual(
      answered.toSorted(),
    )
  })

  test('that is away leads to a creation that can be continued, and to a storyboard that can be tried again', async () => {
    world = await startCreationWorld()
    world.behave = () => ({ status: 503 })
    const brief = { topic: 'Ruhige Morgenroutine' }
    const { body } = await world.service.request('/api/storyboards', { body: { brief }, locale: 'de' })
    expect(body.error).toContain('Versuche es noch einmal')
    const id = await world.start()
    // With every question failing there are no words either, so the creation ends blocked and not,
    // as above, with a slideshow to review.
    const { job } = await world.reaches(id, ({ job: { status } }) => status === 'blocked')
    expect(job.errorDetail).toContain('Erstellung fortsetzen')
    world.behave = () => 'good'
    expect(await world.start()).toBe(id)
    await world.reaches(id, isDone)
  })
})

test('no picture is asked for whose slide was taken out of the early slideshow', async () => {
  // One slow picture at a time leaves the fourth unasked when the slide is taken out. Asked for
  // together, all four would be ordered before the draft could be saved.
  world = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: '1', DIVIDARO_IMAGE_CONCURRENCY: '1' } })
  world.behave = () => 'slow'
  const id = await world.start()
  const { draft } = await world.reaches(id, (progress) => progress.draft !== null)
  const body = { ...draft, slides: draft?.slides.slice(0, 3) }
  expect((await world.service.request('/api/drafts', { body })).status).toBe(200)
  const end = await world.reaches(id, isDone)
  expect(end.draft?.slides.map(({ image }) => Boolean(image))).toEqual([true, true, true])
  expect(world.asked.filter(isPicture)).toEqual([1, 2, 3])
})

test('a picture shows what its slide says by now, be it still to come or ordered anew', async () => {
  world = await startCreationWorld({ env: { RADAREZ_EARLY_DRAFT_MS: '1', DIVIDARO_IMAGE_CONCURRENCY: '1' } })
  world.behave = () => 'slow'
  const id = await world.start()
  const { draft } = await world.reaches(id, (progress) => progress.draft !== null)
  const reworded = { title: 'Fahrrad flicken', body: 'Mit Geduld.' }
  // Rewords the fourth slide, whose picture is last in line and not yet ordered.
  const body = { ...draft, slides: draft?.slides.with(3, { ...draft.slides[3]!, ...reworded }) }
  expect((await world.service.request('/api/drafts', { body })).status).toBe(200)
  const { slides } = (await world.reaches(id, isDone)).draft!
  const pictures = () =>
    world.requests.filter(({ path }) => path.includes('/images/')).map(({ body }) => JSON.stringify(body))
  // The new title reaches the fourth order alone; the three before it are unaffected.
  expect(pictures().map((order) => order.includes('Fahrrad flicken'))).toEqual([false, false, false, true])

  // Orders the first slide's picture again with the words it is said to show, and returns the body
  // of that order. The new image is put on the slide, so the check of receipts below sees the
  // picture that stands there now.
  const orderAnew = async (says: { title: string; body: string }) => {
    const order = { prompt: slides[0]?.imagePrompt, draftId: draft?.id, slide: 0, says }
    const { status, body } = await world.service.request('/api/agent/slide-image', { body: order })
    expect(status).toBe(200)
    slides[0]!.image = body.url
    return pictures().at(-1)
  }
  // The quote right after the scene ends the prompt in the JSON: words that haven't changed add
  // nothing to it.
  expect(await orderAnew(slides[0]!)).toMatch(/Scene number 1 with a window"/)
  // A Short is declared as made with AI only where each picture has its receipt.
  const { data } = world.service
  // Four receipts for four slides, the picture that was ordered anew included.
  expect(await resolveNativeMediaProvenance({ draft: { slides }, data })).toHaveLength(4)
  expect(await orderAnew(reworded)).toMatch(/Scene number 1 .*Fahrrad flicken – Mit Geduld\./)
  const headers = { 'X-Radarez-Request': crypto.randomUUID() }
  await world.service.request('/api/remix/image', { body: { jobId: id, index: 3, hint: '' }, headers })
  // The remix route is given no words, yet its order carries the title saved in the draft, along
  // with the request for a new take.
  expect(pictures().at(-1)).toMatch(/Scene number 4 .*Fahrrad flicken.* A new take/)
})

test('a picture that the provider declines to draw keeps no other from being made', async () => {
  world = await startCreationWorld({ env: { DIVIDARO_IMAGE_CONCURRENCY: '1' } })
  world.behave = (question) => (question === 2 ? { status: 400, code: 'moderation_blocked' } : 'good')
  const { draft, job } = await world.reaches(await world.start(), ({ job }) => job.status === 'needsReview')
  // With one picture at a time, 3 and 4 come after the declined one, so their images prove that
  // the work went on.
  expect(draft?.slides.map(({ image }) => Boolean(image))).toEqual([true, false, true, true])
  expect(job.errorDetail).toMatch('abgelehnt')
})

test('people who appear again are drawn after their first picture, also when one is ordered anew', async () => {
  world = await startCreationWorld({ motif: 'everyday-person' })
  const id = await world.start({ creatorOptions: { people: 'people' } })
  const { draft } = await world.reaches(id, isDone)
  // The first picture has to lead, because the others are drawn after the people in it.
  expect(world.asked.filter(isPicture)[0]).toBe(1)
  const orderAnew = async (slide: number, prompt = draft?.slides[slide]?.imagePrompt) => {
    const order = { prompt, draftId: draft?.id, slide }
    expect((await world.service.request('/api/agent/slide-image', { body: order })).status).toBe(200)
    // The last part of the path tells how it was drawn: 'edits' takes a picture to draw after,
    // 'generations' starts from the text alone.
    return world.requests
      .findLast(({ path }) => path.includes('/images/'))
      ?.path.split('/')
      .at(-1)
  }
  expect(await orderAnew(2)).toBe('edits')
  // Whoever wants other people begins with the first picture, or describes them.
  expect(await orderAnew(0)).toBe('generations')
  // The slide is the same as in the first order; the changed description of the people is what
  // drops the reference.
  expect(await orderAnew(2, draft?.slides[2]?.imagePrompt.replace('two friends', 'an old man'))).toBe(
    'generations',
  )
})

test('ideas are looked for in two halves and outlive the request', async () => {
  const service = await startService()
  try {
    expect((await service.request('/api/studio/ideas?brand=Ada')).body).toEqual({ ideas: [], status: 'idle' })
    const body = { brand: 'Ada', async: true }
    // 202 means that the search was accepted and goes on after the answer, so its end has to be
    // polled.
    expect((await service.request('/api/studio/ideas', { body })).status).toBe(202)
    const status = async () => (await service.request('/api/studio/ideas?brand=Ada')).body.status
    // Offline, nobody has ideas.
    await expect.poll(status).toBe('failed')
  } finally {
    // This service is started without the world, so the hook above doesn't stop it.
    await service.stop()
  }
})
