/*
 * Tries to close a hidden window and to quit while the publisher and the editor's state change
 * between attempts. The first test goes from a running publication to a pending send to a mere
 * dirty draft, and counts dialogs to tell who refused. The second crashes the page until its state
 * is dropped, then checks what becomes of the service.
 */
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app, BaseWindow, type WebContents } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import { isPublishing, type NativePublisher, type Parts } from '../parts.ts'
import type { MainWindow, Program } from '../program.ts'
import type { LocalService } from '../service/local-service.ts'
import { createEditorGuard } from './close-guards.ts'
import { endWithWindow, guardProgram, quitIfFree } from './close-program.ts'
import { reloadAfterCrash } from './page-tools.ts'
import { followWindowState, readWindowState } from './window-state.ts'

openStandin()

test('nothing ends the program while it publishes, and then it leaves its window where it was', async () => {
  const publisher: NativePublisher = {
    isActive: vi.fn(() => true),
    brand: () => (publisher.isActive() ? 'main' : undefined),
  } as Partial<NativePublisher> as NativePublisher
  const parts: Parts = { publisher }
  const showDialog = vi.fn(async () => 0)
  const editor = createEditorGuard({ showDialog, isPublishing: () => isPublishing(parts) })
  // The open brand is other while the publisher's is main, so the notice adds the paragraph about
  // another brand.
  editor.setState({ dirty: true, busy: false, brand: 'other' })
  const program = { parts, editor, showDialog } as Partial<Program> as Program
  const window = new BaseWindow({ show: false })
  const folder = mkdtempSync(join(tmpdir(), 'radarez-window-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'window-state.json')
  guardProgram(program, window)
  followWindowState(window, file)
  window.maximize()

  // Close and quit both reach the publication guard, but the first notice is still showing when
  // the second request comes, so one dialog serves both. The editor guard steps aside meanwhile.
  window.close()
  app.quit()
  expect(window.isDestroyed()).toBe(false)
  expect(showDialog.mock.calls).toMatchObject([
    [{ title: 'Publishing in progress', detail: expect.stringContaining('another brand') }],
  ])

  // Nor does whoever gives up on a lost service: the post needs it to note how it went.
  editor.setState({ dirty: false, busy: false })
  // The clean editor lets quitIfFree go on to app.quit, and the publication guard refuses there.
  // An attempt made before the earlier notice has settled adds no dialog, hence the repeated
  // tries.
  await vi.waitFor(async () => {
    expect(await quitIfFree(program)).toBe(false)
    expect(showDialog).toHaveBeenCalledTimes(2)
  })
  expect(window.isDestroyed()).toBe(false)

  vi.mocked(publisher.isActive).mockReturnValue(false)
  // The service sends one of a brand that isn't open.
  editor.setState({ dirty: true, busy: false, sends: ['main'], brand: 'other' })
  await vi.waitFor(() => {
    window.close()
    expect(showDialog).toHaveBeenCalledTimes(3)
  })
  expect(window.isDestroyed()).toBe(false)
  expect(showDialog.mock.calls.at(-1)).toEqual(showDialog.mock.calls[0])

  editor.setState({ dirty: true, busy: false })
  showDialog.mockResolvedValue(1)
  window.close()
  // The dirty draft first gets its 1500 ms to be saved; then answer 1 clears the state and the
  // repeated close passes both guards.
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true), 5000)
  const place = { x: 0, y: 0, width: 800, height: 600 }
  expect(await readWindowState(file)).toEqual({ ...place, maximized: true })
})

test('an interface that keeps crashing keeps nobody in the program, and what the service sends goes on without it', async () => {
  const showDialog = vi.fn(async () => 0)
  const editor = createEditorGuard({ showDialog, isPublishing: () => false })
  const window = new BaseWindow({ show: false })
  const service = { leaveRunning: vi.fn(), stop: vi.fn() } as Partial<LocalService> as LocalService
  const powerBlock = { end: () => {} } as Program['powerBlock']
  const program = { parts: {}, editor, showDialog, service, powerBlock } as Partial<Program> as Program
  guardProgram(program, window)
  endWithWindow(program, { window, stack: { closePages: () => {} } } as MainWindow)
  // An emitter is enough, since reloadAfterCrash only listens for the crash and asks isDestroyed
  // before it reloads.
  const page = Object.assign(new EventEmitter(), { isDestroyed: () => true }) as unknown as WebContents
  reloadAfterCrash(page, () => {}, editor.forgetPage)
  editor.setState({ dirty: true, busy: true, elsewhere: true, sends: ['main'] })
  // The close that opens each round must still be refused, so the page may be given up only at the
  // fourth crash, not before.
  for (const isLast of [false, false, false, true]) {
    window.close()
    expect(window.isDestroyed()).toBe(false)
    page.emit('render-process-gone')
    if (isLast) window.close()
  }
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true))
  // forgetPage noted the pending send before it dropped the state, so the closed handler leaves
  // the service running instead of stopping it.
  expect([service.leaveRunning, service.stop].map((end) => vi.mocked(end).mock.calls.length)).toEqual([1, 0])
})
