import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { refreshPublicationHistory } from '../../clients/publication-history-client.ts'
import { keepFocusInPlace } from '../../kit/floating/lost-focus.ts'
import { ignoreStrayPresses } from '../../kit/stray-presses.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { PostStepButtons } from './PostStepButtons.tsx'
import { PublicationResultCard } from './PublicationResultCard.tsx'

afterEach(() => {
  delete window.vazuvedDesktop
})

const unclear = {
  id: 'p1',
  status: 'uncertain',
  channels: { tiktok: { status: 'uncertain' } },
  accountTargets: { tiktok: { profileId: 'own-tiktok' } },
} as unknown as ListedPublication

test('a phone says below the button what came of opening the account, until the post goes on', async () => {
  window.vazuvedDesktop = { __mobileAccessShim: true } as PageBridge
  const open = vi
    .fn<() => Promise<unknown>>()
    .mockRejectedValueOnce(new Error('Das Konto gehört zu einer anderen Marke.'))
    .mockResolvedValue(undefined)
  const card = (job = unclear) => <PublicationResultCard job={job} onCheckAccount={open} />
  const screen = await render(card())
  const row = screen.getByRole('listitem')
  const check = row.getByRole('button', { name: 'Auf TikTok prüfen' })
  await check.click()
  await expect.element(row.getByRole('alert')).toHaveTextContent('Das Konto gehört zu einer anderen Marke.')
  await check.click()
  const isOpen = row.getByText(/^Das Konto ist auf deinem .* offen\.$/)
  await expect.element(isOpen).toBeVisible()
  expect(row.getByRole('alert').elements()).toEqual([])
  const live = { status: 'published', confirmation: 'explicit-success' }
  await screen.rerender(card({ ...unclear, channels: { tiktok: live } } as unknown as ListedPublication))
  await expect.element(row.getByText('Live', { exact: true })).toBeVisible()
  expect(isOpen.elements()).toEqual([])
})

test('whoever goes on with a post that they stopped reads that their edits since are not in it, and plans it by no single press', async () => {
  const channels = { tiktok: { status: 'blocked', cancelled: true } }
  const youtube = { status: 'rendered-waiting-social', cancelled: true }
  const short = { youtube, youtubeEnabled: true, transport: 'desktop' }
  const job = { id: 'p4', status: 'blocked', startedAt: '2026-12-01T10:00:00Z', channels, ...short }
  const card = (isEarlierVersion: boolean) => (
    <PublicationResultCard
      job={{ ...job, isEarlierVersion } as unknown as ListedPublication}
      onResumeChannel={vi.fn()}
    />
  )
  const screen = await render(card(false))
  const hint = screen.getByText('Dieser Beitrag zeigt noch die frühere Version.')
  await expect.element(screen.getByRole('button', { name: 'Auf TikTok fortsetzen' })).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Upload fortsetzen' })).toBeVisible()
  const plan = screen.getByRole('button', { name: 'Nächster freier Termin' })
  await expect.element(plan).toBeVisible()
  expect(hint.elements()).toEqual([])
  await screen.rerender(card(true))
  await expect.poll(() => hint.elements()).toHaveLength(2)
  expect(plan.elements()).toEqual([])
})

test('by keyboard, a second press on what stopped a post doesn’t let it go on', async () => {
  ignoreStrayPresses()
  keepFocusInPlace()
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [] }))
  onTestFinished(() => void vi.restoreAllMocks())
  // On a busy machine, more time passes between two presses than anybody would take for them.
  const read = Object.getOwnPropertyDescriptor(Event.prototype, 'timeStamp')!.get!
  vi.spyOn(Event.prototype, 'timeStamp', 'get').mockImplementation(function (this: Event) {
    return read.call(this) / 20
  })
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() / 20)
  const resume = vi.fn()
  const card = (status: string, tiktok: object) => (
    <PublicationResultCard
      job={{ id: 'p9', status, startedAt: '2026-12-01T10:00:00Z', channels: { tiktok } } as never}
      onResumeChannel={resume}
    />
  )
  const screen = await render(card('publishing', { status: 'preparing' }))
  screen.getByRole('button', { name: 'Abbrechen' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await screen.rerender(card('blocked', { status: 'blocked', cancelled: true }))
  await expect.element(screen.getByRole('button', { name: 'Auf TikTok fortsetzen' })).toHaveFocus()
  // With another key in between, it isn't taken for that of a hand that shakes.
  await userEvent.keyboard('{Shift}{Enter}')
  expect(resume).not.toHaveBeenCalled()
})

