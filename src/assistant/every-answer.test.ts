/*
 * Puts a question of the assistant to its person, lets something happen while it waits, and checks
 * what the service has stored once it is answered. A test sets `wish`, which the model callback
 * turns into the reply to the next message, then opens a subject, speaks to the chat and answers.
 * The table test compares the stored lines from before the answer with those after it; the tests
 * below it follow single storyboards. The world, chat and wish are shared between tests, so a wish
 * must be set before its subject opens, and `leave` collects what has to be undone after each
 * test.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { plan } from '../../tests/support/creation-world.ts'
import { type EditorHouse, type EditorWorld, startEditorHouse } from '../../tests/support/editor-world.ts'
import { openEditor } from '../../tests/support/open-editor.ts'
import { createAssistantTools } from '../app/controller/assistant-tools.ts'
import { registerAgentSurface } from '../clients/agent-surfaces.ts'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import type { AssistantActionType } from '../models/assistant/assistant-actions.ts'
import type { JsonRecord } from '../models/core/json.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import type { AutomationRun } from '../models/planning/automation.ts'
import type { AutomationsState } from '../models/planning/automation-views.ts'
import type { PublicStoryboard } from '../models/storyboard/storyboard-cards.ts'
import type { Workspace } from '../models/workspace/workspaces.ts'
import { createStoryboardSurface } from '../screens/storyboard/assistant-surface.ts'
import { createStoryboardSession, type StoryboardSession } from '../screens/storyboard/storyboard-state.ts'
import { createEditorSurface } from '../screens/studio/assistant-surface.ts'
import { assistantChat, offerBrands } from './assistant-chat.ts'
import { type ChatMessage, type MessageOf, turnMessages } from './chat-messages.ts'
import type { ChatSession } from './chat-session.ts'

// Between a question of the assistant and its answer may lie hours, in which everything can change.

let house: EditorHouse
/** The page, with a slideshow. */
let world: EditorWorld
/**
 * One chat serves the whole file. It is cleared after each test, so that an open question of one
 * test is not found by the next.
 */
let chat: ChatSession
/** What the model makes of the next message. */
let wish: { type: AssistantActionType; args: JsonRecord }
/** Pictures that an AI was paid for. */
let paid: number
/**
 * The id of the automation made last by `automations.open`, which `change` and `remove` then
 * address.
 */
let automation: string
/**
 * The session of the latest visit. `openStoryboard` replaces it, so read it anew after a visit
 * instead of keeping a reference.
 */
let storyboard: StoryboardSession
/**
 * What ends the surfaces and stubs of a test. `splice(0)` empties the list while handing it over,
 * so each end runs once, in the order in which they were added.
 */
const leave: (() => void)[] = []

beforeAll(async () => {
  house = await startEditorHouse(({ path, body }) => {
    // Pictures are told from texts by the path alone, and each one counts as paid, whether or not
    // it ends up on a slide.
    if (path.includes('images')) {
      paid++
      return 'good'
    }
    // The wish is read at the time of the request, not when the house starts, so a test can still
    // change it up to then. The last test relies on this with a getter.
    const { type, args } = wish
    // Only the schema of a chat turn has `actions`. Other requests for text come from what an
    // action sets going, and get a plan or no end.
    if (body.text.format.schema.properties.actions) {
      return { actions: [{ type, label: type, args: JSON.stringify(args) }] }
    }
    // Drafts of automations never come: it is enough that they were ordered.
    return type === 'storyboard.propose' ? plan('object-detail') : 'hang'
  })
  // The second brand has to exist before the rows that name it in `workspaceId`, and before the
  // way that switches to it.
  await house.elsewhere('workspaces', { id: 'other', name: 'other' })
  chat = assistantChat()
  await openWorld()
})
afterAll(() => house.end())
// The chat goes first, while its surfaces are still registered. Setting the workspace to null
// takes back the way that switches to another brand.
afterEach(() => {
  chat.clear()
  for (const end of leave.splice(0)) end()
  setActiveWorkspace(null)
})

