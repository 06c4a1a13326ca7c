/*
 * Drives the editor guard and the publication guard with mocked dialogs and close requests. The
 * number a dialog mock returns is the index of the pressed button: in the unsaved warning 0 goes
 * back to the draft and 1 discards it. Tests set the editor's state, make a request through guard
 * or confirmDiscard, and count dialogs, refusals and repeats.
 */
import { expect, test, vi } from 'vitest'
import { createEditorGuard, createPublicationShutdownGuard } from './close-guards.ts'

const aRequest = () => ({ preventDefault: vi.fn() })
/**
 * A timer fires only after the pending promise callbacks have run, so a check that something did
 * not happen isn't made too early.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

test('unsaved changes are given up only when the user says so', async () => {
  const showDialog = vi.fn(async () => 0)
  const guard = createEditorGuard({ showDialog, isPublishing: () => false })
  guard.setState({ dirty: true, busy: false })
  const repeat = vi.fn()
  const request = aRequest()
  guard.guard(request, repeat)
  // Arrives while the first request is still being decided, so confirmDiscard answers false at
  // once: one dialog for both.
  guard.guard(aRequest(), repeat)
  expect(request.preventDefault).toHaveBeenCalled()
  // The guard gives saving 1500 ms before it asks, which is longer than waitFor's default of one
  // second.
  await vi.waitFor(() => expect(showDialog).toHaveBeenCalled(), 5000)
  await settled()
  expect(showDialog).toHaveBeenCalledOnce()
  expect(repeat).not.toHaveBeenCalled()

  showDialog.mockResolvedValue(1)
  guard.guard(aRequest(), repeat)
  await vi.waitFor(() => expect(repeat).toHaveBeenCalledOnce(), 5000)
  // Answer 1 has reset the state, so a repeated close finds nothing left to lose.
  expect(guard.isClean()).toBe(true)
})

test('whoever closes in the middle of a sentence isn’t asked about words that are saved a moment later', async () => {
  const showDialog = vi.fn(async () => 0)
  const guard = createEditorGuard({ showDialog, isPublishing: () => false })
  guard.setState({ dirty: true, busy: false })
  const repeat = vi.fn()
  guard.guard(aRequest(), repeat)
  // Dirty and busy is not clean, so the wait for saving goes on.
  guard.setState({ dirty: true, busy: true })
  await settled()
  expect(repeat).not.toHaveBeenCalled()
  // Turning clean resolves that wait before its 1500 ms are over, and ask returns true without a
  // dialog.
  guard.setState({ dirty: false, busy: false })
  await vi.waitFor(() => expect(repeat).toHaveBeenCalledOnce())
  expect(showDialog).not.toHaveBeenCalled()
})

test.each([
  { disk: 'full', isDiskFull: () => true, asked: 1 },
  { disk: 'free', isDiskFull: () => false, asked: 0 },
])(
  'what only the browser keeps is asked about $asked times when the program ends on a $disk disk, never at a reload',
  async ({ isDiskFull, asked }) => {
    const showDialog = vi.fn(async () => 1)
    const guard = createEditorGuard({ showDialog, isPublishing: () => false, isDiskFull })
    guard.setState({ dirty: false, busy: false, kept: true })
    expect(await guard.confirmDiscard('reload')).toBe(true)
    expect(showDialog).not.toHaveBeenCalled()
    expect(await guard.confirmDiscard('close')).toBe(true)
    expect(showDialog).toHaveBeenCalledTimes(asked)
    // On the full disk, answer 1 has removed kept; on the free one it never counted. Either way
    // this close passes.
    const request = aRequest()
    guard.guard(request, () => {})
    expect(request.preventDefault).not.toHaveBeenCalled()
  },
)

test('work that began while the question stood there is not lost to the answer', async () => {
  const guard = createEditorGuard({
    async showDialog() {
      // Changes the state after ask has made its first busy check. Only the second check, after
      // the answer, keeps the 1 from discarding the new work.
      guard.setState({ dirty: true, busy: true })
      return 1
    },
    isPublishing: () => false,
  })
  guard.setState({ dirty: true, busy: false })
  expect(await guard.confirmDiscard('reload')).toBe(false)
  expect(guard.state()).toEqual({ dirty: true, busy: true })
})

test('a post that leaves while its window asks about changes holds up the closing, which then says why', async () => {
  let isPublishing = false
  const showDialog = vi.fn(async () => {
    isPublishing = true
    return 1
  })
  const guard = createEditorGuard({ showDialog, isPublishing: () => isPublishing })
  guard.setState({ dirty: true, busy: false })
  // True only passes the close on to the publication guard. The draft stays dirty, because ask
  // returns before it resets the state.
  expect(await guard.confirmDiscard('close')).toBe(true)
  expect(guard.state().dirty).toBe(true)
  // Nobody is asked about a draft while it is the post that counts.
  expect(await guard.confirmDiscard('close')).toBe(true)
  expect(showDialog).toHaveBeenCalledOnce()
  // A reload does open the dialog again, but while something is published even answer 1 gives
  // false and keeps the draft.
  expect(await guard.confirmDiscard('reload')).toBe(false)
})

test('work that can’t end without the service keeps nobody in the program, and is asked about', async () => {
  // Presses the last button: index 0 in the busy notice, which has one, and index 1 in the unsaved
  // warning, which has two.
  const showDialog = vi.fn(async ({ buttons }: { buttons?: string[] }) => (buttons?.length ?? 0) - 1)
  const guard = createEditorGuard({ showDialog, isPublishing: () => false })
  guard.setState({ dirty: true, busy: true })
  expect(await guard.confirmDiscard()).toBe(false)
  // From here on busy no longer counts and saving isn't waited for, but the dirty draft still
  // brings up the warning.
  guard.setStranded(true)
  expect(await guard.confirmDiscard()).toBe(true)
  expect(showDialog).toHaveBeenCalledTimes(2)
})

test('a slideshow of another brand keeps the program open, but not a page from being loaded anew', async () => {
  const showDialog = vi.fn(async () => 0)
  const guard = createEditorGuard({ showDialog, isPublishing: () => false })
  guard.setState({ dirty: false, busy: false, elsewhere: true })
  expect(await guard.confirmDiscard('reload')).toBe(true)
  const request = aRequest()
  const repeat = vi.fn()
  guard.guard(request, repeat)
  await settled()
  // One refusal, one notice, no repeat: work elsewhere gives false whichever button closes the
  // notice.
  expect([request.preventDefault, showDialog, repeat].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0])
  guard.setState({ dirty: false, busy: false })
  guard.guard(request, repeat)
  expect(request.preventDefault).toHaveBeenCalledOnce()
})

test('a running publication refuses every request with one notice at a time', async () => {
  const closings: (() => void)[] = []
  const notify = vi.fn(() => new Promise<void>((resolve) => closings.push(resolve)))
  const guard = createPublicationShutdownGuard({ isActive: () => true, notify })
  const requests = [aRequest(), aRequest(), aRequest()]
  guard(requests[0]!)
  guard(requests[1]!)
  // Ends the first notice, which the second request had shared. The third then gets one of its
  // own, so three refusals make two notices.
  closings[0]?.()
  await settled()
  guard(requests[2]!)
  expect(notify).toHaveBeenCalledTimes(2)
  for (const { preventDefault } of requests) expect(preventDefault).toHaveBeenCalled()
})
