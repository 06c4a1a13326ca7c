import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hasUnsavedChanges } from '../../clients/page-work.ts'
import { keepStoryboard, saveKeptStoryboards } from '../../clients/unsaved-storyboards.ts'
import { activeWorkspaceId, setActiveWorkspace } from '../../clients/workspace-scope.ts'
import { joinCards } from '../../models/storyboard/join-cards.ts'
import { normalizeBrief } from '../../models/storyboard/storyboard-brief.ts'
import type { PublicCard, PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import { createStoryboardSession, isBriefChanged } from './storyboard-state.ts'

const card = (id: string, title: string) =>
  ({ id, title, role: 'body', body: '', imageIdea: '' }) as PublicCard
const brief = normalizeBrief({ topic: 'Slow mornings', slideCount: 3 }, 'create')

function keepOnDevice(): void {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
}

/** The service with one storyboard; `refuse` lets it fail. */
function openStoryboard() {
  let stored = {
    id: 'board',
    updatedAt: '0',
    brief,
    slides: [card('a', 'One'), card('b', 'Two'), card('c', 'Three')],
  } as PublicStoryboard
  const service = {
    refuse: false,
    away: false,
    shutsOut: false,
    takes: 0,
    losesApproval: false,
    brand: '',
    beforeRewrite: () => {},
    paths: [] as string[],
  }
  vi.stubGlobal('fetch', async (address: URL, { body, signal }: RequestInit) => {
    service.paths.push(address.pathname)
    if (service.refuse) return Response.json({ error: 'Der Speicher ist voll.' }, { status: 507 })
    const { slides, base, index, basedOn } = JSON.parse(String(body ?? '{}'))
    if (service.away) throw new TypeError('Failed to fetch')
    if (service.shutsOut) return Response.json({ error: 'Nicht gekoppelt.' }, { status: 401 })
    if (body && service.takes) await new Promise((resolve) => setTimeout(resolve, service.takes))
    signal?.throwIfAborted()
    if (basedOn && basedOn !== stored.updatedAt)
      return Response.json({ error: 'Geändert.', code: 'storyboard-changed' }, { status: 409 })
    if (slides) {
      const known = (id: string) => stored.slides.find((each) => each.id === id)
      const joined = joinCards<PublicCard>({ base, mine: slides, theirs: stored.slides })
      const saved = joined.map((edit) => ({ ...known(edit.id), ...edit }))
      const updatedAt = `${Number(stored.updatedAt) + 1}`
      stored = {
        ...stored,
        updatedAt,
        slides: saved,
        brief: { ...brief, brand: service.brand, slideCount: saved.length },
      }
    }
    if (address.pathname.endsWith('/card')) {
      const rewritten = stored.slides.map((each, at) => (at === index ? { ...each, title: 'New' } : each))
      stored = { ...stored, slides: rewritten }
      service.beforeRewrite()
    }
    if (address.pathname.endsWith('/approve') && service.losesApproval) {
      service.losesApproval = false
      stored = { ...stored, updatedAt: `${Number(stored.updatedAt) + 1}` }
      throw new TypeError('Failed to fetch')
    }
    return Response.json({ storyboard: stored })
  })
  const onBuild = vi.fn(async () => {})
  const session = createStoryboardSession({ kind: 'create', brief, record: stored, options: {}, onBuild })
  const retitle = (id: string, title: string) =>
    session.edit((cards) => cards.map((each) => (each.id === id ? { ...each, title } : each)))
  const titles = () => session.getState().cards.map(({ title }) => title)
  const storedTitles = () => stored.slides.map(({ title }) => title)
  return { service, session, onBuild, retitle, titles, storedTitles }
}

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  setActiveWorkspace()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('only what is saved is built', async () => {
  const { service, session, onBuild, retitle, storedTitles } = openStoryboard()
  retitle('a', 'First')
  service.refuse = true
  await session.build()
  expect(onBuild).not.toHaveBeenCalled()
  expect(service.paths).toEqual(['/api/storyboards/board'])
  expect(session.getState()).toMatchObject({ busy: '', saving: 'failed', error: 'Der Speicher ist voll.' })

  service.refuse = false
  await session.build()
  expect(onBuild).toHaveBeenCalledOnce()
  expect(storedTitles()).toEqual(['First', 'Two', 'Three'])
})

test('why a press did nothing stays said while another window writes', async () => {
  const { service, session, titles } = openStoryboard()
  const base = session.getState().cards
  service.refuse = true
  await session.build()
  service.refuse = false
  const slides = base.map((each) => (each.id === 'b' ? { ...each, title: 'Elsewhere' } : each))
  await fetch(new URL('http://phone/api/storyboards/board'), { body: JSON.stringify({ slides, base }) })
  await session.follow()
  expect(titles()).toEqual(['One', 'Elsewhere', 'Three'])
  expect(session.getState().error).toBe('Der Speicher ist voll.')
})

test('one press builds it, though its answer gets lost on the way to a phone', async () => {
  const { service, session, onBuild } = openStoryboard()
  service.losesApproval = true
  void session.build()
  await vi.advanceTimersByTimeAsync(5000)
  expect(onBuild).toHaveBeenCalledOnce()
})

test.each(['page', 'brand'])(
  'whoever has a storyboard built and opens another %s at once gets it, though the service takes its time',
  async (elsewhere) => {
    const { service, session, onBuild, retitle, storedTitles } = openStoryboard()
    service.takes = 1000
    retitle('a', 'First')
    void session.build()
    await vi.advanceTimersByTimeAsync(400)
    if (elsewhere === 'brand') setActiveWorkspace({ id: 'choir', name: 'Choir' })
    session.leave()
    await vi.advanceTimersByTimeAsync(20_000)
    expect(onBuild).toHaveBeenCalledOnce()
    expect(storedTitles()[0]).toBe('First')
  },
)

test('words that the service was away for are saved by themselves once it is back', async () => {
  const { service, session, retitle, storedTitles } = openStoryboard()
  service.away = true
  retitle('a', 'First')
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.getState().saving).toBe('failed')
  service.away = false
  await vi.runAllTimersAsync()
  expect(session.getState()).toMatchObject({ saving: 'saved', error: '' })
  expect(storedTitles()[0]).toBe('First')
})

