import { expect, test } from 'vitest'
import { type AutomationInput, automationDefaults } from '../../../clients/automations-client.ts'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import type { ListedAutomation } from '../../../models/planning/automation-views.ts'
import { autopilotState } from '../../../models/planning/autopilot-state.ts'
import {
  automationIssues,
  autopilotCardLine,
  autopilotCovers,
  backgroundSourceOf,
  chosenImages,
  draftsPerWeek,
  lastFailureLine,
  lastNotice,
  linkCollection,
  scheduleSummary,
  splitBackgrounds,
  testRunView,
  weekdaysPhrase,
} from './automation-flow.ts'

const dayLabel = (day: number) => ['So', 'Mo', 'Di', 'Mi', 'Do', 'Fr', 'Sa'][day] ?? ''

for (const [weekdays, phrase] of [
  [[5, 4, 3, 2, 1], 'Jeden Mo–Fr'],
  [[0, 6], 'Jeden Sa und So'],
  [[0, 1], 'Jeden Mo und So'],
  [[1, 3, 5], 'Jeden Mo, Mi und Fr'],
  [[5, 6, 0], 'Jeden Fr–So'],
  [[0, 1, 2, 3, 4, 5, 6], 'Jeden Tag'],
  [[], ''],
] as const) {
  test(`weekdays ${weekdays} read "${phrase}"`, () => {
    expect(weekdaysPhrase(weekdays, { dayLabel })).toBe(phrase)
  })
}

test('a schedule is told in one sentence, or not at all', () => {
  const schedule = { times: ['18:00', '09:00', '18:00'], weekdays: [1, 2, 3] }
  expect(scheduleSummary({ ...schedule, channels: ['tiktok', 'instagram'] }, { dayLabel })).toBe(
    'Jeden Mo–Mi um 9:00 und 18:00 entsteht ein Entwurf für TikTok und Instagram',
  )
  expect(scheduleSummary({ ...schedule, times: [] })).toBe('')
  expect(draftsPerWeek(schedule)).toBe(6)
})

const collection = (id: string, ...sources: string[]) => {
  const items = sources.map((source, index) => ({ url: `/media/${id}-${index}.jpg`, source }))
  return { id, name: id, items } as unknown as ImageCollection
}
const collections = [
  collection('pins', 'pinterest', 'pinterest'),
  collection('own', 'upload'),
  collection('mixed', 'upload', 'pinterest'),
  collection('empty'),
]

const finished: AutomationInput = {
  ...automationDefaults({ templateId: 'calm' }),
  topics: { mode: 'list', list: ['Tee'], theme: '' },
}
const ownTimes = { times: [], weekdays: [], timezone: 'UTC' }

const issues: [string, Partial<AutomationInput>, string[]][] = [
  ['finished', {}, []],
  ['without topics', { topics: { mode: 'list', list: [], theme: 'x' } }, ['Wähle mindestens ein Thema']],
  [
    'with a blank theme',
    { topics: { mode: 'ai', list: [], theme: ' ' } },
    ['Beschreib kurz, worum es gehen soll'],
  ],
  [
    'without a template',
    { look: { templateIds: [], formatIds: [] } },
    ['Wähle eine Vorlage oder „Eigene Kombination“'],
  ],
  ['with pictures by AI', { look: { templateIds: [], formatIds: [] }, images: 'ai' }, []],
  ['without photos', { images: 'collection', collections: null }, ['Wähle Fotos aus']],
  [
    'with new topics below a full list',
    { topics: { mode: 'list', list: Array.from({ length: 61 }, (_, index) => `Tee ${index}`), theme: '' } },
    ['Streiche alte Themen: Höchstens 60 passen'],
  ],
  [
    'with a topic whose end would be left out',
    { topics: { mode: 'list', list: ['Tee', 'x'.repeat(161)], theme: '' } },
    ['Kürze lange Themen auf 160 Zeichen'],
  ],
  [
    'whose collection is gone',
    { images: 'collection', collections: { hook: 'gone', body: 'own' } },
    ['Diese Sammlung gibt es nicht mehr'],
  ],
  [
    'whose collection is empty',
    { images: 'collection', collections: { hook: 'empty', body: 'empty' } },
    ['Die gewählte Sammlung ist noch leer'],
  ],
  [
    'with own times that are missing',
    { schedule: ownTimes },
    ['Wähle mindestens eine Uhrzeit', 'Wähle mindestens einen Wochentag'],
  ],
  [
    'that posts to YouTube alone by itself',
    { delivery: 'autopilot', channels: ['youtube'] },
    ['Autopilot braucht TikTok oder Instagram'],
  ],
  ['without channels', { delivery: 'autopilot', channels: [] }, ['Wähle mindestens einen Kanal']],
]
for (const [name, change, messages] of issues) {
  test(`an automation ${name} hears: ${messages.join(', ') || 'nothing'}`, () => {
    const found = automationIssues({ ...finished, ...change }, { collections })
    expect(found.map(({ message }) => message)).toEqual(messages)
  })
}