async function openWorld(): Promise<void> {
  world = await house.open(['Eins', 'Zwei', 'Drei'])
}
/**
 * Opens the draft only if another one is open, but registers a new editor surface on each call.
 * The earlier surfaces are ended after the test, not here.
 */
async function openSlides({ id }: Pick<Draft, 'id'>): Promise<void> {
  const { app } = world
  if (app.get().draft.draftId !== id) await app.commands.openDraftById(id)
  const { host, deck } = openEditor(app)
  leave.push(
    registerAgentSurface(
      'editor',
      createEditorSurface(host, deck, () => false),
    ),
  )
}

/**
 * Polls every 5 ms and fails after 15 seconds, since answers pass through the real chat and
 * service.
 */
const until = (isTrue: () => unknown) => vi.waitUntil(isTrue, { interval: 5, timeout: 15_000 })
/**
 * Finds the first question that has neither a yes nor a no. It gives undefined when none waits,
 * which the tests use as a condition.
 */
const question = () =>
  chat
    .getState()
    .messages.find(
      (message: ChatMessage): message is MessageOf<'consent'> =>
        message.role === 'consent' && message.answer === null,
    )
/**
 * Needs a waiting question, so call it after `until(question)` or a check of `question()`.
 */
const answer = (isYes: boolean) => chat.answer(question()!, isYes)

/** What questions are about: how it is at first, what another window does to it, and how the service has it. */
interface Subject {
  /**
   * Brings the subject to its first state, whatever earlier tests left. It reads `wish`, and may
   * put another one in its place.
   */
  open(): Promise<unknown>
  /**
   * Alters the very thing that the rows want to alter, so that a yes would meet something other
   * than what was asked about.
   */
  change(): Promise<unknown>
  /**
   * A subject without it, such as the brand, goes through a deletion elsewhere as through a plain
   * yes.
   */
  remove?(): Promise<unknown>
  /** Its person leaves its page, and opens it again. */
  visitAgain?(): Promise<unknown>
  /**
   * One line for each thing that counts. Lines are compared as whole texts, so a state that should
   * be noticed has to show in its line.
   */
  stored(): Promise<string[]>
}

/**
 * Changes the brand that the wish is about, which is main unless it names another. The chat gets
 * the new list and the app is refreshed, so both know of the change before an answer comes.
 */
async function changeBrand(name: string): Promise<void> {
  const changes = { id: wish.args.workspaceId ?? 'main', brand: name }
  offerBrands(await house.elsewhere<{ workspaces: Workspace[] }>('workspaces', changes))
  await world.app.commands.refresh()
}
/**
 * Three names keep the causes apart: Lima at first, Luma from elsewhere, and Loma from the
 * assistant. A line with Loma can therefore only come from the action.
 */
const brand: Subject = {
  open: () => changeBrand('Lima'),
  change: () => changeBrand('Luma'),
  async stored() {
    const { workspaces } = await house.elsewhere<{ workspaces: Workspace[] }>('workspaces')
    return workspaces.map(({ id, brand }) => `${id}: ${brand}`)
  },
}

const listAutomations = async () => (await house.elsewhere<AutomationsState>('automations')).automations
/** The service makes others by itself. */
const isAsked = ({ trigger }: AutomationRun) => trigger === 'manual'
/**
 * The whole body of an automation, sent both to make it and to update it. The weekday is three
 * days on and wraps at the week's end: on a Friday, (5 + 3) % 7 gives 1, a Monday.
 */
