import { afterEach, beforeEach, expect, test, vi } from 'vitest'

class Stream extends EventTarget {
  static opened: Stream[] = []
  closed = false
  readonly url: string
  constructor(url: string) {
    super()
    this.url = url
    Stream.opened.push(this)
  }
  close(): void {
    this.closed = true
  }
  send(frame: string, data: string): void {
    this.dispatchEvent(new MessageEvent(frame, { data }))
  }
}

beforeEach(() => {
  Stream.opened = []
  vi.stubGlobal('EventSource', Stream)
  vi.stubGlobal('window', new EventTarget())
  vi.resetModules()
})
afterEach(() => {
  vi.unstubAllGlobals()
})

test('one stream serves all listeners and follows the brand; a broken listener harms no other', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { changesConnected, subscribeChanges } = await import('./live-events.ts')
  const { setActiveWorkspace } = await import('./workspace-scope.ts')
  const heard: unknown[] = []
  const ends = [
    subscribeChanges(() => {
      throw new Error('broken view')
    }),
    subscribeChanges((frame, data) => heard.push([frame, data.stateRevision])),
  ]
  const [main] = Stream.opened
  main?.send('hello', '{"stateRevision":1}')
  main?.send('change', 'not json')
  expect(heard).toEqual([
    ['hello', 1],
    ['change', undefined],
  ])
  expect(changesConnected()).toBe(true)

  setActiveWorkspace({ id: 'b2', name: 'B' })
  main?.send('change', '{"stateRevision":2}')
  Stream.opened[1]?.send('hello', '{"stateRevision":3}')
  expect(Stream.opened.map(({ url, closed }) => [url, closed])).toEqual([
    ['/api/events?workspaceId=main', true],
    ['/api/events?workspaceId=b2', false],
  ])
  expect(heard.at(-1)).toEqual(['hello', 3])
  expect(heard).toHaveLength(3)

  for (const end of ends) end()
  expect(Stream.opened[1]?.closed).toBe(true)
  expect(changesConnected()).toBe(false)
})
