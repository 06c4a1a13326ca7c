import { app, BaseWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import { isPublishing, type NativePublisher, type Parts } from '../parts.ts'
import type { Program } from '../program.ts'
import { createEditorGuard } from './close-guards.ts'
import { guardProgram, saveBeforeClosing } from './close-program.ts'

openStandin()

test('nothing ends the program while it publishes, and then it leaves its window where it was', async () => {
  const publisher = { isActive: vi.fn(() => true) } as Partial<NativePublisher> as NativePublisher
  const parts: Parts = { publisher }
  const showDialog = vi.fn(async () => 0)
  const editor = createEditorGuard({ showDialog, isPublishing: () => isPublishing(parts) })
  editor.setState({ dirty: true, busy: false })
  const program = { parts, editor, showDialog } as Partial<Program> as Program
  const window = new BaseWindow({ show: false })
  const save = vi.fn(async () => {})
  guardProgram(program, window)
  saveBeforeClosing(program, window, save)

  window.close()
  app.quit()
  expect(window.isDestroyed()).toBe(false)
  expect(showDialog.mock.calls).toMatchObject([[{ title: 'Publishing in progress' }]])

  vi.mocked(publisher.isActive).mockReturnValue(false)
  showDialog.mockResolvedValue(1)
  window.close()
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true))
  expect(save).toHaveBeenCalledOnce()
})
