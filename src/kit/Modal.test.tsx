import './tokens.css'
import { useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slowClock } from '../../tests/support/slow-clock.ts'
import { Button } from './Button.tsx'
import { ConfirmDialog } from './ConfirmDialog.tsx'
import { InPlaceQuestion } from './InPlaceQuestion.tsx'
import { Modal } from './Modal.tsx'
import { hasDirtyDialog, useModalOpen } from './modal-stack.ts'
import { Select } from './Select.tsx'
import { ShortcutSheet } from './ShortcutSheet.tsx'
import { ignoreStrayPresses } from './stray-presses.ts'
import { TextField } from './TextField.tsx'

ignoreStrayPresses()

function BrandName({ onClosed = () => {} }: { onClosed?: () => void }) {
  const [open, setOpen] = useState(false)
  const [name, setName] = useState('')
  const [asking, setAsking] = useState(false)
  return (
    <main>
      <Button onClick={() => setOpen(true)}>Rename</Button>
      {open && (
        <Modal
          title="Brand"
          dirty={name !== ''}
          initialFocus="input"
          onClose={() => {
            setOpen(false)
            onClosed()
          }}
          actions={<Button onClick={() => setAsking(true)}>Delete</Button>}
        >
          <TextField label="Name" value={name} onChange={setName} />
        </Modal>
      )}
      {asking && (
        <ConfirmDialog
          title="Delete for good?"
          confirmLabel="Delete it"
          onCancel={() => setAsking(false)}
          onConfirm={() => {}}
        >
          Nothing can bring it back.
        </ConfirmDialog>
      )}
    </main>
  )
}

const opener = () => page.getByRole('button', { name: 'Rename' })
const dialog = () => page.getByRole('dialog', { name: 'Brand' })

test('a dialog takes the focus, keeps it, and gives it back', async () => {
  const screen = await render(<BrandName />)
  await opener().click()
  await expect.element(page.getByLabelText('Name')).toHaveFocus()
  expect(screen.container.inert).toBe(true)

  for (const name of ['Delete', 'Schließen']) {
    await userEvent.keyboard('{Tab}')
    await expect.element(page.getByRole('button', { name })).toHaveFocus()
  }
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByLabelText('Name')).toHaveFocus()

  await userEvent.keyboard('{Escape}')
  await expect.element(dialog()).not.toBeInTheDocument()
  await expect.element(opener()).toHaveFocus()
  expect(screen.container.inert).toBe(false)
  expect(document.body.style.overflow).toBe('')
})

function Chat({ field: Field }: { field: 'input' | 'div' }) {
  const [open, setOpen] = useState(false)
  return (
    <div hidden={useModalOpen()}>
      <Field
        aria-label="Message"
        contentEditable={Field === 'div' || undefined}
        onKeyDown={() => setOpen(true)}
      />
      {open && (
        <Modal title="Search" onClose={() => setOpen(false)}>
          Nothing yet
        </Modal>
      )}
    </div>
  )
}

test.for(['input', 'div'] as const)(
  'whoever was called away from the %s that hides behind dialogs goes on there',
  async (field) => {
    await render(<Chat field={field} />)
    const message = page.getByLabelText('Message')
    await message.click()
    await userEvent.keyboard('k')
    await expect.element(message).not.toBeVisible()
    // They may still be writing.
    await userEvent.keyboard(' ')
    await expect.element(page.getByRole('dialog', { name: 'Search' })).toBeVisible()
    await userEvent.keyboard('{Escape}')
    await expect.element(message).toHaveFocus()
  },
)

for (const way of ['Escape', 'the cross', 'a press beside it']) {
  test(`${way} asks before typed text is lost`, async () => {
    const closed = vi.fn()
    await render(<BrandName onClosed={closed} />)
    await opener().click()
    await userEvent.keyboard('Loma')
    const close = async () => {
      if (way === 'Escape') await userEvent.keyboard('{Escape}')
      else if (way === 'the cross') await page.getByRole('button', { name: 'Schließen' }).click()
      else await userEvent.click(dialog().element().parentElement!, { position: { x: 4, y: 4 } })
    }
    await close()
    await expect.element(page.getByRole('button', { name: 'Weiter bearbeiten' })).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
    await expect.element(dialog()).toBeVisible()
    expect(closed).not.toHaveBeenCalled()

    await close()
    await page.getByRole('button', { name: 'Verwerfen' }).click()
    await expect.element(dialog()).not.toBeInTheDocument()
    expect(closed).toHaveBeenCalledOnce()
  })
}

