import { useEffect } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useLocalJob } from '../../clients/use-local-job.ts'
import RemixCompare from './RemixCompare.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
  sessionStorage.clear()
})

/** A finished version; the service finds these of its slides too close to the original. */
const finished = (...flagged: number[]) => ({
  job: { id: 'job-1', status: 'completed' },
  remix: {
    mode: 'format',
    textStatus: 'complete',
    variantCount: 1,
    variants: [{ slides: [{ title: 'Eins', body: '' }] }],
    similarity: { flagged: flagged.map((index) => ({ variant: 0, index, reason: 'similar' })) },
  },
})

const unused = () => {}

function Screen({ isShown }: { isShown: boolean }) {
  const task = useLocalJob('public-adapt')
  const { adopt } = task
  useEffect(() => adopt(finished(0)), [adopt])
  const ways = { onBack: unused, onOpenDraft: unused, onRetry: unused, notify: unused }
  return isShown && task.job && <RemixCompare task={task} source={null} {...ways} />
}

test('whoever comes back to a finished version sees what is, and what was, rewritten since', async () => {
  let stored = finished(0)
  const { promise: rewritten, resolve: rewrite } = Promise.withResolvers<void>()
  vi.stubGlobal('fetch', async (address: string) => {
    if (!String(address).endsWith('rewrite')) return Response.json(stored)
    await rewritten
    return Response.json({ ...stored.remix, results: [{ index: 0, ok: true }] })
  })
  const { rerender } = await render(<Screen isShown />)
  const notice = page.getByText(/Schreib sie neu/)
  await expect.element(notice).toBeInTheDocument()
  const button = page.getByRole('button', { name: /neu schreiben/ })
  await button.click()
  await rerender(<Screen isShown={false} />)
  await rerender(<Screen isShown />)
  await expect.element(button).toHaveAttribute('aria-busy', 'true')
  await rerender(<Screen isShown={false} />)
  stored = finished()
  rewrite()
  await rerender(<Screen isShown />)
  await expect.element(notice).not.toBeInTheDocument()
})
