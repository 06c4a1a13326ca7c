import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { AutomationInput } from '../../../clients/automations-client.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { AutomationsState } from '../../../models/planning/automation-views.ts'
import { useAutomationEditor } from './use-automation-editor.ts'

const props = {
  nextTopic: 'Kaffee',
  collections: [],
  rhythms: [],
  readState: async () => null,
  onRhythmSaved() {},
}

const saved = {
  name: 'Tipps',
  channels: ['tiktok'],
  topics: { mode: 'list', list: ['Kaffee'], theme: '' },
  look: { templateIds: ['money-habits'], formatIds: ['sf-own-look'] },
  images: 'starter',
  schedule: { source: 'own', times: ['09:00'], weekdays: [1], timezone: 'UTC' },
  cta: { enabled: false, text: '' },
} as unknown as AutomationInput

test('a template that is deleted while its automation is edited leaves the look to whoever changes it elsewhere', async () => {
  const service = vi.fn(async (_path: unknown, _request?: RequestInit) =>
    Response.json({ id: 'a1', ...saved }),
  )
  vi.stubGlobal('fetch', service)
  const onSaved = vi.fn()
  let formats = [{ id: 'sf-own-look' } as SlideFormat]
  const { result, rerender, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial: saved, automationId: 'a1', formats, onSaved }),
  )
  formats = []
  await rerender()
  await act(() => result.current.change({ name: 'Neu' }))
  await act(() => result.current.saveAndClose())
  expect(onSaved).toHaveBeenCalled()
  const { name, look, basedOn } = JSON.parse(String(service.mock.lastCall?.[1]?.body))
  expect(name).not.toEqual(basedOn.name)
  expect(look).toEqual(basedOn.look)
})

test('a built-in template that an update has dropped is asked for anew', async () => {
  const initial = { ...saved, look: { templateIds: ['dropped'], formatIds: [] } }
  const { result } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a1', formats: [], onSaved() {} }),
  )
  expect(result.current.issues.map(({ step }) => step)).toEqual(['look'])
})

test('an automation opens at its review, and at its topics once all of them are used', async () => {
  const stepWith = async (nextTopic: string | null) => {
    const options = { ...props, initial: saved, automationId: 'a1', formats: [], onSaved() {} }
    return (await renderHook(() => useAutomationEditor({ ...options, nextTopic }))).result.current.step
  }
  expect([await stepWith('Kaffee'), await stepWith(null)]).toEqual(['review', 'topics'])
})

test('topics that a phone added before a save outlast a reload of the page right after it', async () => {
  const joined = { ...saved, topics: { ...saved.topics, list: ['Kaffee', 'Tee', 'Vom Telefon'] } }
  vi.stubGlobal('fetch', async () => Response.json({ id: 'a2', ...joined }))
  const editorOf = (initial: AutomationInput) =>
    renderHook(() =>
      useAutomationEditor({ ...props, initial, automationId: 'a2', formats: null, onSaved() {} }),
    )
  const { result, act } = await editorOf(saved)
  await act(() => result.current.setTopicsText('Kaffee\nTee'))
  await act(() => result.current.saveAndClose())
  // A page that goes takes nothing away, as the end of an editor does.
  const reloaded = await editorOf(joined)
  expect(reloaded.result.current.topics).toEqual(joined.topics.list)
})

test('one that was deleted elsewhere shows before its new start that it will no longer post by itself', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ code: 'automation-missing' }, { status: 400 }))
  const autopilot = { consentAt: '', consentVersion: 1, channels: saved.channels }
  const initial: AutomationInput = { ...saved, delivery: 'autopilot', autopilot }
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a3', formats: null, onSaved() {} }),
  )
  await act(() => result.current.saveAndClose())
  expect(result.current).toMatchObject({ isSaved: false, isAgreed: false, value: { delivery: 'approval' } })
})

test('one that is deleted elsewhere during its test run can be started anew', async () => {
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).endsWith('run') ? { run: { id: 'r1', state: 'queued' } } : { id: 'a8' }),
  )
  const readState = async () => ({ automations: [] }) as unknown as AutomationsState
  const { result, act } = await renderHook(() =>
    useAutomationEditor({
      ...{ ...props, initial: saved, automationId: null, formats: null, onSaved() {} },
      readState,
    }),
  )
  await act(() => result.current.startTestRun())
  expect(result.current).toMatchObject({ isSaved: false, saving: false, testRun: { state: 'failed' } })
  expect(result.current.testRun?.error?.message).toContain('gelöscht')
})

