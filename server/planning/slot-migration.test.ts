/*
 * Checks how times of automations and of the older campaign are merged into posting rhythms, each
 * test on a new in-memory store. Helpers put small documents whose defaults a test can override;
 * then the migration runs, and its report is compared along with the stored rhythms and schedules.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { migrateSharedSlots } from './slot-migration.ts'

let store: CoreStore
beforeEach(() => {
  store = openDocumentStore({ file: ':memory:' })
})
afterEach(() => store.close())

const everyDay = [0, 1, 2, 3, 4, 5, 6]
const automation = (id: string, schedule: JsonRecord, channels = ['tiktok']) =>
  store.put('automation', {
    id,
    workspaceId: 'main',
    channels,
    schedule: { weekdays: [1, 2], timezone: 'Europe/Berlin', ...schedule },
  })
/**
 * The id joins workspace and channel, the key by which the migration looks rhythms up.
 */
const rhythm = (channel: string, times: string[], fields: JsonRecord = {}) =>
  store.put('posting-rhythm', {
    id: `main:${channel}`,
    workspaceId: 'main',
    channel,
    times,
    weekdays: [1],
    timezone: 'Europe/Berlin',
    cap: 4,
    enabled: true,
    ...fields,
  })
const scheduleOf = (id: string) => store.get('automation', id)?.schedule

test('posting times are widened by the times of automations, which go on filling just those', () => {
  rhythm('tiktok', ['18:00'])
  automation('a', { times: ['12:00', '09:00'] })
  automation('b', { times: ['12:00'], weekdays: [] }, ['instagram'])
  automation('follows', { source: 'rhythm', times: [], weekdays: [] })
  const { automations } = migrateSharedSlots({ store })

  // `follows` is rewritten too but not listed, since it followed the rhythm before.
  expect(automations).toEqual(['a', 'b'])
  expect(store.get('posting-rhythm', 'main:tiktok')).toMatchObject({
    times: ['09:00', '12:00', '18:00'],
    weekdays: [1, 2],
    cap: 4,
  })
  // There was no Instagram rhythm, so one is made with the default cap, and the empty weekdays of
  // `b` count as all seven.
  expect(store.get('posting-rhythm', 'main:instagram')).toMatchObject({
    times: ['12:00'],
    weekdays: everyDay,
    cap: 10,
  })
  expect(scheduleOf('a')).toMatchObject({ source: 'rhythm', times: ['09:00', '12:00'], weekdays: [1, 2] })
  // It had every posting time, and that was one.
  expect(scheduleOf('follows')).toMatchObject({ times: ['18:00'], weekdays: [1] })
  expect(migrateSharedSlots({ store })).toMatchObject({ repeated: true, automations })
})

for (const [reason, times, fields] of [
  ['timezone', ['09:00'], { timezone: 'Asia/Tokyo' }],
  ['rhythm-off', ['09:00'], { enabled: false }],
  ['too-many-times', ['01:00', '02:00', '03:00', '04:00', '05:00', '06:00'], {}],
  ['no-times', ['9 Uhr'], {}],
] as const) {
  test(`an automation that does not fit keeps its own times: ${reason}`, () => {
    // In the first two cases only this rhythm stands in the way, and TikTok could take the times.
    // That it gets none shows that channels are widened together or not at all.
    rhythm('instagram', ['18:00'], fields)
    automation('a', { times }, ['tiktok', 'instagram'])
    expect(migrateSharedSlots({ store }).skipped).toEqual([{ kind: 'automation', id: 'a', reason }])
    expect(scheduleOf('a')).not.toHaveProperty('source')
    expect(store.get('posting-rhythm', 'main:tiktok')).toBeNull()
  })
}

test('the hours of the older campaign become posting times, unless it was never set up', () => {
  store.put('autopilot', { id: 'main', enabled: false, hours: [9, 16] })
  expect(migrateSharedSlots({ store }).legacyAutopilot).toBeNull()
  // Even a run that took nothing over leaves its marker, and the next call would return that old
  // result without looking at the campaign.
  store.removeDoc('settings', 'migration:shared-slots-v1')
  // 31 is no hour and is dropped. With no channels named, Instagram and TikTok are used.
  store.put('autopilot', { id: 'main', enabled: true, hours: [16, 9, 31] })
  migrateSharedSlots({ store })
  const times = { times: ['09:00', '16:00'], weekdays: everyDay, timezone: 'Europe/Berlin' }
  expect(store.get('posting-rhythm', 'main:instagram')).toMatchObject(times)
})