test('photos are named by where their collections got them, and each shows once', () => {
  const sourceWith = (hook: string, body = hook) =>
    backgroundSourceOf({ ...finished, images: 'collection', collections: { hook, body } }, collections)
  expect(['pins', 'own', 'mixed', 'empty'].map((id) => sourceWith(id))).toEqual([
    'pinterest',
    'upload',
    'collections',
    'collections',
  ])
  const whole = linkCollection(finished, 'pins')
  expect(chosenImages(whole, collections, { limit: 1 })).toEqual({ urls: ['/media/pins-0.jpg'], total: 2 })
  const split = linkCollection(whole, 'own', { role: 'hook' })
  expect(split.collections).toEqual({ hook: 'own', body: 'pins' })
  expect([splitBackgrounds(whole), splitBackgrounds(split)]).toEqual([false, true])
})

test('what was agreed to holds only while it names every channel', () => {
  const agreed = (channels: AutomationInput['channels']) =>
    autopilotCovers({
      ...finished,
      delivery: 'autopilot',
      channels,
      autopilot: { consentAt: '', consentVersion: 1, channels: ['tiktok', 'instagram'] },
    })
  expect([agreed(['tiktok']), agreed(['tiktok', 'youtube']), agreed([])]).toEqual([true, false, false])
})

test('a card tells of the last automatic post and of the last failure', () => {
  const outcome = { status: 'paused', code: 'account-signin', channel: 'tiktok', final: false, slotAt: '' }
  const line = (change: object) =>
    autopilotCardLine({ lastAutopilot: { ...outcome, ...change } } as ListedAutomation, {
      reasons: { 'account-signin': '{channel} – bitte erneut anmelden' },
      when: () => 'Fr 9:00',
    })
  expect(line({})).toEqual({
    tone: 'warn',
    key: '{channel} – bitte erneut anmelden',
    values: { channel: 'TikTok' },
  })
  expect(line({ status: 'scheduled' })).toMatchObject({ tone: 'ok', values: { when: 'Fr 9:00' } })
  expect(line({ status: 'handled' })).toBeNull()
  const lastFailure = { runId: '', code: 'new-code', message: '', at: '' }
  expect(lastFailureLine({ lastFailure })).toBe('Letzter Lauf fehlgeschlagen: Nicht erstellt')
  const stopped = { ...lastFailure, code: 'cancelled' }
  expect(lastFailureLine({ lastFailure: stopped })).toBe('Letzter Lauf von dir gestoppt')
})

test('a draft that was just asked for says what went another way, though those for later times are made', () => {
  const endedAt = (at: string, more: object) => ({ state: 'ready', events: [{ at, to: 'ready' }], ...more })
  const runs = [
    endedAt('2027-01-05T10:00:00.000Z', { slotAt: '2027-01-06T09:00:00.000Z' }),
    endedAt('2027-01-05T12:00:00.000Z', {
      slotAt: '2027-01-05T11:59:00.000Z',
      notice: { code: 'image-limit', kind: 'plan' },
    }),
  ] as unknown as ListedAutomation['runs']
  expect(lastNotice({ runs })).toBe('Vorlagenfotos verwendet · Bild-Limit erreicht')
})

test('a test run that was skipped reads as called off', () => {
  expect(testRunView({ state: 'skipped' })).toEqual({ state: 'failed', code: 'cancelled', message: '' })
  expect(testRunView(null)).toEqual({ state: 'idle' })
  expect(testRunView({ state: 'ready', draftId: 'd', notice: { code: 'collection-empty' } })).toEqual({
    state: 'ready',
    draftId: 'd',
    notice: 'collection-empty',
  })
})

test('whoever has to look at a refused draft reads what the service said', () => {
  const reason = 'Autopilot pausiert: Vorbereitung abgelehnt (TikTok-Caption ist ungültig.)'
  const autopilot = { status: 'paused', code: 'rejected', reason }
  expect(autopilotState({ delivery: 'autopilot', autopilot }).reason).toMatchObject({
    key: 'Autopilot pausiert: Vorbereitung abgelehnt',
    detail: 'TikTok-Caption ist ungültig.',
  })
})

for (const [status, needsYou] of [
  [undefined, false],
  ['preparing', false],
  // Its owner took the post back.
  ['scheduled', true],
] as const) {
  test(`a draft that waits after "${status}" needs its owner: ${needsYou}`, () => {
    const autopilot = status && { status }
    expect(autopilotState({ delivery: 'autopilot', autopilot }).needsYou).toBe(needsYou)
  })
}

test('a brand that nobody has named yet appears in no post', () => {
  const { name, topics, cta } = automationDefaults({ workspace: { brand: 'My brand' }, locale: 'en' })
  expect([name, topics.theme, cta]).toEqual(['Daily tips', '', { enabled: false, text: '' }])
  expect(automationDefaults({ workspace: { brand: 'Loma' }, locale: 'en' }).cta.text).toBe('More in Loma')
})