test('whoever tries a new automation first still hears at its start which posting times it has added', async () => {
  const rhythms: object[] = []
  vi.stubGlobal('fetch', async (address: string, request?: RequestInit) => {
    if (String(address).includes('schedule?')) return Response.json({ jobs: [], rhythms })
    if (String(address).endsWith('rhythm')) rhythms.push(JSON.parse(String(request?.body)))
    return Response.json({ id: 'a9', run: { id: 'r1', state: 'queued' } })
  })
  const initial: AutomationInput = { ...saved, schedule: { ...saved.schedule, source: 'rhythm' } }
  const run = { id: 'r1', state: 'ready' }
  const readState = async () =>
    ({ automations: [{ id: 'a9', runs: [run], recentDrafts: [] }] }) as unknown as AutomationsState
  const onSaved = vi.fn()
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: null, formats: null, onSaved, readState }),
  )
  await act(() => result.current.startTestRun())
  await act(() => result.current.saveAndClose())
  expect(rhythms).toHaveLength(1)
  expect(onSaved).toHaveBeenLastCalledWith(expect.anything(), { close: true, newTimes: ['tiktok'] })
})

test('an automation goes on posting by itself when a channel, or that alone, is switched and switched back before the save', async () => {
  const autopilot = {
    consentAt: '2026-01-01T00:00:00.000Z',
    consentVersion: 1,
    channels: ['tiktok' as const],
  }
  const initial: AutomationInput = { ...saved, delivery: 'autopilot', autopilot }
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a4', formats: null, onSaved() {} }),
  )
  await act(() => result.current.setChannels(['tiktok', 'instagram']))
  expect(result.current.value.delivery).toBe('approval')
  await act(() => result.current.setChannels(['tiktok']))
  expect(result.current).toMatchObject({ value: initial, autopilotNote: '', isChanged: false })

  await act(() => result.current.setAutopilot())
  expect(result.current).toMatchObject({ value: { delivery: 'approval' }, isAgreed: true })
  await act(() => result.current.takeAutopilotBack())
  expect(result.current).toMatchObject({ value: initial, isChanged: false })
})

test('a channel that is taken off and chosen again leaves nothing to save', async () => {
  const initial: AutomationInput = { ...saved, channels: ['tiktok', 'instagram'] }
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a6', formats: null, onSaved() {} }),
  )
  await act(() => result.current.setChannels(['instagram']))
  await act(() => result.current.setChannels(['instagram', 'tiktok']))
  expect(result.current.isChanged).toBe(false)
})

test('photos of their own stay when a template is taken off to choose another, or another source is looked at', async () => {
  const photos = { images: 'collection' as const, collections: { hook: 'ic-cover', body: 'ic-rest' } }
  const initial: AutomationInput = { ...saved, ...photos }
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a5', formats: null, onSaved() {} }),
  )
  await act(() => result.current.chooseLook({ templateIds: [], formatIds: [] }))
  expect(result.current).toMatchObject({ source: 'ai', value: { images: 'ai', collections: null } })
  await act(() => result.current.chooseLook({ templateIds: ['better-morning'], formatIds: [] }))
  expect(result.current).toMatchObject({ source: 'collections', value: photos })
  await act(() => result.current.changeSource('starter'))
  expect(result.current).toMatchObject({ source: 'starter', value: { images: 'starter', collections: null } })
  await act(() => result.current.changeSource('collections'))
  expect(result.current).toMatchObject({ source: 'collections', value: photos })
})

test('whoever looks at another language, and at automatic posting, leaves an automation as it was', async () => {
  const initial: AutomationInput = {
    ...saved,
    ...{ language: 'de', delivery: 'approval', autopilot: null },
    cta: { enabled: true, text: 'Mehr in My shop' },
  }
  const { result, act } = await renderHook(() =>
    useAutomationEditor({ ...props, initial, automationId: 'a7', formats: null, onSaved() {} }),
  )
  await act(() => result.current.setLanguage('fr'))
  expect(result.current.value.cta.text).toBe('My shop')
  await act(() => result.current.setLanguage('de'))
  await act(() => result.current.setAutopilot({}))
  await act(() => result.current.setAutopilot())
  expect(result.current).toMatchObject({ value: initial, isChanged: false })
})
