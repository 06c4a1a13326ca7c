import './tokens.css'
import type { JSX } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { FileDrop } from './FileDrop.tsx'
import { BottomSheet } from './floating/BottomSheet.tsx'
import { Modal } from './Modal.tsx'
import { offerUndo } from './offer-undo.ts'
import { closeToast, showToast, toastDuration } from './toast-stack.ts'
import { ToastHost } from './toasts.tsx'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
})
afterEach(() => {
  for (const id of ['a', 'b', 'c', 'd']) closeToast(id)
  vi.useRealTimers()
})

const toast = (text: string) => page.getByText(text, { exact: true })

/** React hears of the pointer a moment after it has moved. */
const clockStands = (stands: boolean) =>
  expect.poll(() => document.querySelector('.toast-paused') !== null).toBe(stands)

test('a toast goes when its time is over, and pointing at it stops the clock', async () => {
  await render(<ToastHost />)
  const gone = vi.fn()
  // Long, since every look at the page moves the clock a little.
  showToast({ id: 'a', message: 'Saved', duration: 50_000, onDismiss: gone })
  await expect.element(toast('Saved')).toBeVisible()
  await vi.advanceTimersByTimeAsync(20_000)
  await userEvent.hover(toast('Saved'))
  await clockStands(true)
  await vi.advanceTimersByTimeAsync(100_000)
  await expect.element(toast('Saved')).toBeVisible()
  await userEvent.unhover(toast('Saved'))
  await clockStands(false)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(gone).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(gone).toHaveBeenCalledExactlyOnceWith('timeout')
  await expect.element(toast('Saved')).not.toBeInTheDocument()
})