test('words from the way wait for a phone that has to be paired anew, also behind other storyboards', async () => {
  keepOnDevice()
  const { service, session, storedTitles } = openStoryboard()
  const base = session.getState().cards
  const cards = base.map((each) => ({ ...each, title: `${each.title}, slowly` }))
  keepStoryboard(activeWorkspaceId(), { id: 'board', base, cards, brief })
  for (const id of ['tea', 'walks', 'books', 'bread', 'sleep']) {
    keepStoryboard(activeWorkspaceId(), { id, base, cards: base, brief })
  }
  for (const shutsOut of [true, false]) {
    service.shutsOut = shutsOut
    await saveKeptStoryboards(activeWorkspaceId())
  }
  expect(storedTitles()[0]).toBe('One, slowly')
})

test('writing a card again leaves the others alone, also what is typed into them meanwhile', async () => {
  const { service, session, retitle, titles, storedTitles } = openStoryboard()
  retitle('a', 'First')
  service.beforeRewrite = () => retitle('c', 'Last')
  await session.rewriteCard('b')
  expect(titles()).toEqual(['First', 'New', 'Last'])
  await vi.runAllTimersAsync()
  expect(storedTitles()).toEqual(['First', 'New', 'Last'])
  expect(session.getState().saving).toBe('saved')
})

test('a storyboard with a card less can be built as it is, also when its brand was renamed meanwhile', async () => {
  const { service, session, onBuild } = openStoryboard()
  service.brand = 'Loma'
  session.edit((cards) => cards.slice(1))
  await vi.runAllTimersAsync()
  expect(isBriefChanged(session.getState())).toBe(false)
  session.setBrief({ tone: 'calm' })
  expect(isBriefChanged(session.getState())).toBe(true)
  session.resetBrief()
  await session.build()
  expect(onBuild).toHaveBeenCalledOnce()
})

test('leaving the screen saves what was just typed', async () => {
  const { session, retitle, storedTitles } = openStoryboard()
  retitle('a', 'First')
  // Whoever quits the program waits until then.
  expect(hasUnsavedChanges()).toBe(true)
  session.leave()
  await vi.runAllTimersAsync()
  expect([storedTitles()[0], hasUnsavedChanges()]).toEqual(['First', false])
})

test.each([undefined, new Event('pagehide')])(
  'what is taken back while its save is on its way stays away, though its page is left at once (%s)',
  async (pageEnd) => {
    const { service, session, retitle, storedTitles } = openStoryboard()
    service.takes = 1000
    retitle('a', 'First')
    await vi.advanceTimersByTimeAsync(1000)
    retitle('a', 'One')
    session.leave(pageEnd)
    // A page that ends hears no answer.
    if (pageEnd) await vi.advanceTimersByTimeAsync(1000)
    else await vi.runAllTimersAsync()
    expect(storedTitles()[0]).toBe('One')
    await vi.runAllTimersAsync()
    expect(hasUnsavedChanges()).toBe(false)
  },
)

