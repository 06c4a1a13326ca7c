import { useEffect } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useLocalJob } from '../../clients/use-local-job.ts'
import { leaveAwaitedPictures, useAwaitedPictures } from '../../features/creation/ongoing-work.ts'
import { ToastHost } from '../../kit/toasts.tsx'
import { drawnTextSizing } from '../../models/slide/text-sizing.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { useComparison } from './compare-state.ts'
import RemixCompare from './RemixCompare.tsx'

/** What the page before this one asked for, and got no answer to. */
const wish = vi.hoisted(() => {
  const name = 'asked-before-the-reload'
  const body = { jobId: 'job-reloaded', slides: [0], variant: 0 }
  const wishes = { [JSON.stringify(['main', 'remix/rewrite', body])]: name }
  sessionStorage.setItem('radarez:unanswered-wishes', JSON.stringify({ asked: wishes }))
  return { name, body }
})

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

function Screen({
  isShown,
  stored = finished(0),
}: {
  isShown: boolean
  stored?: ReturnType<typeof finished>
}) {
  const task = useLocalJob('public-adapt')
  const { adopt } = task
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => adopt(stored), [adopt])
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

test('texts that were being rewritten when the page was loaded anew are waited for, and asked for once', async () => {
  const reloaded = { ...finished(0), job: { id: wish.body.jobId, status: 'completed' } }
  const { promise: rewritten, resolve: rewrite } = Promise.withResolvers<void>()
  const asked: unknown[] = []
  vi.stubGlobal('fetch', async (address: string, { headers, body }: RequestInit = {}) => {
    if (!String(address).endsWith('rewrite')) return Response.json(reloaded)
    asked.push([new Headers(headers).get('X-Radarez-Request'), JSON.parse(String(body))])
    await rewritten
    return Response.json({ ...finished().remix, results: [{ index: 0, ok: true }] })
  })
  await render(<Screen isShown stored={reloaded} />)
  const button = page.getByRole('button', { name: /neu schreiben/ })
  await expect.element(button).toHaveAttribute('aria-busy', 'true')
  rewrite()
  await expect.element(page.getByRole('button', { name: 'Alle Slides gesperrt' })).toBeInTheDocument()
  expect(asked).toEqual([[wish.name, wish.body]])
})

const Editor = () => useAwaitedPictures('d2') && <p>Wartet</p>

test('a slideshow waits for a picture that was ordered beside its original, until its person goes on without', async () => {
  const slides = [{ title: 'Eins', body: '', design: {}, layers: [] }]
  const job = { id: 'job-redrawn', status: 'completed' }
  const stored = { ...finished(0), job, draft: { id: 'd2', title: 'Ruhige Morgen', slides } }
  const asked: unknown[] = []
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit = {}) => {
    if (String(address).endsWith('remix/image')) return new Promise(() => {})
    if (body) asked.push(JSON.parse(String(body)))
    return Response.json(stored)
  })
  const { rerender } = await render(<Screen isShown stored={stored} />)
  await page.getByRole('button', { name: 'Bild von Slide 1 neu erzeugen' }).click()
  await rerender(<Editor />)
  await expect.element(page.getByText('Wartet')).toBeInTheDocument()
  await leaveAwaitedPictures('d2')
  await expect.element(page.getByText('Wartet')).not.toBeInTheDocument()
  expect(asked).toEqual([{ action: 'leave-pictures', jobId: job.id }])
})

test('why texts could not be rewritten is told with the name of their slideshow, once its person looks elsewhere', async () => {
  const slides = [{ title: 'Eins', body: '' }]
  const job = { id: 'job-left', status: 'completed' }
  const stored = { ...finished(0), job, draft: { id: 'd1', title: 'Ruhige Morgen', slides } }
  const refusal = Promise.withResolvers<Response>()
  vi.stubGlobal('fetch', async (address: string) =>
    String(address).endsWith('rewrite') ? refusal.promise : Response.json(stored),
  )
  const screen = (isShown: boolean) => (
    <>
      <Screen isShown={isShown} stored={stored} />
      <ToastHost />
    </>
  )
  const { rerender } = await render(screen(true))
  await page.getByRole('button', { name: /neu schreiben/ }).click()
  await rerender(screen(false))
  refusal.resolve(Response.json({ error: 'Guthaben aufgebraucht.' }, { status: 422 }))
  await expect.element(page.getByText('Guthaben aufgebraucht. · Ruhige Morgen')).toBeVisible()
})

