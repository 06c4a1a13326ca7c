/*
 * Checks when a wish for an own version is answered with an existing job, takes up a stopped one
 * or makes another. aVersion opens a store in memory, makes one version through fromPost and then
 * overwrites its fields to reach the state under test; its ask sends further wishes to the same
 * store. The storyboard holds the returned card itself, so changing the card's title between two
 * asks acts as an edit.
 */
import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { earlyPicture, finishedPictures } from '../../src/models/creation/native-images.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { Storyboard } from '../../src/models/storyboard/storyboard-cards.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createContinueCreation } from './continue-creation.ts'
import { createCreationRecords } from './creation-records.ts'
import { withItsDraft } from './public-creation.ts'
import { createStarts } from './start-creation.ts'

/**
 * Nineteen digits, because fromPost refuses ids outside 8 to 30 digits.
 */
const sourceId = '7301234567890123456'

/**
 * The version is in 'en' while ask wishes for 'de' by default, so it fits only a wish that keeps
 * the template's language.
 */
const finished = { status: 'completed', draftId: 'draft', language: 'en', languageFixed: true } as const

function aVersion(remix: object, since: Partial<CreationJob> = finished) {
  const store = openDocumentStore({ file: ':memory:' })
  const now = () => new Date().toISOString()
  const card = { title: 'Geplant', body: '', imageIdea: '' }
  const storyboard = { id: 's', kind: 'remix', brief: { sourceId }, slides: [card] } as Storyboard
  const storyboards = { approvedFor: () => storyboard, markBuilding: () => null }
  const begins = {
    store,
    records: createCreationRecords({ store, now }),
    storyboards,
    readWithDraft: (job: CreationJob) => withItsDraft(job, (id) => store.get<Draft>('draft', id)),
    // Nothing is worked on, so a job stays in the state the test gave it.
    enqueue: () => {},
  }
  const continueCreation = createContinueCreation({
    ...begins,
    awaitRunAgain: () => {},
    isDrawingFor: () => false,
  })
  const starts = createStarts({
    ...begins,
    continueCreation,
    remix: {
      // These three treat every wish as one with equal options, which leaves language, storyboard
      // and state to decide the outcome.
      hasRemixOptions: () => true,
      normalizeRemixOptions: (input) => input as never,
      sameRemixOptions: () => true,
    },
  })
  // fromPost accepts only a post of type photo whose address contains /photo/.
  const url = `https://www.tiktok.com/@maker/photo/${sourceId}`
  store.put('post', { id: sourceId, workspaceId: 'main', type: 'photo', url })
  // The draft has to exist without trashedAt, or the finished version would count as thrown away.
  store.put('draft', { id: 'draft', slides: [{ image: '/media/own.jpg' }] })
  const ask = (wishes: object, language: 'de' | 'en' = 'de') =>
    starts.fromPost({ sourceId, ...wishes }, { workspace: { id: 'main' } as Workspace, language })
  const { job } = ask(remix)
  // The job's times are those of the first ask, so a completed one lies well within the half hour
  // in which it may answer.
  const version = store.put<CreationJob>('adaptation-job', { ...job, ...since })
  return { store, ask, version, card }
}

const inItsLanguage = { sourceLanguage: true }

test('who asks for the same version again is shown the one that was just made', () => {
  const { ask } = aVersion(inItsLanguage)
  expect(ask(inItsLanguage).isNew).toBe(false)
})

test('a version in the language of its template never answers for one in another', () => {
  const { ask } = aVersion(inItsLanguage)
  expect(ask({}).isNew).toBe(true)
})

test('a version that was thrown away is made anew', () => {
  const { ask, store } = aVersion(inItsLanguage)
  store.put('draft', { id: 'draft', trashedAt: new Date().toISOString() })
  expect(ask(inItsLanguage).isNew).toBe(true)
})

test('after one whose missing photos its person has chosen, the same wish makes another one', () => {
  // The stored status alone would let the job be taken up again under its id. Its draft already
  // has a picture, though, and the status is read together with the draft.
  const { ask, version } = aVersion(inItsLanguage, { ...finished, status: 'needsReview' })
  expect(ask(inItsLanguage).job.id).not.toBe(version.id)
})

test('what was approved is never answered with a version of the words before', () => {
  const ofStoryboard = { ...inItsLanguage, storyboardId: 's' }
  const made = aVersion(ofStoryboard)
  const running = aVersion(ofStoryboard, { status: 'running' })
  for (const { ask } of [made, running]) expect(ask(ofStoryboard).isNew).toBe(false)
  for (const { card } of [made, running]) card.title = 'Von mir'
  // A finished version with other words is passed over and a new one begins. A running one can't
  // take the edit, so the wish is refused.
  expect(made.ask(ofStoryboard).isNew).toBe(true)
  expect(() => running.ask(ofStoryboard)).toThrow('wird schon gebaut')
})

test('what is approved again is built as it reads, though slides were written anew before the stop', () => {
  const ofStoryboard = { ...inItsLanguage, storyboardId: 's' }
  // An entry in textsBefore shows that slides were reworded. The job is therefore saved anew under
  // its id with the approved words, instead of going on with the rewritten ones.
  const { ask, version } = aVersion(ofStoryboard, {
    status: 'cancelled',
    textVariants: [{ slides: [{ title: 'Neu geschrieben', body: '', imageSubject: '' }] }],
    textsBefore: { '0:0': [{ title: 'Geplant', body: '', imageSubject: '' }] },
  })
  const { job } = ask(ofStoryboard)
  expect(job.id).toBe(version.id)
  expect(job.textVariants?.[0]?.slides[0]?.title).toBe('Geplant')
})

const early = { imagePrompt: 'A candle', styleSourceIndex: 0 }
/** Its words say where it needs room for text. */
const written = { ...early, imagePrompt: 'A candle. Keep the top calm.' }
/**
 * The picture was made for the prompt of early, yet the slides in the second case hold the longer
 * prompt of written. It has to be found across that difference.
 */
const drawn = {
  nativeImages: [earlyPicture({ index: 0, assetURL: '/media/a.png' }, early)],
  remixStickers: { total: 1, done: 1, failed: 0, items: {} },
}
/**
 * The first case is saved again under its own id. The second gets a new job, which takes over the
 * pictures of the newest job of the same storyboard.
 */
const earlier: { since: string; job: Partial<CreationJob> }[] = [
  { since: 'was stopped while it was still read', job: { status: 'cancelled' } },
  { since: 'went on as it was', job: { ...finished, preparation: { slides: [written] } as never } },
]
test.each(earlier)('other words get the pictures and stickers of a version that $since', ({ job }) => {
  const ofStoryboard = { ...inItsLanguage, storyboardId: 's' }
  const { ask, card } = aVersion(ofStoryboard, { ...job, ...drawn })
  card.title = 'Von mir'
  const started = ask(ofStoryboard).job
  expect(finishedPictures(started, [early])[0]?.assetURL).toBe('/media/a.png')
  expect(started.remixStickers).toEqual(drawn.remixStickers)
})