const soups = {
  ...{ name: 'Tipps', images: 'ai', channels: ['tiktok'], delivery: 'autopilot', autopilotConsent: true },
  topics: { mode: 'list', list: ['Suppen'], theme: 'Suppen' },
  schedule: {
    ...{ source: 'own', times: ['09:00'], timezone: 'UTC' },
    // Days away, so that nothing is made for it by itself.
    weekdays: [(new Date().getUTCDay() + 3) % 7],
  },
}
const automations: Subject = {
  async open() {
    // Automations of earlier tests would add lines of their own, so they go first.
    for (const { id } of await listAutomations()) await house.elsewhere(`automations/${id}/delete`, {})
    // Pausing needs one that is active; for the other actions it starts paused.
    const paused = wish.type !== 'automation.pause'
    automation = (await house.elsewhere('automations', { ...soups, paused })).id
    // Rows are written before any automation exists, so their id is swapped for the real one here.
    // The copy leaves the arguments of the row untouched for its other cases.
    if (wish.args.id) wish.args = { ...wish.args, id: automation }
  },
  // Adds a channel and another theme, and keeps the mode and list of the topics. A later line with
  // Eintopf shows that an action kept this change.
  change() {
    const stews = { channels: ['tiktok', 'instagram'], topics: { ...soups.topics, theme: 'Eintopf' } }
    return house.elsewhere(`automations/${automation}/update`, { ...soups, ...stews })
  },
  remove: () => house.elsewhere(`automations/${automation}/delete`, {}),
  // A line reads like "Suppen, paused, autopilot, a draft", with one "a draft" for each run that
  // was started by hand.
  stored: async () =>
    (await listAutomations()).map(({ topics, status, delivery, runs }) =>
      [topics.theme, status, delivery, ...runs.filter(isAsked).map(() => 'a draft')].join(', '),
    ),
}

/** Eighteen posts, of which those of the evening did three times as well as those of noon. */
const posts = Array.from({ length: 18 }, (_, index) => {
  // Even indexes are evenings. Index 0 is 18:00 three days ago with 3000 views, index 1 is 12:00
  // four days ago with 1001, and index 17 is 12:00 twenty days ago with 1017.
  const isEvening = index % 2 === 0
  const hour = `${new Date().toISOString().slice(0, 10)}T${isEvening ? 18 : 12}:00:00Z`
  const publishedAt = new Date(Date.parse(hour) - (3 + index) * 86_400_000).toISOString()
  const metrics = { views: (isEvening ? 3000 : 1000) + index }
  return { stableKey: `${index}`, channel: 'tiktok', origin: 'radarez', title: '', publishedAt, metrics }
})
/**
 * Changes and deletions are those of the automations; only the start and the stored lines differ.
 */
const times: Subject = {
  ...automations,
  async open() {
    await automations.open()
    // Its brand has posted nothing yet.
    const { fetch } = globalThis
    const results = { posts, attempted: [], breakouts: [], platforms: {} }
    // Answers the request for results and passes the others on to the fetch that was there before,
    // as the automations still have to reach the service.
    vi.stubGlobal('fetch', async (...asked: Parameters<typeof fetch>) =>
      String(asked[0]).includes('/api/results?') ? Response.json(results) : fetch(...asked),
    )
    leave.push(() => vi.stubGlobal('fetch', fetch))
  },
  // Starts as 09:00 from `soups`, so 18:00 is news only if the best time was applied.
  stored: async () => (await listAutomations()).map(({ schedule }) => schedule.times.join()),
}

const titles = (slides: Draft['slides']) => slides.map(({ title }) => title).join(', ')
/**
 * Saves the stored slides as another window would, based on their latest `updatedAt`. It then
 * waits until the open app shows the same titles, so the answer comes after the app has the
 * change. The wait looks at titles alone, so a change has to alter those.
 */
async function changeSlides(change: (slides: Draft['slides']) => Draft['slides']): Promise<void> {
  const { app, id } = world
  const draft = await house.elsewhere(`drafts/${id}`)
  const slides = change(draft.slides)
  await house.elsewhere('drafts', { ...draft, basedOn: draft.updatedAt, slides })
  await app.commands.refresh()
  await until(() => titles(app.get().draft.slides) === titles(slides))
}
const editor: Subject = {
  // Earlier cases may have removed or altered slides, so each one starts with a new world.
  // Whatever uses `world` has to be set up after this.
  async open() {
    await world.close()
    await openWorld()
  },
  // Touches the second slide, the one that the editor rows name as slide 2.
  change: () => changeSlides((slides) => slides.with(1, { ...slides[1]!, title: 'Zwei von mir' })),
  remove: () => changeSlides((slides) => slides.toSpliced(1, 1)),
  // Goes by way of the other slideshow, because `openSlides` does not load a draft that is already
  // open.
  async visitAgain() {
    await openSlides(world.other)
    await openSlides(world)
  },
  async stored() {
    // Edits may still wait in the app, so they are written out before the service is asked.
    await world.app.autosaver.flush()
    const { slides } = await house.elsewhere(`drafts/${world.id}`)
    const pictures = slides.flatMap(({ image }, index) => (image ? `a picture on ${index + 1}` : []))
    return [titles(slides), ...pictures, `${paid} paid`]
  },
}