test('a Short whose slideshow was edited since is sent by no press elsewhere than on its own page, which says so', async () => {
  const short = { status: 'youtube-only', youtubeEnabled: true, youtubeOnlyPreparation: true, channels: {} }
  const waiting = {
    scheduleMode: 'auto-at-slot',
    youtube: { status: 'waiting-social' },
    transport: 'desktop',
  }
  const onOpen = vi.fn()
  const buttons = (edited: Partial<ListedPublication>) => (
    <PostStepButtons
      post={{ id: 'p5', ...short, ...waiting, ...edited } as unknown as ListedPublication}
      most={1}
      onOpen={onOpen}
    />
  )
  const screen = await render(buttons({}))
  await expect.element(screen.getByRole('button')).toHaveTextContent('Jetzt senden')
  await screen.rerender(buttons({ isEarlierVersion: true }))
  await screen.getByRole('button', { name: 'Details ansehen' }).click()
  expect(onOpen).toHaveBeenCalledWith('p5')
})

test('whoever renamed the account of a planned post is led to where its new name is taken over', async () => {
  const account = { profileId: 'own-tiktok', expectedHandle: 'loma.mornings' }
  const post = {
    ...{ id: 'p7', status: 'scheduled', planned: { state: 'scheduled' }, signedOut: ['tiktok'] },
    ...{ channels: { tiktok: { status: 'ready' } }, accountTargets: { tiktok: account } },
  }
  const openAccountProfile = vi.fn(async () => ({ status: 'login-required' }))
  window.vazuvedDesktop = { openAccountProfile } as unknown as PageBridge
  const before = location.hash
  onTestFinished(() => {
    location.hash = before
  })
  const screen = await render(
    <PostStepButtons post={post as unknown as ListedPublication} most={1} onOpen={vi.fn()} />,
  )
  const reconnect = screen.getByRole('button', { name: 'Neu verbinden' })
  await reconnect.click()
  await expect.poll(() => openAccountProfile.mock.calls.length).toBe(1)
  expect(location.hash).toBe(before)
  openAccountProfile.mockResolvedValue({ status: 'wrong-account' })
  await reconnect.click()
  await expect.poll(() => location.hash).toBe('#settings?section=accounts')
})

test('a stopped post leads there, too, and says why its account can’t be opened', async () => {
  const issue = { code: 'wrong-account', kind: 'reconnect', message: 'Verbinde das richtige Konto neu.' }
  const job = {
    ...{ id: 'p8', status: 'blocked', channels: { tiktok: { status: 'blocked', issue } } },
    accountTargets: { tiktok: { profileId: 'own-tiktok', expectedHandle: 'loma.mornings' } },
  }
  const openAccountProfile = vi.fn<() => Promise<unknown>>().mockRejectedValue(new Error('Kein Netz.'))
  window.vazuvedDesktop = { openAccountProfile } as unknown as PageBridge
  const before = location.hash
  onTestFinished(() => {
    location.hash = before
  })
  const screen = await render(
    <PublicationResultCard job={job as unknown as ListedPublication} onCheckAccount={openAccountProfile} />,
  )
  const reconnect = screen.getByRole('button', { name: 'Neu verbinden' })
  await reconnect.click()
  await expect.element(screen.getByText('Kein Netz.')).toBeVisible()
  openAccountProfile.mockResolvedValue({ status: 'wrong-account' })
  await reconnect.click()
  await expect.poll(() => location.hash).toBe('#settings?section=accounts')
})

test('whoever has posted by hand what had stopped says so for that channel', async () => {
  const answer = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [] }))
  onTestFinished(() => answer.mockRestore())
  const channels = { tiktok: { status: 'blocked' }, instagram: { status: 'blocked' } }
  const job = { id: 'p9', status: 'blocked', fingerprint: 'f', channels }
  const screen = await render(
    <PublicationResultCard job={job as unknown as ListedPublication} onResumeChannel={vi.fn()} />,
  )
  const row = screen.getByRole('listitem', { name: /^Instagram/ })
  await row.getByRole('button', { name: 'Von Hand gepostet' }).click()
  const reported = () =>
    answer.mock.calls.find(([path]) => path === '/api/publications/p9/manual-report')?.[1]?.body
  await expect.poll(reported).toContain('"platform":"instagram","fingerprint":"f"')
})

