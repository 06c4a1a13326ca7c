import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ResultPost } from '../../models/results/result-types.ts'
import { ResultsPostTable } from './ResultsPostTable.tsx'

test('hashtags written without a space leave the numbers beside them in view', async () => {
  const title = '#kräutertee#gesundheit#wellness#selfcare#morgenroutine'.repeat(3)
  const post: ResultPost = { stableKey: 'tea', channel: 'tiktok', title, metrics: { views: 4200 } }
  const { container } = await render(
    <div style={{ width: 900 }}>
      <ResultsPostTable
        posts={[post]}
        platforms={{}}
        sort={{ key: 'date', dir: 'desc' }}
        onSort={vi.fn()}
        onOpen={vi.fn()}
        onMakeMore={vi.fn()}
        nowMs={0}
        selectedKey={null}
      />
    </div>,
  )
  expect(container.querySelector('table')?.offsetWidth).toBe(900)
})