function Steps({ onClose }: { onClose: () => void }) {
  const [step, setStep] = useState(1)
  return (
    <Modal title="Setup" onClose={onClose} actions={<Button onClick={() => setStep(2)}>Continue</Button>}>
      <div style={{ height: 300 / step }}>Step {step}</div>
    </Modal>
  )
}

test('a second press on a button closes no dialog that has become smaller with the first', async () => {
  await page.viewport(1000, 800)
  const close = vi.fn()
  await render(<Steps onClose={close} />)
  // Two clicks by hand come too late on a busy machine to be a double one.
  await page.getByRole('button', { name: 'Continue' }).dblClick({ position: { x: 5, y: 5 } })
  await expect.element(page.getByText('Step 2')).toBeVisible()
  expect(close).not.toHaveBeenCalled()
})

const all = { position: 'fixed', inset: 0 } as const

function Templates({ onChoose }: { onChoose: () => void }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button style={all} onClick={() => setOpen(true)}>
        Templates
      </Button>
      {open && (
        <Modal title="Templates" onClose={() => {}}>
          <Button style={all} onClick={onChoose}>
            Meal prep
          </Button>
        </Modal>
      )}
    </>
  )
}

test('a second press on what opens a dialog chooses nothing in it', async () => {
  slowClock(50)
  onTestFinished(() => void dispatchEvent(new Event('repaired')))
  const choose = vi.fn()
  await render(<Templates onChoose={choose} />)
  await page.getByRole('button', { name: 'Templates' }).click()
  await page.getByRole('button', { name: 'Meal prep' }).click()
  expect(choose).not.toHaveBeenCalled()
})

test('whoever has pressed something in a new dialog may press what lies right beside it at once', {
  retry: 0,
}, async () => {
  const choose = vi.fn()
  const at = (left: number) => ({ position: 'fixed', top: 300, left, width: 18, minWidth: 0 }) as const
  await render(<BrandName />)
  await opener().click()
  await render(
    <Modal title="Days" onClose={() => {}}>
      <Button style={at(200)}>1</Button>
      <Button style={at(220)} onClick={choose}>
        2
      </Button>
    </Modal>,
  )
  await page.getByRole('button', { name: '1' }).click()
  await page.getByRole('button', { name: '2' }).click()
  expect(choose).toHaveBeenCalledOnce()
})

test('whoever opens a dialog with a key may press at once what lies where they last clicked', {
  retry: 0,
}, async () => {
  const choose = vi.fn()
  await render(<Button style={all}>Slides</Button>)
  await page.getByRole('button', { name: 'Slides' }).click()
  await userEvent.keyboard('{Control>}k{/Control}')
  await render(
    <Modal title="Search" onClose={() => {}}>
      <Button style={all} onClick={choose}>
        Good coffee
      </Button>
    </Modal>,
  )
  await page.getByRole('button', { name: 'Good coffee' }).click()
  expect(choose).toHaveBeenCalledOnce()
})

test('the question whether typed text may go ends when there is none any more', async () => {
  const closed = vi.fn()
  const show = (dirty: boolean, saved = false) => (
    <Modal title={dirty ? 'Writing' : 'Sending'} dirty={dirty} saved={saved} onClose={closed}>
      Text
    </Modal>
  )
  const screen = await render(show(true, true))
  expect(hasDirtyDialog()).toBe(false)
  await screen.rerender(show(true))
  // Whoever quits is asked, too, unless it is saved.
  expect(hasDirtyDialog()).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  await screen.rerender(show(false))
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  expect([closed.mock.calls, hasDirtyDialog()]).toEqual([[], false])
  await userEvent.keyboard('{Escape}')
  expect(closed).toHaveBeenCalledOnce()
})