test('until the list knows what became of the last step, a post offers no other', async () => {
  const list = Promise.withResolvers<void>()
  const answer = vi.spyOn(window, 'fetch').mockImplementation(async (_path, init) => {
    if (init?.method !== 'POST') await list.promise
    return Response.json({ publications: [] })
  })
  const post = { id: 'p6', status: 'ready', channels: { tiktok: { status: 'ready' } }, transport: 'desktop' }
  const screen = await render(<PostStepButtons post={post as unknown as ListedPublication} />)
  await screen.getByRole('button', { name: 'In den Papierkorb' }).click()
  await expect.poll(() => answer.mock.calls.length).toBe(2)
  const plan = screen.getByRole('button', { name: 'Nächster freier Termin' })
  await expect.element(plan).toBeDisabled()
  list.resolve()
  await expect.element(plan).toBeEnabled()
  answer.mockRestore()
})

test('why a channel could not go on is said until another device has sent it, or it has a time', async () => {
  const why = 'Der gespeicherte Auftrag hat sich geändert. Bitte den aktuellen Status prüfen.'
  const card = (tiktok: object, post: object = { status: 'blocked' }) => (
    <PublicationResultCard
      job={{ id: 'p6', ...post, channels: { tiktok } } as unknown as ListedPublication}
      notResumed={{ channel: 'tiktok', why }}
    />
  )
  const screen = await render(card({ status: 'blocked' }))
  await expect.element(screen.getByRole('alert')).toHaveTextContent(why)
  const slotAt = new Date(Date.now() + 86_400_000).toISOString()
  const planned = { status: 'scheduled', scheduledAt: slotAt, scheduleMode: 'auto-at-slot' }
  await screen.rerender(card({ status: 'ready' }, planned))
  await expect.element(screen.getByRole('heading', { name: 'Geplant' })).toBeVisible()
  expect(screen.getByRole('alert').elements()).toEqual([])
  await screen.rerender(card({ status: 'published', confirmation: 'explicit-success' }))
  await expect.element(screen.getByText('Live', { exact: true })).toBeVisible()
  expect(screen.getByRole('alert').elements()).toEqual([])
})

test.each([
  ['unclear', { status: 'upload-ambiguous' }],
  // The reason stands there, and nowhere else.
  ['refused', { status: 'failed', providerVideoId: 'v1', error: 'YouTube hat den Upload rejected: claim.' }],
])(
  'a Short that is %s names its channel, and leads to where its owner sees their uploads',
  async (_name, youtube) => {
    const accounts = [{ channelId: 'UCtea', title: 'Guter Tee' }]
    const answer = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ accounts }))
    const job = { id: 'p3', status: 'published', youtubeEnabled: true, youtubeChannelId: 'UCtea', youtube }
    const channels = { tiktok: { status: 'published' } }
    const open = vi.spyOn(window, 'open').mockReturnValue(null)
    const card = () => <PublicationResultCard job={{ ...job, channels } as unknown as ListedPublication} />
    const screen = await render(card())
    await expect.element(screen.getByText('Guter Tee')).toBeVisible()
    answer.mockRestore()
    await screen.rerender(card())
    expect(screen.getByText('Guter Tee').elements()).toHaveLength(1)
    await screen.getByRole('button', { name: 'Auf YouTube prüfen' }).click()
    expect(open.mock.lastCall?.[0]).toBe('https://studio.youtube.com/channel/UCtea/videos/short')
  },
)

test('posting again is offered where something comes of it, and for the channels that can have it', async () => {
  window.vazuvedDesktop = { publishPublication: async () => ({}) } as unknown as PageBridge
  const again = { name: 'Erneut senden / auf weiterem Kanal' }
  const waiting = { status: 'ready' }
  const live = {
    status: 'published',
    confirmation: 'verified-post',
    url: 'https://www.tiktok.com/@my.shop/photo/7',
  }
  const post = {
    id: 'p2',
    fingerprint: 'f',
    status: 'ready',
    images: ['/1.png'],
    captions: { tiktok: 'Tea' },
  }
  const show = (channels: object) =>
    render(<PublicationResultCard job={{ ...post, channels } as unknown as ListedPublication} />)

  const unsent = await show({ tiktok: waiting, instagram: waiting })
  expect(unsent.getByRole('button', again).elements()).toEqual([])
  await unsent.unmount()
  const half = await show({ tiktok: live, instagram: waiting })
  await half.getByRole('button', again).click()
  await expect.element(half.getByRole('button', { name: /^TikTok/ })).toBeEnabled()
  await expect.element(half.getByRole('button', { name: /^Instagram/ })).toBeDisabled()
})

