import '../../kit/tokens.css'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import { timeWords } from '../../models/video/captions/caption-text.ts'
import type { VideoProject } from '../../models/video/video-project.ts'
import { createPlayhead, type Playhead } from './playhead.ts'
import type { StudioSelection } from './studio-selection.ts'
import { TimelineView } from './TimelineView.tsx'

const slides = ['Eins', 'Zwei', 'Drei'].map((title) => aSlide({ title }))
const nothing = () => {}

function Host({ playhead, now }: { playhead: Playhead; now: { project: VideoProject } }) {
  const [project, setProject] = useState(now.project)
  const [selection, setSelection] = useState<StudioSelection>(null)
  return (
    <div style={{ width: 1062 }}>
      <TimelineView
        project={project}
        slides={slides}
        thumbnails={new Map()}
        playhead={playhead}
        isPlaying={false}
        onTogglePlay={nothing}
        onShuttle={nothing}
        onSeek={playhead.set}
        onChange={(next) => {
          now.project = next
          setProject(next)
        }}
        onUndo={nothing}
        onRedo={nothing}
        selection={selection}
        onSelect={setSelection}
        waveform={null}
        hasStaleCaptions={false}
        onRetime={nothing}
        musicTitle=""
        onAddMusic={nothing}
        shortcutRequest={0}
      />
    </div>
  )
}

/** A timeline 1,000 pixels wide, for ten seconds at first. */
async function showTimeline() {
  const playhead = createPlayhead()
  const words = ['Mehr', 'Ruhe', 'am', 'Morgen']
  const caption = { id: 'cap', anchor: 'audio', startMs: 1000, endMs: 3000, text: words.join(' ') } as const
  const first = aVideo([{ durationMs: 4000 }, { durationMs: 3000, transition: 'push' }, {}])
  first.captions = {
    ...first.captions,
    enabled: true,
    items: [{ ...caption, words: timeWords(words, 1000, 3000) }],
  }
  const now = { project: first }
  await render(<Host playhead={playhead} now={now} />)
  const clip = (name: string) => page.getByRole('listitem').filter({ hasText: name }).element()
  return {
    playhead,
    clip,
    ids: () => now.project.shots.map(({ id }) => id).join(''),
    lengths: () => now.project.shots.map(({ durationMs }) => durationMs),
    captions: () => now.project.captions.items.map(({ text }) => text),
  }
}

/** A press, moves by so many pixels, and a release. */
async function drag(target: Element, ...moves: number[]): Promise<void> {
  const { left, top, width } = target.getBoundingClientRect()
  const at = (type: string, x: number, ctrlKey = false) =>
    target.dispatchEvent(
      new PointerEvent(type, {
        clientX: left + width / 2 + x,
        clientY: top + 10,
        pointerId: 1,
        bubbles: true,
        ctrlKey,
      }),
    )
  // The browser follows only pointers that exist.
  Object.assign(target, { setPointerCapture: nothing })
  at('pointerdown', 0)
  for (const x of moves) {
    at('pointermove', x)
    await new Promise(requestAnimationFrame)
  }
  at('pointerup', moves.at(-1) ?? 0)
  await new Promise(requestAnimationFrame)
}

test('a clip is dragged to another place, or chosen when it hardly moves', async () => {
  const { clip, ids } = await showTimeline()
  await drag(clip('Drei'), -4)
  expect(ids()).toBe('ABC')
  await expect
    .element(page.getByRole('button', { name: 'Slide 3 · 3 s' }))
    .toHaveAttribute('aria-pressed', 'true')
  await drag(clip('Drei'), -300, -800)
  expect(ids()).toBe('CAB')
})

test('the end of a clip snaps to the playhead, and stays where it is when it is only clicked', async () => {
  const { playhead, lengths } = await showTimeline()
  playhead.set(5000)
  const end = page.getByRole('slider', { name: /1/ }).element()
  await drag(end, 2, -4)
  expect(lengths()).toEqual([4000, 3000, 3000])
  await drag(end, 95)
  expect(lengths()).toEqual([5000, 3000, 3000])
})

test('the keyboard moves the chosen clip', async () => {
  const { clip, ids } = await showTimeline()
  await drag(clip('Zwei'), 0)
  await userEvent.keyboard('{Control>}{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}{/Control}')
  expect(ids()).toBe('BAC')
  await userEvent.keyboard('{Control>}{Shift>}{ArrowRight}{ArrowRight}{/Shift}{/Control}')
  expect(ids()).toBe('ACB')
  // It isn't the one that the focus came to since.
  clip('Drei').querySelector('button')?.focus()
  await userEvent.keyboard('{Delete}')
  expect(ids()).toBe('ACB')
})

test('the keyboard cuts, trims, removes and walks along', async () => {
  const { playhead, clip, ids, lengths } = await showTimeline()
  await drag(clip('Zwei'), 0)
  await userEvent.keyboard('{ArrowRight}')
  expect(playhead.ms).toBe(4000)
  playhead.set(5000)
  await userEvent.keyboard('{Control>}b{/Control}')
  expect(lengths()).toEqual([4000, 1000, 2000, 3000])
  playhead.set(1000)
  await userEvent.keyboard('w')
  expect(lengths()[0]).toBe(1000)
  await userEvent.keyboard('{Delete}')
  expect(ids()).not.toContain('B')
  expect(lengths()).toEqual([1000, 2000, 3000])
})

test('Enter cuts a caption at the caret, and takes over another text', async () => {
  const { captions } = await showTimeline()
  const field = page.getByRole('textbox')
  await page.getByRole('button', { name: 'Mehr Ruhe am Morgen' }).dblClick()
  await userEvent.keyboard('{Home}')
  ;(field.element() as HTMLInputElement).setSelectionRange(9, 9)
  await userEvent.keyboard('{Enter}')
  expect(captions()).toEqual(['Mehr Ruhe', 'am Morgen'])
  await page.getByRole('button', { name: 'am Morgen' }).dblClick()
  await userEvent.keyboard('am Abend{Enter}')
  expect(captions()).toEqual(['Mehr Ruhe', 'am Abend'])
})