test('texts that were rewritten can be taken back, unless their slideshow was edited since', async () => {
  const stored = { ...finished(0), job: { id: 'job-undone', status: 'completed' } }
  const asked: object[] = []
  const refusal = { error: 'Der Entwurf wurde schon bearbeitet.', code: 'draft-edited' }
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit = {}) => {
    if (!String(address).endsWith('rewrite')) return Response.json(stored)
    asked.push(JSON.parse(String(body)))
    if (asked.length > 1) return Response.json(refusal, { status: 409 })
    return Response.json({ ...stored.remix, results: [{ index: 0, ok: true }] })
  })
  await render(
    <>
      <Screen isShown stored={stored} />
      <ToastHost />
    </>,
  )
  await page.getByRole('button', { name: /neu schreiben/ }).click()
  // Those of the tests before are still offered.
  await page.getByRole('button', { name: 'Rückgängig' }).last().click()
  await expect.element(page.getByText(refusal.error)).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Erneut versuchen' })).not.toBeInTheDocument()
  const wish = { jobId: 'job-undone', variant: 0, slides: [0] }
  expect(asked).toEqual([wish, { ...wish, takeBack: true }])
})

/** Notes how large the first heading is, and in how many lines it stands, with each text. */
function Sizes({ stored, sizes }: { stored: object; sizes: Set<string> }) {
  const task = useLocalJob('public-adapt')
  const { adopt } = task
  useEffect(() => adopt(stored as ReturnType<typeof finished>), [adopt, stored])
  const { frameAt, selected, select } = useComparison({ task, source: null, notify: unused })
  const frame = frameAt(0)
  if (frame?.design) {
    const { size, lines } = drawnTextSizing(measureContext()!, frame, 'title').fit
    sizes.add(`${size} px, ${lines.length}`)
  }
  return (
    <button type="button" onClick={() => select(1)}>
      {frame?.design && `Text ${selected + 1}`}
    </button>
  )
}

test('the other text is shown as it would become: as large as the first, and as wide as its slide has room', async () => {
  const words = { title: 'Tee', body: 'Er macht warm.' }
  const longer = {
    title: 'Warum niemand die kleine Ecke nutzt',
    body: 'Eine warme Lampe genügt, jeden Abend.',
  }
  const design = {
    align: 'center',
    titleFontSize: 72,
    titleX: 0.35,
    titleWidth: 0.3,
    titleY: 0.2,
    titleHeight: 0.07,
    bodyFontSize: 36,
    bodyY: 0.3,
    bodyHeight: 0.04,
  }
  const variants = [words, longer].map((slide) => ({ slides: [slide] }))
  const stored = {
    ...finished(),
    remix: { ...finished().remix, variantCount: 2, variants },
    draft: { id: 'd1', updatedAt: '', slides: [{ ...words, image: '', layers: [], design }] },
  }
  vi.stubGlobal('fetch', async () => Response.json(stored))
  const sizes = new Set<string>()
  await render(<Sizes stored={stored} sizes={sizes} />)
  await page.getByRole('button', { name: 'Text 1' }).click()
  await expect.element(page.getByRole('button', { name: 'Text 2' })).toBeInTheDocument()
  expect([...sizes]).toEqual(['72 px, 1', '72 px, 2'])
})

test('a version whose images are missing is not announced as ready', async () => {
  const stored = { ...finished(), job: { id: 'job-2', status: 'needsReview', missingPhotos: 4 } }
  vi.stubGlobal('fetch', async () => Response.json(stored))
  await render(<Screen isShown stored={stored} />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeInTheDocument()
  await expect.element(page.getByText(/^Deine neue Version ist fertig/)).not.toBeInTheDocument()
})

test('while its turn is yet to come, each slide has the role of its original, wherever that was moved', async () => {
  const { remix } = finished()
  const variants = [{ slides: ['Eins', 'Zwei'].map((title) => ({ title, body: '' })) }]
  const moved = { stage: 'read', variants, sources: [2, 0], breakdown: { roles: ['hook', 'twist', 'cta'] } }
  const stored = { job: { id: 'job-4', status: 'preparing' }, remix: { ...remix, ...moved } }
  vi.stubGlobal('fetch', async () => Response.json(stored))
  await render(<Screen isShown stored={stored} />)
  await expect.element(page.getByText('1 · CTA')).toBeInTheDocument()
  await expect.element(page.getByText('2 · Hook')).toBeInTheDocument()
})

test('approved texts can be written again once their version is prepared, not while it waits for its turn', async () => {
  const { remix } = finished(0)
  const making = (stage: string) => ({
    job: { id: 'job-3', status: 'preparing' },
    remix: { ...remix, stage },
  })
  let stored = making('read')
  vi.stubGlobal('fetch', async () => Response.json(stored))
  await render(<Screen isShown stored={stored} />)
  await expect.element(page.getByRole('heading', { name: 'Original wird gelesen' })).toBeInTheDocument()
  const button = page.getByRole('button', { name: /neu schreiben/ })
  await expect.element(button).not.toBeInTheDocument()
  stored = making('build')
  await expect.element(button, { timeout: 10_000 }).toBeInTheDocument()
})