test('what lies hidden at the end of a long dialog never scrolls its head and buttons away', async () => {
  await render(
    <Modal title="Long" onClose={() => {}}>
      <div style={{ height: 3000 }} />
      <span className="visually-hidden">End</span>
    </Modal>,
  )
  page.getByText('End', { exact: true }).element().scrollIntoView()
  expect(page.getByRole('dialog', { name: 'Long' }).element().scrollTop).toBe(0)
})

test('of two dialogs only the upper one answers Escape, and a confirmation starts on Cancel', async () => {
  await render(<BrandName />)
  await opener().click()
  await page.getByRole('button', { name: 'Delete' }).click()
  await expect.element(page.getByRole('button', { name: 'Abbrechen' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog', { name: 'Delete for good?' })).not.toBeInTheDocument()
  await expect.element(dialog()).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Delete' })).toHaveFocus()
})

test('a busy confirmation can not be closed', async () => {
  const cancel = vi.fn()
  await render(
    <ConfirmDialog
      title="Delete?"
      busy
      busyLabel="Deleting …"
      confirmLabel="Delete"
      onCancel={cancel}
      onConfirm={cancel}
    >
      For good.
    </ConfirmDialog>,
  )
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Schließen' }).click()
  await expect.element(page.getByRole('button', { name: 'Deleting …' })).toBeDisabled()
  expect(cancel).not.toHaveBeenCalled()
})

function Collection({ onClose }: { onClose: () => void }) {
  const [asks, setAsks] = useState(false)
  const question = (
    <InPlaceQuestion confirmLabel="Delete it" onConfirm={onClose} onCancel={() => setAsks(false)} />
  )
  return (
    <Modal
      title="Collection"
      onClose={onClose}
      actions={<span>{asks ? question : <Button onClick={() => setAsks(true)}>Delete</Button>}</span>}
    >
      Text
    </Modal>
  )
}

test('a question in place begins at its no, and Escape takes back nothing else', async () => {
  const close = vi.fn()
  await render(<Collection onClose={close} />)
  const remove = page.getByRole('button', { name: 'Delete', exact: true })
  await remove.click()
  await expect.element(page.getByRole('button', { name: 'Abbrechen' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(remove).toHaveFocus()
  expect(close).not.toHaveBeenCalled()
})

function Photos({ onRemove }: { onRemove: () => void }) {
  const [asks, setAsks] = useState(false)
  if (!asks) return <Button onClick={() => setAsks(true)}>Delete this collection and its photos</Button>
  return <InPlaceQuestion confirmLabel="Delete all" onConfirm={onRemove} onCancel={() => setAsks(false)} />
}

test('a question that comes up under the pointer is answered by nobody who has yet to see it', async () => {
  slowClock(50)
  onTestFinished(() => void dispatchEvent(new Event('repaired')))
  const remove = vi.fn()
  await render(<Photos onRemove={remove} />)
  const opener = page.getByRole('button', { name: 'Delete this collection and its photos' })
  const { x } = opener.element().getBoundingClientRect()
  await opener.click({ position: { x: 130, y: 10 } })
  const confirm = page.getByRole('button', { name: 'Delete all' })
  await confirm.click({ position: { x: x + 130 - confirm.element().getBoundingClientRect().x, y: 10 } })
  expect(remove).not.toHaveBeenCalled()
})

test('in a small window, the keys that can be pressed are scrolled by keyboard', async () => {
  const shortcuts = Array.from({ length: 60 }, (_, index) => [`Step ${index}`, ['S']] as const)
  await render(<ShortcutSheet open groups={[{ title: 'Steps', shortcuts }]} onClose={() => {}} />)
  await userEvent.keyboard('{End}')
  await expect.element(page.getByText('Step 59')).toBeInViewport()
})

test('Escape closes an open list of choices, and then the dialog around it', async () => {
  const close = vi.fn()
  const options = [
    { value: 'a', label: 'Recipes' },
    { value: 'b', label: 'Travel' },
  ]
  await render(
    <Modal title="Boards" initialFocus="select" onClose={close}>
      <Select label="Board" value="a" options={options} onChange={() => {}} />
    </Modal>,
  )
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('option', { name: 'Recipes' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByLabelText('Board')).toHaveFocus()
  expect(close).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(close).toHaveBeenCalledOnce()
})