const askStoryboard = async (path: string, body?: object) =>
  (await house.elsewhere<{ storyboard: PublicStoryboard }>(`storyboards${path}`, body)).storyboard
/**
 * Changes the record on the service, then has the open session follow it before the answer is
 * given.
 */
async function changeStoryboard(action: string, body = {}): Promise<void> {
  await askStoryboard(`/${storyboard.getState().record?.id}${action}`, body)
  await storyboard.follow()
}
/**
 * Each visit gets a session and a surface of its own, made from the record that it is handed.
 */
function openStoryboard(record: PublicStoryboard): void {
  const idea = { kind: 'create', brief: record.brief, record, options: {} } as const
  storyboard = createStoryboardSession({ ...idea, onBuild: async () => {} })
  storyboard.enter()
  leave.push(registerAgentSurface('storyboard', createStoryboardSurface(storyboard, 'create')))
}
const storyboards: Subject = {
  async open() {
    const idea = { topic: 'Ruhige Morgenroutine', slideCount: 4, language: 'de' }
    openStoryboard(await askStoryboard('', { kind: 'create', brief: idea }))
  },
  async visitAgain() {
    storyboard.leave()
    openStoryboard(storyboard.getState().record!)
  },
  // Alters the first card, the same one that the row of the storyboard wants to call Neu.
  change() {
    const [first, ...others] = storyboard.getState().cards
    return changeStoryboard('', { slides: [{ ...first, title: 'Von mir' }, ...others] })
  },
  remove: () => changeStoryboard('/discard'),
  // Waits until the session has saved, or the service could still give the old titles. The status
  // is part of each line, so a change of status shows too.
  async stored() {
    const { getState } = storyboard
    await until(() => getState().saving === 'saved')
    const { slides, status } = await askStoryboard(`/${getState().record?.id}`)
    return slides.map(({ title }) => `${title} (${status})`)
  },
}

/** What happens while a question waits, and how it ends. The last ones end with a yes. */
const ways: Record<string, { elsewhere?: 'change' | 'remove' | 'visitAgain'; press?: () => unknown }> = {
  yes: {},
  no: { press: () => answer(false) },
  stop: { press: () => chat.stop() },
  'another brand': { press: () => setActiveWorkspace({ id: 'other', name: 'other' }) },
  'another slideshow': { press: () => openSlides(world.other) },
  'a change elsewhere': { elsewhere: 'change' },
  'a deletion elsewhere': { elsewhere: 'remove' },
  'another visit': { elsewhere: 'visitAgain' },
}

interface Row {
  type: AssistantActionType
  args: JsonRecord
  about: Subject
  /** What the service has anew afterwards, by the ways after which it is done. */
  gives: Record<string, string>
}

/**
 * Only has to be truthy: `automations.open` puts the real id in its place.
 */
const id = 'that of the test'
/**
 * A way that is missing from `gives` must leave nothing new. A no is listed once, for autopilot:
 * the automation is still made, but each post waits for approval. New automations also survive a
 * change or deletion elsewhere, since that concerns another one.
 */
