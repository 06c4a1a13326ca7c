/*
 * Checks the live connection that a window's listeners share: who hears which frame, when a stream
 * is closed or replaced, and how windows divide a limited number of connections. A fake
 * `EventSource` records each stream in `Stream.opened`, so the tests send frames by hand and see
 * which streams were closed. The module is imported inside each test, after the globals are
 * replaced. Places are real locks that outlast a module reset, so the tests that take them give
 * them all back.
 */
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
  /**
   * The frame's name is the event's type, so it reaches listeners added for that name.
   */
  send(frame: string, data: string): void {
    this.dispatchEvent(new MessageEvent(frame, { data }))
  }
}

let page: EventTarget & { hidden: boolean }

beforeEach(() => {
  Stream.opened = []
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  vi.stubGlobal('EventSource', Stream)
  vi.stubGlobal('window', Object.assign(new EventTarget(), { document: page }))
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
  // The listener that throws comes first, so what the second one hears shows that the error went
  // no further.
  const ends = [
    subscribeChanges(() => {
      throw new Error('broken view')
    }),
    subscribeChanges((frame, data) => heard.push([frame, data.stateRevision])),
  ]
  const [main] = Stream.opened
  main?.send('hello', '{"stateRevision":1}')
  // Data that can't be parsed still reaches the listeners, just without a `stateRevision`.
  main?.send('change', 'not json')
  expect(heard).toEqual([
    ['hello', 1],
    ['change', undefined],
  ])
  expect(changesConnected()).toBe(true)

  setActiveWorkspace({ id: 'b2', name: 'B' })
  // The fake delivers even after `close`, so this proves that frames of the former brand are
  // ignored: `heard` gets revision 3 but not 2.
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

test('a tab in the background leaves its connection to the others until it is looked at again', async () => {
  const { changesConnected, subscribeChanges } = await import('./live-events.ts')
  const heard: string[] = []
  subscribeChanges((frame) => heard.push(frame))
  Stream.opened[0]?.send('hello', '{}')
  // Set before the event, which is dispatched synchronously.
  page.hidden = true
  page.dispatchEvent(new Event('visibilitychange'))
  expect(Stream.opened[0]?.closed).toBe(true)
  expect(changesConnected()).toBe(false)

  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
  Stream.opened[1]?.send('hello', '{}')
  expect(heard).toEqual(['hello', 'hello'])
})

test('once the network is back, everybody is greeted, though the stream may have outlived the gap', async () => {
  const { subscribeChanges } = await import('./live-events.ts')
  const heard: string[] = []
  subscribeChanges((frame) => heard.push(frame))
  Stream.opened[0]?.send('hello', '{}')
  // The first stream is still open here, yet it is replaced, and the second greeting tells
  // listeners that they may have missed something.
  window.dispatchEvent(new Event('online'))
  Stream.opened[1]?.send('hello', '{}')
  expect(Stream.opened.map(({ closed }) => closed)).toEqual([true, false])
  expect(heard).toEqual(['hello', 'hello'])
})

test('with many windows side by side, some do without a connection, so that all can save', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const leave: (() => void)[] = []
  // Plays four other windows: a lock is held until its promise settles, so calling an entry of
  // `leave` gives one place back.
  for (let place = 1; place <= 4; place++) {
    void navigator.locks.request(`radarez:live:${place}`, () => new Promise<void>((end) => leave.push(end)))
  }
  // Locks are granted asynchronously; were one still free, the window under test could take it.
  await expect.poll(() => leave.length).toBe(4)
  const { subscribeChanges } = await import('./live-events.ts')
  const heard: string[] = []
  const end = subscribeChanges((frame) => heard.push(frame))
  // 1 is `EventSource.OPEN`; the fake has no `readyState` of its own.
  const greet = () => Object.assign(Stream.opened.at(-1)!, { readyState: 1 }).send('hello', '{}')
  greet()
  expect(heard).toEqual(['hello'])
  await vi.waitFor(() => expect(Stream.opened[0]?.closed).toBe(true))

  leave[2]?.()
  // With a place free again, a second stream is there once a minute has passed. Three other
  // windows and this one then hold the 4 places.
  vi.advanceTimersByTime(60_000)
  greet()
  Stream.opened[1]?.send('change', '{}')
  const takenPlaces = async () => (await navigator.locks.query()).held?.length
  await vi.waitFor(async () => expect(await takenPlaces()).toBe(4))
  expect(Stream.opened[1]?.closed).toBe(false)
  end()
  for (const others of leave) others()
  await vi.waitFor(async () => expect(await takenPlaces()).toBe(0))
  vi.useRealTimers()
})

test('a window without a connection hears at once of what others are told, and once of each change', async () => {
  const opened = async () => {
    // A fresh module plays a window of its own, while locks and `Stream.opened` stay common to all
    // of them.
    vi.resetModules()
    const { subscribeChanges } = await import('./live-events.ts')
    const heard: unknown[] = []
    const end = subscribeChanges((frame, { kinds }) => heard.push(kinds ?? frame))
    const own = Object.assign(Stream.opened.at(-1)!, { readyState: 1 })
    own.send('hello', '{}')
    return { heard, own, end, subscribeChanges }
  }
  const taken = async (places: number) =>
    vi.waitFor(async () => expect((await navigator.locks.query()).held).toHaveLength(places))
  const windows = []
  for (let place = 1; place <= 4; place++) {
    windows.push(await opened())
    // Each window must hold its place before the next one opens, so that the fifth is the one left
    // without.
    await taken(place)
  }
  const fifth = await opened()
  await vi.waitFor(() => expect(fifth.own.closed).toBe(true))
  // Another listener that comes and goes must not make the window open a sixth stream.
  fifth.subscribeChanges(() => {})()
  expect(Stream.opened).toHaveLength(5)

  // All four connected windows get the same change, so the fifth could be told of it up to four
  // times.
  for (const { own } of windows) own.send('change', '{"kinds":["draft"]}')
  await vi.waitFor(() => expect(fifth.heard).toContainEqual(['draft']))
  for (const { own } of windows) own.send('change', '{"kinds":["post"]}')
  await vi.waitFor(() => expect(fifth.heard).toContainEqual(['post']))
  // The exact list matters: the waits above end at the first arrival and would not notice a
  // repeated change.
  expect(fifth.heard).toEqual(['hello', ['draft'], ['post']])
  expect(windows[0]?.heard).toEqual(['hello', ['draft'], ['post']])
  for (const { end } of [...windows, fifth]) end()
  await taken(0)
})
