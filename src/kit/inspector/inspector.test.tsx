import '../tokens.css'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../Button.tsx'
import { CollapsibleSection } from './CollapsibleSection.tsx'
import { ScrubNumberField } from './ScrubNumberField.tsx'
import { SliderNumberField } from './SliderNumberField.tsx'
import { SwatchColorField } from './SwatchColorField.tsx'
import { SwitchRow } from './SwitchRow.tsx'

/** Writes down what the editor's history would hear. */
function stepLog(log: string[]) {
  const note = (entry: string) => () => void log.push(entry)
  return {
    seal: note('seal'),
    gesture: { begin: note('begin'), end: note('end'), cancel: note('cancel') },
  }
}

function Opacity({ log, step = 0.05 }: { log: string[]; step?: number }) {
  const [value, setValue] = useState(1.2)
  const change = (next: number) => {
    log.push(String(next))
    setValue(next)
  }
  return (
    <ScrubNumberField
      label="Opacity"
      value={value}
      step={step}
      min={0}
      max={9}
      onChange={change}
      {...stepLog(log)}
    />
  )
}

function Darkness({ log }: { log: string[] }) {
  const [value, setValue] = useState(90)
  const change = (next: number) => {
    log.push(String(next))
    setValue(next)
  }
  return <SliderNumberField ariaLabel="Darkness" value={value} min={0} max={100} onChange={change} />
}

const field = () => page.getByRole('textbox')

function drag(target: Element, ...positions: number[]): void {
  const at = (clientX: number) => ({ clientX, pointerId: 1, button: 0, bubbles: true, cancelable: true })
  target.dispatchEvent(new PointerEvent('pointerdown', at(100)))
  for (const x of positions) target.dispatchEvent(new PointerEvent('pointermove', at(100 + x)))
}

test('typing, stepping and unreadable text', async () => {
  const log: string[] = []
  await render(<Opacity log={log} />)
  await field().click()
  await userEvent.keyboard('1,5{Enter}')
  await expect.element(field()).toHaveValue('1.5')
  await field().click()
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowDown}{/Shift}{Enter}')
  expect(log).toEqual(['seal', '1.5', 'seal', '1.55', 'seal', '1.05'])
  for (const text of ['abc', '1.05', '']) {
    await field().click()
    await userEvent.keyboard(`{Backspace}${text}{Enter}`)
    await expect.element(field()).toHaveValue('1.05')
  }
  expect(log).toHaveLength(6)
})

test.each(['{Shift}', '{ArrowUp}'])(
  'a number that is changed elsewhere after “%s” in its field stays so',
  async (keys) => {
    let value = 72
    const size = () => <ScrubNumberField label="Size" value={value} onChange={(next) => (value = next)} />
    const { rerender } = await render(size())
    await field().click()
    await userEvent.keyboard(keys)
    await rerender(size())
    // As by dragging a corner of the text, which leaves the focus where it is.
    value = 90
    await rerender(size())
    await userEvent.tab()
    expect(value).toBe(90)
  },
)

test('Backspace after Enter takes what was typed, not the selected text of the slide', async () => {
  const slide = vi.fn()
  window.addEventListener('keydown', slide)
  await render(<Opacity log={[]} />)
  await field().click()
  await userEvent.keyboard('2{Enter}')
  expect(document.activeElement).toBe(document.body)
  slide.mockClear()
  await userEvent.keyboard('{Backspace}')
  expect(slide).not.toHaveBeenCalled()
  await userEvent.keyboard('3{Enter}')
  await expect.element(field()).toHaveValue('3')
  // Whoever presses something else in between means that.
  await userEvent.keyboard('{Shift}{Backspace}')
  expect(slide.mock.lastCall?.[0].key).toBe('Backspace')
  window.removeEventListener('keydown', slide)
})

test('dragging the label is one step, and Escape or a finger that scrolls takes it back', async () => {
  const log: string[] = []
  await render(<Opacity log={log} step={1} />)
  const label = page.getByText('Opacity').element()
  drag(label, 1)
  label.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  expect(log).toEqual([])

  drag(label, 6)
  label.dispatchEvent(new PointerEvent('pointercancel', { pointerType: 'touch', bubbles: true }))
  expect(log.splice(0)).toEqual(['begin', '4', '1.2', 'cancel'])
  expect(getComputedStyle(label).touchAction).toBe('pan-y')

  drag(label, 4, 8, 0)
  label.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  expect(log.splice(0)).toEqual(['begin', '3', '5', '1', 'end'])

  drag(label, 6)
  await userEvent.keyboard('{Escape}')
  label.dispatchEvent(new PointerEvent('pointermove', { clientX: 140, bubbles: true }))
  label.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  label.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  expect(log).toEqual(['begin', '4', '1.2', 'cancel'])
  expect(document.activeElement).toBe(document.body)
  expect(document.documentElement.className).not.toContain('is-scrubbing')
})

test('a finger that scrolls from a slider leaves it as it was, and one that lifts sets it', async () => {
  const log: string[] = []
  await render(<Darkness log={log} />)
  const slider = page.getByRole('slider')
  const finger = (type: string) =>
    slider.element().dispatchEvent(new PointerEvent(type, { pointerType: 'touch', bubbles: true }))
  finger('pointerdown')
  await slider.fill('30')
  finger('pointercancel')
  expect(log).toEqual([])
  finger('pointerdown')
  await slider.fill('30')
  finger('pointerup')
  expect(log).toEqual(['30'])
  // One that slides is followed.
  finger('pointerdown')
  for (const value of ['40', '50', '60']) await slider.fill(value)
  expect(log).toEqual(['30', '50', '60'])
})

test('a colour is typed in short or refused', async () => {
  const log: string[] = []
  await render(
    <SwatchColorField
      label="Color"
      value="#111111"
      onChange={(color) => log.push(color)}
      {...stepLog(log)}
    />,
  )
  for (const text of ['12345', 'FFF']) {
    await page.getByLabelText('Color (Hex)').click()
    await userEvent.keyboard(`${text}{Enter}`)
  }
  expect(log).toEqual(['seal', '#ffffff'])
})

test('a section stays as it was left, everywhere it shows', async () => {
  localStorage.removeItem('qv.sections')
  await render(
    <aside>
      {['Text', 'Layer'].map((name) => (
        <CollapsibleSection key={name} title={name} remember="ed.geometry" defaultOpen={false}>
          {name} position
        </CollapsibleSection>
      ))}
    </aside>,
  )
  await page.getByRole('button', { name: 'Text' }).click()
  await expect.element(page.getByText('Layer position')).toBeVisible()
  expect(localStorage.getItem('qv.sections')).toBe('{"ed.geometry":true}')
})

test('in a narrow inspector, a label never runs into the button beside its switch', async () => {
  await render(
    <div style={{ width: 228 }}>
      <SwitchRow label="Unterstreichung" checked onChange={() => {}}>
        <Button look="plain" size="compact">
          Linie gestalten
        </Button>
      </SwitchRow>
    </div>,
  )
  const words = document.createRange()
  words.selectNodeContents(page.getByText('Unterstreichung').element())
  const [label, button] = [words, page.getByRole('button').element()].map((part) =>
    part.getBoundingClientRect(),
  )
  expect(label!.right <= button!.left || label!.bottom <= button!.top).toBe(true)
})