const rows: Row[] = [
  {
    // So it was called when the open slideshow was made.
    ...{ type: 'brand.update', args: { brand: 'Loma' }, about: brand },
    gives: { yes: 'main: Loma', 'another slideshow': 'main: Loma', 'a deletion elsewhere': 'main: Loma' },
  },
  {
    ...{ type: 'brand.update', args: { workspaceId: 'other', brand: 'Loma' }, about: brand },
    gives: { yes: 'other: Loma', 'another slideshow': 'other: Loma', 'a deletion elsewhere': 'other: Loma' },
  },
  {
    ...{ type: 'automation.create', args: { images: 'ai', theme: 'Neu' }, about: automations },
    gives: {
      yes: 'Neu, active, approval',
      'another slideshow': 'Neu, active, approval',
      'a change elsewhere': 'Neu, active, approval',
      'a deletion elsewhere': 'Neu, active, approval',
    },
  },
  {
    ...{ type: 'automation.create', args: { autopilot: true, theme: 'Neu' }, about: automations },
    gives: {
      yes: 'Neu, active, autopilot',
      no: 'Neu, active, approval',
      'another slideshow': 'Neu, active, autopilot',
      'a change elsewhere': 'Neu, active, autopilot',
      'a deletion elsewhere': 'Neu, active, autopilot',
    },
  },
  {
    ...{ type: 'automation.update', args: { id, topicsMode: 'ai', theme: 'Neu' }, about: automations },
    gives: { yes: 'Neu, paused, autopilot', 'another slideshow': 'Neu, paused, autopilot' },
  },
  {
    // Automatic posting to another channel has a question of its own, and goes on as it was until that is answered.
    ...{ type: 'automation.update', args: { id, channels: ['tiktok', 'youtube'] }, about: automations },
    gives: {},
  },
  {
    // A channel that was agreed to go gets no more posts meanwhile.
    ...{ type: 'automation.update', args: { id, channels: ['instagram'] }, about: automations },
    gives: { yes: 'Suppen, paused, approval', 'another slideshow': 'Suppen, paused, approval' },
  },
  {
    ...{ type: 'automation.pause', args: { id }, about: automations },
    gives: {
      yes: 'Suppen, paused, autopilot',
      'another slideshow': 'Suppen, paused, autopilot',
      'a change elsewhere': 'Eintopf, paused, autopilot',
    },
  },
  {
    ...{ type: 'automation.resume', args: { id }, about: automations },
    gives: { yes: 'Suppen, active, autopilot', 'another slideshow': 'Suppen, active, autopilot' },
  },
  {
    ...{ type: 'automation.run', args: { id }, about: automations },
    gives: {
      yes: 'Suppen, paused, autopilot, a draft',
      'another slideshow': 'Suppen, paused, autopilot, a draft',
      'a change elsewhere': 'Eintopf, paused, autopilot, a draft',
    },
  },
  {
    ...{ type: 'automation.applyBestTime', args: { id }, about: times },
    gives: { yes: '18:00', 'another slideshow': '18:00' },
  },
  {
    ...{ type: 'editor.replaceImage', args: { slide: 2, prompt: 'See' }, about: editor },
    gives: {
      yes: 'a picture on 2 + 1 paid',
      'a change elsewhere': 'a picture on 2 + 1 paid',
      'another visit': 'a picture on 2 + 1 paid',
    },
  },
  {
    ...{ type: 'editor.removeSlide', args: { slide: 2 }, about: editor },
    gives: { yes: 'Eins, Drei', 'another visit': 'Eins, Drei' },
  },
  {
    type: 'storyboard.propose',
    args: { changes: [{ slide: 1, title: 'Neu' }] },
    about: storyboards,
    gives: { yes: 'Neu (draft)', 'another slideshow': 'Neu (draft)', 'another visit': 'Neu (draft)' },
  },
]
/**
 * Pairs each row with each way, and leaves out another visit where the subject has none: 11 rows
 * with 7 ways and 3 rows with 8 make 101 cases.
 */
const cases = rows.flatMap(({ gives, ...row }) =>
  Object.keys(ways)
    .filter((way) => way !== 'another visit' || row.about.visitAgain)
    .map((way) => ({ ...row, way, news: gives[way] ?? '' })),
)

