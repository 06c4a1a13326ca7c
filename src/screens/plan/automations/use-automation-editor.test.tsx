import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { AutomationInput } from '../../../clients/automations-client.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import { useAutomationEditor } from './use-automation-editor.ts'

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
  const props = { collections: [], rhythms: [], readState: async () => null, onRhythmSaved() {} }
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
