import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useKeptState } from './use-kept-state.ts'

function View({ onLeave }: { onLeave: () => void }) {
  const [view, setView] = useKeptState('view', 'drafts')
  const leave = () => {
    setView('trash')
    onLeave()
  }
  return (
    <button type="button" onClick={leave}>
      {view}
    </button>
  )
}

function Pages() {
  const [visit, setVisit] = useState(0)
  return <View key={visit} onLeave={() => setVisit(visit + 1)} />
}

test('what a press chooses shows on the page that it leads to', async () => {
  await render(<Pages />)
  await page.getByText('drafts').click()
  await expect.element(page.getByText('trash')).toBeVisible()
})
