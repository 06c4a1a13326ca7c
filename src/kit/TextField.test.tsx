import { type JSX, startTransition, useLayoutEffect, useSyncExternalStore } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { TextArea, TextField } from './TextField.tsx'

function createIdea() {
  let text = 'idea'
  const listeners = new Set<() => void>()
  return {
    get: () => text,
    change(next: string) {
      text = next
      for (const listener of listeners) listener()
    },
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

interface IdeaFieldProps {
  Control: typeof TextField | typeof TextArea
  idea: ReturnType<typeof createIdea>
  onShown(): void
}

function IdeaField({ Control, idea, onShown }: IdeaFieldProps): JSX.Element {
  useLayoutEffect(onShown, [onShown])
  return (
    <Control label="Idea" value={useSyncExternalStore(idea.subscribe, idea.get)} onChange={idea.change} />
  )
}

test.each([TextField, TextArea])('what is typed right after a %o has appeared stays', async (Control) => {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  const seen = await new Promise((resolve) => {
    const type = () => {
      const field = place.querySelector('.field-input') as HTMLInputElement
      field.focus()
      field.setSelectionRange(4, 4)
      document.execCommand('insertText', false, 's')
      resolve(field.value)
    }
    // It shows, and React doesn't listen to the idea yet.
    const onShown = () => queueMicrotask(type)
    startTransition(() => root.render(<IdeaField idea={createIdea()} {...{ Control, onShown }} />))
  })
  expect(seen).toBe('ideas')
  root.unmount()
})

test('what was written in lines elsewhere keeps its words apart in a single one', async () => {
  const page = await render(
    <TextField label="Niche" value={'Tea for parents\nWarm and calm'} onChange={() => {}} />,
  )
  await expect.element(page.getByLabelText('Niche')).toHaveValue('Tea for parents Warm and calm')
})