test('what is said while nobody sees the window waits for them', async () => {
  const look = (hidden: boolean) => {
    Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  onTestFinished(() => look(false))
  await render(<ToastHost />)
  look(true)
  showToast({ id: 'a', message: 'Replaced', duration: 50_000 })
  await expect.element(toast('Replaced')).toBeVisible()
  await vi.advanceTimersByTimeAsync(100_000)
  await expect.element(toast('Replaced')).toBeVisible()
  look(false)
  await clockStands(false)
  await vi.advanceTimersByTimeAsync(60_000)
  await expect.element(toast('Replaced')).not.toBeInTheDocument()
})

test('a fourth toast pushes out the oldest; the same id shows once, at the newest place', async () => {
  await render(<ToastHost />)
  const first = vi.fn()
  showToast({ id: 'a', message: 'One', onDismiss: first })
  showToast({ id: 'b', message: 'Two' })
  showToast({ id: 'c', message: 'Three' })
  showToast({ id: 'a', message: 'One again', onDismiss: first })
  expect(first).not.toHaveBeenCalled()
  showToast({ id: 'd', message: 'Four' })
  await expect.element(toast('Two')).not.toBeInTheDocument()
  const texts = [...document.querySelectorAll('.toast-text')].map((text) => text.textContent)
  expect(texts).toEqual(['Three', 'One again', 'Four'])
})

test('above a dialog a toast stays usable, and the dialog reads it out', async () => {
  await render(
    <>
      <Modal title="Brand" onClose={() => {}}>
        Text
      </Modal>
      <ToastHost />
    </>,
  )
  const view = vi.fn()
  showToast({
    id: 'a',
    message: 'Done',
    title: 'Five habits',
    action: { label: 'View', onClick: () => view(document.querySelector('.toast') === null) },
  })
  // What comes right after it doesn't cut it off.
  showToast({ id: 'b', message: 'Saved' })
  const status = page.getByRole('dialog').getByRole('status')
  await expect.element(status.getByText('Done · Five habits')).toBeInTheDocument()
  await expect.element(status.getByText('Saved')).toBeInTheDocument()
  // By keyboard, its button comes after those of the dialog.
  await expect.element(page.getByRole('button', { name: 'Schließen', exact: true })).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByText('View')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(view).toHaveBeenCalledOnce()
  await expect.element(toast('Done')).not.toBeInTheDocument()
})

test('what is said of the page waits while a dialog lies over it, and stays away once it was closed', async () => {
  const show = (isOpen: boolean) => (
    <>
      {isOpen && (
        <Modal title="Publish" onClose={() => {}}>
          Text
        </Modal>
      )}
      <ToastHost />
    </>
  )
  const { rerender } = await render(show(false))
  showToast({ id: 'a', message: 'Planned', duration: Number.POSITIVE_INFINITY, isOfPage: true })
  await expect.element(toast('Planned')).toBeVisible()
  await rerender(show(true))
  await expect.element(toast('Planned')).not.toBeInTheDocument()
  await rerender(show(false))
  await page.getByRole('button', { name: 'Hinweis schließen' }).click()
  for (const isOpen of [true, false]) await rerender(show(isOpen))
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(document.querySelector('.toast')).toBeNull()
})

const overPages = {
  dialog: (
    <Modal title="Publish" onClose={() => {}} actions={<button type="button">Send now</button>}>
      <p style={{ height: 900 }}>Text</p>
    </Modal>
  ),
  sheet: (
    <BottomSheet title="Publish" open onClose={() => {}}>
      <p style={{ height: 900 }}>Text</p>
    </BottomSheet>
  ),
}
for (const [name, overPage] of Object.entries(overPages)) {
  test(`on a phone, a long notice covers neither the cross nor the buttons of a ${name}, and stays low`, async () => {
    const { innerWidth, innerHeight } = window
    await page.viewport(390, 844)
    await render(
      <>
        {overPage}
        <ToastHost />
      </>,
    )
    const message = 'Dieser Entwurf liegt im Papierkorb. Stelle ihn wieder her, um ihn zu öffnen.'
    showToast({ id: 'a', message, action: { label: 'Wiederherstellen', onClick: () => {} } })
    await expect.element(toast('Wiederherstellen')).toBeVisible()
    await vi.advanceTimersByTimeAsync(1000)
    const isFree = (button: Element) => {
      const { left, top, width, height } = button.getBoundingClientRect()
      return button.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    }
    const surface = page.getByRole('dialog', { name: 'Publish' }).element()
    await Promise.all(surface.getAnimations().map(({ finished }) => finished))
    const buttons = [...surface.querySelectorAll('button')]
    await expect.poll(() => buttons.every(isFree)).toBe(true)
    expect(document.querySelector('.toast')?.clientHeight).toBeLessThan(120)
    await page.viewport(innerWidth, innerHeight)
  })
}

test('a notice makes room for the buttons of a dialog that takes the place of another', async () => {
  const { innerWidth, innerHeight } = window
  await page.viewport(1440, 900)
  const show = (dialog: JSX.Element) => (
    <>
      {dialog}
      <ToastHost />
    </>
  )
  const before = (
    <Modal key="before" title="Your post" onClose={() => {}}>
      Live
    </Modal>
  )
  const { rerender } = await render(show(before))
  const message = 'Dieser Entwurf liegt im Papierkorb. Stelle ihn wieder her, um ihn zu öffnen.'
  showToast({ id: 'a', message, duration: Number.POSITIVE_INFINITY })
  const topOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect().top ?? 0
  await expect.poll(() => topOf('.toast')).toBeGreaterThan(800)
  await rerender(show(overPages.dialog))
  await expect.poll(() => topOf('.toast')).toBeLessThan(topOf('.modal-actions') - 100)
  await page.viewport(innerWidth, innerHeight)
})

test('a notice leaves room for what a dialog begins with, and for a button that joins the others later', async () => {
  const { innerWidth, innerHeight } = window
  await page.viewport(1440, 900)
  const show = (first?: JSX.Element) => (
    <>
      <Modal
        title="Publish"
        wide
        onClose={() => {}}
        actions={
          <>
            {first}
            <button type="button">Send now</button>
          </>
        }
      >
        <button type="button">Confirm</button>
        <p style={{ height: 900 }}>Text</p>
      </Modal>
      <ToastHost />
    </>
  )
  const { rerender } = await render(show())
  const dialog = page.getByRole('dialog', { name: 'Publish' }).element()
  await Promise.all(dialog.getAnimations().map(({ finished }) => finished))
  showToast({ id: 'a', message: 'Entwurf wiederhergestellt.', duration: Number.POSITIVE_INFINITY })
  await expect.poll(() => document.querySelector('.toast')).not.toBeNull()
  await vi.advanceTimersByTimeAsync(1000)
  await rerender(
    show(
      <button type="button" style={{ width: 400 }}>
        Schedule
      </button>,
    ),
  )
  await page.getByText('Schedule').click()
  const { top } = page.getByText('Confirm').element().getBoundingClientRect()
  const notices = document.querySelector('.ds3-toast-host')
  expect(notices?.getBoundingClientRect().bottom).toBeLessThanOrEqual(top)
  await page.viewport(innerWidth, innerHeight)
})

test('a double click on the action of a notice doesn’t press that of the next in its place, too', async () => {
  const left = ['first', 'second']
  const offer = () => {
    if (left.length === 0) return
    showToast({ id: 'a', message: 'Slide entfernt', action: { label: 'Rückgängig', onClick: takeBack } })
  }
  const takeBack = () => {
    left.pop()
    offer()
  }
  await render(<ToastHost />)
  offer()
  await page.getByText('Rückgängig').dblClick()
  expect(left).toEqual(['first'])
})

test('a way back that met a lost connection is offered until it has led there', async () => {
  const back = vi.fn().mockRejectedValueOnce(new Error('Away')).mockResolvedValue(null)
  await render(<ToastHost />)
  offerUndo('Idee „{topic}“ entfernt.', 'Quiet mornings', back)
  await page.getByText('Rückgängig').click()
  const failure = toast('Away · Quiet mornings')
  await expect.element(failure).toBeVisible()
  await vi.advanceTimersByTimeAsync(100_000)
  await page.getByText('Erneut versuchen').click()
  expect(back).toHaveBeenCalledTimes(2)
  await expect.element(failure).not.toBeInTheDocument()
})

test('nothing to say shows nothing, and longer texts stay longer', () => {
  expect(showToast('')).toBeUndefined()
  expect([10, 100, 300].map((length) => toastDuration('x'.repeat(length)))).toEqual([5000, 9000, 15_000])
})

test('whoever drops a voice memo straight from its program hears that no file came', async () => {
  await render(
    <>
      <ToastHost />
      <FileDrop chooser={{ current: null }} onFiles={() => {}}>
        Drop
      </FileDrop>
    </>,
  )
  const drop = { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true }
  page.getByText('Drop').element().dispatchEvent(new DragEvent('drop', drop))
  await expect.element(page.getByText(/^Das kam nicht als Datei an/)).toBeVisible()
})
