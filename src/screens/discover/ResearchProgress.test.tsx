import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ResearchProgress } from './ResearchProgress.tsx'

test.each(['captcha', 'check'])(
  'whoever searches on the phone reads where to see to a %s',
  async (reason) => {
    const job = { id: 'job', status: 'paused', pauseReason: reason }
    const props = { job, keyword: 'Haare', resultCount: 0, isSilent: false }
    const actions = { onStop: () => {}, onContinue: () => {}, onRestart: () => {} }
    const search = await render(<ResearchProgress {...props} {...actions} />)
    const where = page.getByText('Den Recherche-Browser öffnest du in Radarez auf deinem Mac.')
    await expect.element(where).toBeVisible()
    await search.rerender(<ResearchProgress {...props} {...actions} onShowWindow={() => {}} />)
    await expect.element(where).not.toBeInTheDocument()
  },
)