test.each([
  ['stays', Infinity],
  ['leaves at once', 0],
  ['leaves during the next save', 1500],
])('whoever comes back during a slow save, writes on and %s keeps the newer words', async (_, stays) => {
  const { service, session, onBuild, retitle, storedTitles } = openStoryboard()
  service.takes = 2000
  retitle('a', 'F')
  await vi.advanceTimersByTimeAsync(1000)
  retitle('a', 'Fi')
  const { record } = session.getState()
  session.leave()
  const again = createStoryboardSession({ kind: 'create', brief, record, options: {}, onBuild })
  again.enter()
  again.edit((cards) => cards.map((each) => (each.id === 'a' ? { ...each, title: 'First' } : each)))
  if (stays < Infinity) {
    await vi.advanceTimersByTimeAsync(stays)
    again.leave()
  }
  await vi.runAllTimersAsync()
  expect([storedTitles()[0], again.getState().cards[0]?.title]).toEqual(['First', 'First'])
})

test('a brief that is changed on a later visit stays, though the words of an earlier visit are saved only then', async () => {
  keepOnDevice()
  vi.spyOn(navigator.locks, 'query').mockResolvedValue({ held: [] })
  const { service, session, onBuild, retitle } = openStoryboard()
  service.takes = 2000
  session.enter()
  retitle('a', 'First')
  await vi.advanceTimersByTimeAsync(1000)
  session.leave()
  // Whatever waits on the device is saved from time to time, too.
  const saved = saveKeptStoryboards(activeWorkspaceId())
  await vi.waitFor(() => expect(service.paths).toHaveLength(4))
  // The service has the words already, and only its answer is late.
  const { record, cards } = session.getState()
  const open = () =>
    createStoryboardSession({
      kind: 'create',
      brief,
      record: { ...record!, slides: cards },
      options: {},
      onBuild,
    })
  const again = open()
  again.enter()
  again.setBrief({ audience: 'Early risers' })
  again.leave()
  await vi.runAllTimersAsync()
  await saved
  expect(open().getState().brief.audience).toBe('Early risers')
})

test('a post whose pictures are gone is read anew, and the plan says what it waits for', async () => {
  const refusal = { error: 'Die Originale werden noch geladen.', code: 'originals-missing' }
  vi.stubGlobal('fetch', async () => Response.json(refusal, { status: 409 }))
  const onOriginalsMissing = vi.fn()
  const remix = { kind: 'remix', brief, record: null, options: {}, onBuild: async () => {} } as const
  const session = createStoryboardSession({ ...remix, onOriginalsMissing })
  await session.plan()
  expect(onOriginalsMissing).toHaveBeenCalledOnce()
  expect(session.getState()).toMatchObject({ busy: '', error: refusal.error })
})

for (const status of ['building', 'discarded'] as const) {
  test(`a plan that is ${status} elsewhere before its person is back shows as that, and no other is paid for`, async () => {
    const plan = { id: status, brief, slides: [card('a', 'One')], status }
    const written = Promise.withResolvers<void>()
    const asked: string[] = []
    vi.stubGlobal('fetch', async ({ pathname }: URL) => {
      asked.push(pathname)
      await written.promise
      return Response.json({ storyboard: plan })
    })
    const wish = { kind: 'create', brief: { ...brief, topic: status }, record: null, options: {} } as const
    const open = () => createStoryboardSession({ ...wish, onBuild: async () => {} })
    const left = open()
    void left.plan()
    left.leave()
    written.resolve()
    const session = open()
    await session.plan()
    expect(session.getState()).toMatchObject({
      record: { status },
      error: expect.stringContaining('Storyboard'),
    })
    expect(asked).toEqual(['/api/storyboards', `/api/storyboards/${status}`])
  })
}

test('whoever takes a new plan back keeps the words of the storyboard that it was to replace', async () => {
  const { service, session, retitle, titles, storedTitles } = openStoryboard()
  retitle('a', 'Mine')
  session.setBrief({ tone: 'calm' })
  const planned = session.plan()
  session.resetBrief()
  await planned
  await vi.runAllTimersAsync()
  expect(titles()[0]).toBe('Mine')
  expect(storedTitles()[0]).toBe('Mine')
  expect(session.getState()).toMatchObject({ busy: '', saving: 'saved' })
  expect(service.paths).not.toContain('/api/storyboards/board/discard')
})