test.each(cases)(
  '$type, which waits for a yes, after $way: $news',
  async ({ type, args, about, way, news }) => {
    // Set before opening, as the subjects read the wish there to choose a brand, a pause or an id.
    wish = { type, args }
    paid = 0
    await about.open()
    // Registered after opening, because the editor subject replaces `world` there.
    leave.push(registerAgentSurface('app', createAssistantTools(world.app)))
    await openSlides(world)
    let before = await about.stored()

    chat.say('Bitte')
    await until(question)
    const { elsewhere, press } = ways[way]!
    if (elsewhere) {
      await about[elsewhere]?.()
      // Read again, so that what the other window did does not count as news of the assistant.
      before = await about.stored()
    }
    await press?.()
    // A no or a stop has settled the question already; after the other ways it still waits and
    // gets its yes.
    if (question()) answer(true)
    // What has changed since may be asked anew.
    await until(() => question() || !chat.getState().busy)
    // A second question gets no yes here. Stopping ends it, so what it asks for must not show up
    // in the stored lines.
    chat.stop()
    await until(() => !chat.getState().busy)

    const after = await about.stored()
    // Keeps the lines that were not there before. With "0 paid" before, and "a picture on 2" and
    // "1 paid" after, the news is "a picture on 2 + 1 paid". Lines that merely vanish are not
    // seen.
    expect(after.filter((line) => !before.includes(line)).join(' + ')).toBe(news)
  },
)

test('a yes to a storyboard that was left counts once it is open again', async () => {
  wish = { type: 'storyboard.propose', args: { changes: [{ slide: 1, title: 'Neu' }] } }
  await storyboards.open()
  chat.say('Bitte')
  await until(question)
  storyboard.leave()
  // Ends the surface that `openStoryboard` has just added, so the yes finds no storyboard open.
  leave.pop()?.()
  answer(true)
  await until(() => !chat.getState().busy)

  openStoryboard(storyboard.getState().record!)
  const run = chat.getState().messages.find((message) => message.role === 'run')
  // Repeating the step asks again, and this second yes meets the storyboard that is open now.
  chat.repeatStep(run!, 0)
  await until(question)
  answer(true)
  await until(() => !chat.getState().busy)
  expect(await storyboards.stored()).toContain('Neu (draft)')
})

test('a yes while the storyboard is planned anew is told that it came to nothing', async () => {
  wish = { type: 'storyboard.propose', args: { changes: [{ slide: 1, title: 'Neu' }] } }
  await storyboards.open()
  chat.say('Bitte')
  await until(question)
  storyboard.setBrief({ audience: 'Eltern' })
  // Not awaited yet, so that the yes arrives while the plan is being made.
  const planned = storyboard.plan()
  answer(true)
  await until(() => !chat.getState().busy)
  const run = chat.getState().messages.find((message) => message.role === 'run')
  expect(run?.steps).toMatchObject([{ state: 'failed', recovery: 'retry' }])
  // Awaited at the end, or the planning would run on into the next test.
  await planned
})

test('the assistant learns what a storyboard said before its change, so that it can take that back', async () => {
  wish = { type: 'storyboard.propose', args: { changes: [{ slide: 2, title: 'Neu' }] } }
  await storyboards.open()
  // Read before the chat speaks, since the old title is gone from the cards after the yes.
  const { title } = storyboard.getState().cards[1]!
  chat.say('Bitte')
  await until(question)
  answer(true)
  await until(() => !chat.getState().busy)
  const run = turnMessages(chat.getState().messages, (text) => text).find(({ text }) => text.includes('✓'))
  expect(run?.text).toContain(JSON.stringify([{ slide: 2, title }]))
})

test('a proposal is for the card that the assistant read, wherever that lies once it answers', async () => {
  const args = { changes: [{ slide: 2, title: 'Neu' }] }
  wish = { type: 'storyboard.propose', args }
  await storyboards.open()
  // The id stays with the card when its place changes, so it tells which card was meant.
  const { id } = storyboard.getState().cards[1]!
  wish = {
    ...wish,
    // Runs when the model callback reads the wish, which is after the message was sent and before
    // its reply. Each further read would move a card again.
    get args() {
      // Meanwhile, its person moves the first card to the end.
      storyboard.edit(([first, ...others]) => [...others, first!])
      return args
    },
  }
  chat.say('Bitte')
  await until(question)
  answer(true)
  await until(() => !chat.getState().busy)
  const changed = storyboard.getState().cards.filter(({ title }) => title === 'Neu')
  // Exactly one card may have the new title, and it has to be the one that was read.
  expect(changed.map((card) => card.id)).toEqual([id])
})
