import { afterEach, expect, test, vi } from 'vitest'
import { askAssistant } from './ask-assistant.ts'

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