test('whoever goes back to the earlier storyboard keeps what another window wrote there while the new one was planned', async () => {
  const earlier = { id: 'earlier', updatedAt: '0', brief, slides: [card('a', 'One'), card('b', 'Two')] }
  const elsewhere = { ...earlier, updatedAt: '1', slides: [card('a', 'One'), card('b', 'From elsewhere')] }
  const saved: unknown[] = []
  vi.stubGlobal('fetch', async ({ pathname }: URL, { body }: RequestInit = {}) => {
    if (pathname.endsWith('/earlier') && body) saved.push(body)
    const storyboard = pathname.includes('earlier') ? elsewhere : { ...earlier, id: 'newer' }
    return Response.json({ storyboard })
  })
  let takeBack = () => {}
  const session = createStoryboardSession({
    kind: 'create',
    brief,
    record: earlier as unknown as PublicStoryboard,
    options: {},
    onBuild: async () => {},
    onReplaced: (offered) => {
      takeBack = offered
    },
  })
  session.setBrief({ tone: 'calm' })
  await session.plan()
  takeBack()
  await vi.runAllTimersAsync()
  expect(session.getState().cards.map(({ title }) => title)).toEqual(['One', 'From elsewhere'])
  expect(saved).toEqual([])
})

test('what is added to the brief while a plan is written stays there', async () => {
  const { session } = openStoryboard()
  session.setBrief({ tone: 'calm' })
  const planned = session.plan()
  session.setBrief({ hook: 'Wait' })
  await planned
  expect(session.getState().brief.hook).toBe('Wait')
  expect(isBriefChanged(session.getState())).toBe(true)
})

test('a card that is written anew shows as that to whoever looked elsewhere meanwhile, and is paid for once', async () => {
  const { service, session, onBuild } = openStoryboard()
  const written = Promise.withResolvers<void>()
  const answer = fetch
  vi.stubGlobal('fetch', (...asked: Parameters<typeof fetch>) => written.promise.then(() => answer(...asked)))
  const rewriting = session.rewriteCard('b')
  await vi.advanceTimersByTimeAsync(0)
  const { record } = session.getState()
  session.leave()
  const again = createStoryboardSession({ kind: 'create', brief, record, options: {}, onBuild })
  again.enter()
  expect(again.getState()).toMatchObject({ busy: 'card', busyCard: 'b' })
  written.resolve()
  await rewriting
  await vi.runAllTimersAsync()
  expect(again.getState()).toMatchObject({ busy: '', cards: [{}, { title: 'New' }, {}] })
  expect(service.paths.filter((path) => path.endsWith('/card'))).toHaveLength(1)
})

test('a new plan that is taken back after a look elsewhere is never offered in place of the earlier storyboard', async () => {
  const earlier = { id: 'earlier', brief, slides: [card('a', 'Mine')], status: 'draft' } as PublicStoryboard
  const asked: string[] = []
  vi.stubGlobal('fetch', async ({ pathname }: URL) => {
    asked.push(pathname)
    return Response.json({ storyboard: { ...earlier, id: 'newer' } })
  })
  const open = () => {
    const onBuild = async () => {}
    const session = createStoryboardSession({ kind: 'create', brief, record: earlier, options: {}, onBuild })
    session.setBrief({ tone: 'calm' })
    return session
  }
  const left = open()
  const planned = left.plan()
  left.leave()
  await planned
  open().resetBrief()
  expect(asked).toEqual(['/api/storyboards', '/api/storyboards/newer/discard'])
})

test('a new plan that another window has discarded leaves the earlier storyboard, and is not paid for again', async () => {
  const earlier = { id: 'kept', brief, slides: [card('a', 'Mine')], status: 'draft' } as PublicStoryboard
  const asked: string[] = []
  vi.stubGlobal('fetch', async ({ pathname }: URL) => {
    asked.push(pathname)
    return Response.json({ storyboard: { ...earlier, id: 'gone', status: 'discarded' } })
  })
  const open = () =>
    createStoryboardSession({
      kind: 'create',
      brief,
      record: earlier,
      options: {},
      onBuild: async () => {},
    })
  const left = open()
  left.setBrief({ tone: 'calm' })
  const planned = left.plan()
  left.leave()
  await planned
  const session = open()
  await session.plan(session.begunPlan())
  expect(session.getState()).toMatchObject({ busy: '', error: '', cards: [{ title: 'Mine' }] })
  expect(asked).toEqual(['/api/storyboards', '/api/storyboards/gone'])
})