test('a new version whose request never arrived can be asked for again, as nothing was made of it', async () => {
  window.vazuvedDesktop = { publishPublication: async () => ({}) } as unknown as PageBridge
  const url = 'https://www.tiktok.com/@my.shop/photo/7'
  const live = { status: 'published', confirmation: 'verified-post', url }
  const job = { id: 'p5', fingerprint: 'f', status: 'ready', images: ['/1.png'], captions: { tiktok: 'Tea' } }
  const channels = { tiktok: live, instagram: { status: 'ready' } }
  const answer = vi.spyOn(window, 'fetch').mockImplementation(async (path) => {
    if (String(path).includes('channel-recreate')) throw new TypeError('Failed to fetch')
    return Response.json({ publications: [] })
  })
  const screen = await render(
    <PublicationResultCard job={{ ...job, channels } as unknown as ListedPublication} />,
  )
  await screen.getByRole('button', { name: 'Erneut senden / auf weiterem Kanal' }).click()
  await screen.getByRole('button', { name: /^TikTok/ }).click()
  await screen.getByRole('button', { name: 'Neue Version erstellen …' }).click()
  for (const tick of [/gelöscht wurde/, /geprüft/]) {
    await screen.getByRole('checkbox', { name: tick }).click()
  }
  const prepare = screen.getByRole('button', { name: 'Nur TikTok vorbereiten' })
  await prepare.click()
  await expect.element(screen.getByRole('alert')).toBeVisible()
  await screen.getByRole('button', { name: 'Status prüfen' }).click()
  await expect.element(prepare).toBeEnabled()
  answer.mockRestore()
})

test('only what its platform has yet to confirm is said to be confirmed by itself', async () => {
  const url = 'https://www.tiktok.com/@my.shop/photo/7'
  const verification = { source: 'tiktok-studio-row', captionMatched: true, underReview: true, url }
  const confirmation = 'verified-pending-post'
  const accepted = { status: 'pending-review', confirmation, contentMatched: true, url, verification }
  const card = (tiktok: object) => (
    <PublicationResultCard
      job={{ id: 'p7', status: 'uncertain', channels: { tiktok } } as unknown as ListedPublication}
    />
  )
  const screen = await render(card({ status: 'uncertain', autoConfirm: { status: 'stopped' } }))
  const hint = screen.getByRole('button', { name: /Was „zu prüfen“ heißt/ })
  const toCheck = screen.getByRole('definition').nth(1)
  await expect.element(toCheck).toHaveTextContent('1')
  expect(hint.elements()).toEqual([])
  await screen.rerender(card(accepted))
  await expect.element(hint).toBeVisible()
  await expect.element(toCheck).toHaveTextContent('1')
})

test('what had stopped goes on nowhere with the earlier slides while the corrected ones are planned there', async () => {
  const [draftId, workspaceId, at] = ['d', 'corrected', '2026-12-01T10:00:00Z']
  const own = { draftId, workspaceId, createdAt: at, isEarlierVersion: true, transport: 'desktop' }
  const youtube = { status: 'rendered-waiting-social', cancelled: true }
  const short = { youtube, youtubeEnabled: true }
  const channels = { tiktok: { status: 'blocked' } }
  const job = { ...own, ...short, id: 'p8', status: 'blocked', startedAt: at, channels }
  const alone = { ...own, ...short, id: 'p7', status: 'youtube-only', youtubeOnlyPreparation: true }
  const newer = { id: 'p9', draftId, workspaceId, createdAt: '2026-12-01T11:00:00Z', youtubeEnabled: true }
  const ready = { channels: { tiktok: { status: 'ready' } }, youtube: { status: 'waiting-social' } }
  const planned = { ...newer, ...ready, status: 'scheduled' }
  let publications: object[] = [job, alone]
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications }))
  const screen = await render(
    [job, alone].map((post) => (
      <PublicationResultCard
        key={post.id}
        job={post as unknown as ListedPublication}
        onResumeChannel={vi.fn()}
      />
    )),
  )
  const goesOn = screen.getByRole('button', {
    name: /^(Auf TikTok fortsetzen|Upload fortsetzen|Jetzt senden)$/,
  })
  await expect.poll(() => goesOn.elements()).toHaveLength(4)
  publications = [planned, job, alone]
  await refreshPublicationHistory(workspaceId, true)
  const hint = screen.getByText('Eine neuere Version hat seinen Platz eingenommen.')
  await expect.poll(() => hint.elements()).toHaveLength(3)
  expect(goesOn.elements()).toEqual([])
})
