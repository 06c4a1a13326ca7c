import { type JSX, useRef } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { Slide } from '../../../models/slide/slide-types.ts'
import type { Editor } from '../editor-state.ts'
import { useElementGestures } from './use-element-gestures.ts'

function Stage({ editor }: { editor: Editor }): JSX.Element {
  const stage = useRef<HTMLDivElement>(null)
  const { begin } = useElementGestures(editor, stage)
  return (
    <div ref={stage} style={{ width: 300, height: 300 }}>
      <button type="button" onPointerDown={(event) => begin(event, 'logo', 'move')}>
        Logo
      </button>
      <p>Here</p>
    </div>
  )
}

const frame = { type: 'text', x: 0.1, y: 0.1, width: 0.2, height: 0.1, opacity: 1, visible: true, text: 'A' }

test.each([
  { taken: 'not selected yet', selectedId: null, locked: false, moved: ['logo', 'name'] },
  { taken: 'just written on', selectedId: 'logo', locked: false, moved: ['logo'] },
  { taken: 'locked', selectedId: null, locked: true, moved: [] },
])('one of a group that is $taken is dragged: $moved', async ({ selectedId, locked, moved }) => {
  const layers = ['logo', 'name'].map((id) => ({ ...frame, id, locked, groupId: 'group-1' }))
  let slide = { title: '', body: '', design: null, layers } as unknown as Slide
  const commands = {
    update() {},
    gesture: { begin() {}, end() {} },
    changeSlide(change: (slide: Slide) => Slide) {
      slide = change(slide)
    },
  }
  const props = { slides: [slide], slideIndex: 0 }
  const editor = { slide, slideKey: 1, selectedId, multi: [], state: { safeZone: 'off' }, props, commands }
  await render(<Stage editor={editor as unknown as Editor} />)
  await userEvent.dragAndDrop(page.getByRole('button'), page.getByText('Here'))
  expect(slide.layers.filter(({ y }) => y !== frame.y).map(({ id }) => id)).toEqual(moved)
})