test('a plan that failed is asked for again only by a press, also after a look elsewhere', async () => {
  const ask = vi.fn(async () => Response.json({ error: 'Gerade nicht.' }, { status: 503 }))
  vi.stubGlobal('fetch', ask)
  const wish = { kind: 'create', brief: { ...brief, topic: 'Refused' }, record: null, options: {} } as const
  const open = () => createStoryboardSession({ ...wish, onBuild: async () => {} })
  const left = open()
  await left.plan()
  left.leave()
  const session = open()
  await session.plan(session.begunPlan())
  expect(session.getState()).toMatchObject({ busy: '', error: 'Gerade nicht.' })
  expect(ask).toHaveBeenCalledTimes(1)
  await session.plan()
  expect(ask).toHaveBeenCalledTimes(2)
})

test('a version of a post is planned once, though its language was found out while it was written', async () => {
  const ask = vi.fn(async () => {
    const planned = { ...brief, language: 'en', sourceId: '7301234567890123456' }
    return Response.json({
      storyboard: { id: 'version', status: 'draft', brief: planned, slides: [card('a', 'Mine')] },
    })
  })
  vi.stubGlobal('fetch', ask)
  const open = (language?: string) =>
    createStoryboardSession({
      kind: 'remix',
      brief: { ...brief, language: language ?? 'de', sourceId: '7301234567890123456' },
      record: null,
      options: { mode: 'faithful', sourceLanguage: true, ...(language && { language }) },
      onBuild: async () => {},
    })
  const left = open()
  const planned = left.plan()
  left.leave()
  const session = open('en')
  await Promise.all([planned, session.plan(session.begunPlan())])
  expect(session.getState().cards).toMatchObject([{ title: 'Mine' }])
  expect(isBriefChanged(session.getState())).toBe(false)
  const plans = ask.mock.calls.filter(([address]: unknown[]) => String(address).endsWith('/storyboards'))
  expect(plans).toHaveLength(1)
})

test.for([
  { origin: 'post', kind: 'remix', sourceId: '7301234567890123457' },
  { origin: 'idea', kind: 'create', sourceId: undefined },
] as const)(
  'two versions of one $origin are written side by side, and each is found again',
  async ({ kind, sourceId }) => {
    const answers = new Map<unknown, () => void>()
    const ask = vi.fn(async (address: URL, { body, signal }: RequestInit) => {
      if (!address.pathname.endsWith('/storyboards')) {
        const id = address.pathname.split('/').at(-1)
        return Response.json({ storyboard: { id, status: 'draft', brief, slides: [card('a', String(id))] } })
      }
      const { mode } = JSON.parse(String(body)).options
      await new Promise<void>((resolve, reject) => {
        answers.set(mode, resolve)
        signal?.addEventListener('abort', () => reject(signal.reason))
      })
      return Response.json({ storyboard: { id: mode, status: 'draft', brief, slides: [card('a', mode)] } })
    })
    vi.stubGlobal('fetch', ask)
    const open = (mode: string) =>
      createStoryboardSession({
        kind,
        brief: { ...brief, topic: 'Two versions', sourceId },
        record: null,
        options: { mode },
        onBuild: async () => {},
      })
    for (const mode of ['faithful', 'free']) {
      const left = open(mode)
      void left.plan()
      left.leave()
      await vi.waitFor(() => expect(answers.has(mode)).toBe(true))
    }
    for (const answer of answers.values()) answer()
    for (const mode of ['faithful', 'free']) {
      const session = open(mode)
      await session.plan(session.begunPlan())
      expect(session.getState().cards).toMatchObject([{ title: mode }])
    }
    const plans = ask.mock.calls.filter(([{ pathname }]) => pathname.endsWith('/storyboards'))
    expect(plans).toHaveLength(2)
  },
)

test('a storyboard that is written while its phone is in a tunnel shows when it comes out', async () => {
  const { service, session } = openStoryboard()
  service.away = true
  const planned = session.plan()
  await vi.advanceTimersByTimeAsync(30_000)
  service.away = false
  await vi.runAllTimersAsync()
  await planned
  expect(session.getState()).toMatchObject({ busy: '', error: '' })
})
