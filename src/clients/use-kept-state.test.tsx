import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useKeptState } from './use-kept-state.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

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

let answer: (view: string) => void = () => {}
function Plan() {
  const [view, setView] = useKeptState('plan', 'own')
  answer = setView
  return <p>{view}</p>
}

test('what arrives once its brand was left does not show there later', async () => {
  const { unmount } = await render(<Plan />)
  await unmount()
  setActiveWorkspace({ id: 'other', name: 'Other' })
  answer('of another brand')
  setActiveWorkspace(null)
  await render(<Plan />)
  await expect.element(page.getByText('own')).toBeVisible()
})
