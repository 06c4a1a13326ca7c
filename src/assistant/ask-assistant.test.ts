import { afterEach, expect, test, vi } from 'vitest'
import { registerAgentSurface } from '../clients/agent-surfaces.ts'
import type { AppSurface, EditorSurface } from '../models/assistant/assistant-surfaces.ts'
import { askAssistant } from './ask-assistant.ts'
import type { ChatMessage } from './chat-messages.ts'

afterEach(() => vi.unstubAllGlobals())

test('the assistant hears of every automation, however many long topics they have, and of a phone', async () => {
  const list = Array.from({ length: 60 }, (_, index) => `Übung ${index} `.padEnd(160, 'ü'))
  const automations = Array.from({ length: 14 }, (_, index) => ({ id: `a${index}`, topics: { list } }))
  let sent = ''
  vi.stubGlobal('fetch', async (address: URL, { body }: RequestInit = {}) => {
    if (address.pathname.includes('agent/turn')) sent = String(body)
    return Response.json(address.pathname.includes('automations') ? { automations } : {})
  })
  vi.stubGlobal('window', { vazuvedDesktop: { __mobileAccessShim: true } })
  const text = 'ü'.repeat(3000)
  const chat = Array.from({ length: 16 }, (_, index) => ({ id: `${index}`, role: 'user', text }) as const)
  await askAssistant(chat, [], new AbortController().signal, () => {})
  // What the service takes.
  expect(new TextEncoder().encode(sent).length).toBeLessThan(120_000)
  const { context } = JSON.parse(sent)
  // Whoever wants all of them paused has to hear of those that go on.
  expect(context.automations.length + context.automationsNotListed).toBe(14)
  expect(context.device).toBe('phone')
})

test('the assistant hears what keeps an automation from posting, though that is switched on, and that it has no topics left', async () => {
  const missing = { status: 'paused', code: 'account-missing', channel: 'tiktok' }
  // The first needs its owner; the others go on without.
  const outcomes = [missing, { status: 'paused', code: 'busy' }, { status: 'scheduled' }, null]
  const automations = [
    ...outcomes.map((lastAutopilot) => ({ delivery: 'autopilot', lastAutopilot })),
    { delivery: 'approval', lastAutopilot: missing, topicsLeft: 0 },
  ]
  let sent = ''
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', async (address: URL, { body }: RequestInit = {}) => {
    if (address.pathname.includes('agent/turn')) sent = String(body)
    return Response.json(address.pathname.includes('automations') ? { automations } : {})
  })
  const chat = [{ id: '1', role: 'user', text: 'Läuft alles?' }] as const
  await askAssistant(chat, [], new AbortController().signal, () => {})
  const { context } = JSON.parse(sent)
  expect(context.automations.flatMap(({ waitsForUser = [] }) => waitsForUser)).toEqual([
    'Autopilot pausiert: TikTok nicht verbunden',
  ])
  expect(context.automations.at(-1).topicsLeft).toBe(0)
})

test('whoever wants their description shorter has the one shortened that goes out', async () => {
  const draft = { id: 'd1', caption: 'Von früher', slides: [] }
  const leave = [
    registerAgentSurface('app', { snapshot: () => ({ draft }) } as unknown as AppSurface),
    registerAgentSurface('editor', { snapshot: () => ({ draftId: 'd1' }) } as unknown as EditorSurface),
  ]
  let sent = ''
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', async (address: URL, { body }: RequestInit = {}) => {
    if (address.pathname.includes('agent/turn')) sent = String(body)
    const publishCopy = { tiktok: 'Aus den Slides', instagram: 'Von Hand' }
    return Response.json(address.pathname.endsWith('/drafts/d1/publish-copy') ? { publishCopy } : {})
  })
  const chat = [{ id: '1', role: 'user', text: 'Mach die Caption kürzer' }] as const
  await askAssistant(chat, [], new AbortController().signal, () => {})
  for (const end of leave) end()
  expect(JSON.parse(sent).context.draft).toEqual({
    ...draft,
    caption: { tiktok: 'Aus den Slides', instagram: 'Von Hand' },
  })
})

test('whoever takes back what was changed in a long storyboard gets all of it', async () => {
  let sent = ''
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', async (address: URL, { body }: RequestInit = {}) => {
    if (address.pathname.includes('agent/turn')) sent = String(body)
    return Response.json({})
  })
  const ideas = Array.from({ length: 12 }, (_, index) => `Idea ${index} ${'in soft light '.repeat(40)}`)
  const before = JSON.stringify(ideas)
  const chat: ChatMessage[] = [
    { id: '1', role: 'run', steps: [{ label: 'Neue Bildideen', state: 'done', detail: '', before }] },
    { id: '2', role: 'user', text: 'Nimm das zurück' },
  ]
  await askAssistant(chat, [], new AbortController().signal, () => {})
  const read: { text: string }[] = JSON.parse(sent).messages
  const squeezed = (words: string) => words.replace(/\s/g, '')
  expect(squeezed(read.map((message) => message.text).join(''))).toContain(squeezed(before))
})
