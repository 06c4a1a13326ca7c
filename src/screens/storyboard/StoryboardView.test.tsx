/*
 * Renders the storyboard screen in a real browser page and measures its layout, with the design
 * tokens loaded and callbacks that do nothing.
 */
import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import StoryboardView from './StoryboardView.tsx'

test('a post whose title is one long address is planned without scrolling sideways', async () => {
  // The repeated part is 120 characters long and has no space to wrap at.
  const title = `https://www.school.example/${'abcdefghij'.repeat(12)}`
  const { container } = await render(
    <div style={{ width: 900 }}>
      <StoryboardView
        kind="remix"
        initialBrief={{}}
        initialRecord={null}
        options={{}}
        source={{ id: 'post', caption: title, files: [] }}
        onLeave={vi.fn()}
        onBuild={vi.fn()}
        onOpenBuilt={vi.fn()}
        onCapture={vi.fn()}
        onBack={vi.fn()}
      />
    </div>,
  )
  expect(container.querySelector('h2')?.textContent).toContain('https://www.school.example')
  const page = container.querySelector('.brief-page-main')!
  // The scroll width exceeds the client width as soon as something sticks out sideways.
  expect(page.scrollWidth).toBe(page.clientWidth)
})
