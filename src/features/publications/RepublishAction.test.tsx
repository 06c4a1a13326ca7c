/*
 * Presses the buttons of the republish action, of the channel choice around it and of the result
 * dialog in a browser page, and checks what goes out and what its person reads. window.fetch
 * stands in for the service and window.vazuvedDesktop for the desktop bridge. Answers arrive
 * asynchronously, so the tests wait with expect.poll or expect.element before they check that
 * something is absent. A wish without a final answer outlives its component, in a module-level map
 * and in localStorage, under a key of workspace, post id, fingerprint and channels. A test that
 * leaves one behind therefore locks the format and reuses the request id for any later test with
 * the same key.
 */
import '../../kit/tokens.css'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { OPEN_SETUP_EVENT } from '../../clients/setup-marks.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { resultRows } from './channel-rows.ts'
import { PostAgain } from './PostAgain.tsx'
import PublicationResultDialog from './PublicationResultDialog.tsx'
import { RepublishAction } from './RepublishAction.tsx'

// The bridge is put on window with Object.assign, which restoreAllMocks knows nothing of, so it
// has to be deleted by hand. Otherwise a test that counts on having no bridge would find that of
// its predecessor. Kept wishes are not cleared here.
afterEach(() => {
  vi.restoreAllMocks()
  Reflect.deleteProperty(window, 'vazuvedDesktop')
})

/**
 * Holds just the fields that these tests need, hence the cast. The tests spread it and override
 * what matters to them; a test that keeps id, fingerprint and channels also shares the key of the
 * wish.
 */
const job = {
  id: 'p1',
  workspaceId: 'main',
  fingerprint: 'f1',
  status: 'published',
  channels: { tiktok: { status: 'published' }, instagram: { status: 'published' } },
} as unknown as ListedPublication

// A 400 lies between 400 and 499, so the wish counts as refused and is dropped. Were it kept,
// pending would stay set and both formats would remain locked to the reel.
test('after a refused reel, the carousel can be chosen', async () => {
  vi.spyOn(window, 'fetch').mockResolvedValue(Response.json({ error: 'Zu lang.' }, { status: 400 }))
  await render(<RepublishAction job={job} channels={['instagram']} blocked={false} onResult={vi.fn()} />)
  await page.getByRole('radio', { name: 'Reel' }).click()
  // The send button is rendered after the format choice, so it is the last one whatever buttons
  // stand above it.
  await page.getByRole('button').last().click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Zu lang.')
  await expect.element(page.getByRole('radio', { name: 'Karussell' })).toBeEnabled()
})

test('a post sent again goes out although its person has left the page meanwhile', async () => {
  // Holds back the service's answer until the component is gone, which puts the unmount between
  // the request and its result.
  const answer = Promise.withResolvers<void>()
  const publishPublication = vi.fn(async () => ({ status: 'publishing', publicationId: 'p2' }))
  Object.assign(window, { vazuvedDesktop: { publishPublication } })
  vi.spyOn(window, 'fetch').mockImplementation(async (_path, init) => {
    // The answer repeats the id and channels that were asked for, and names p1 and f1 as its
    // source, so that it describes an attempt made from this very wish.
    const { requestId, channels } = JSON.parse(String(init?.body)) as JsonRecord
    await answer.promise
    return Response.json({
      id: 'p2',
      fingerprint: 'f2',
      status: 'ready',
      reviewToken: 'r2',
      republishOf: 'p1',
      republishRequestId: requestId,
      republishSourceFingerprint: 'f1',
      republishChannels: channels,
    })
  })
  const screen = await render(
    <RepublishAction job={job} channels={['tiktok']} blocked={false} onResult={vi.fn()} />,
  )
  await page.getByRole('button').click()
  // The request must be under way before the page is left; an earlier unmount would test a click
  // that had not got that far.
  await expect.poll(() => vi.mocked(fetch).mock.calls.length).toBe(1)
  await screen.unmount()
  answer.resolve()
  // Unmounting sets isShown to false but leaves the current key as it was, so isCurrent still
  // answers true and the post is handed to the bridge.
  await expect.poll(() => publishPublication.mock.calls.length).toBe(1)
})

test('a wish of a phone that ended without it leads to its post, and is not repeated for good', async () => {
  const asked = vi.fn()
  // Taken one per press. The first ending names no post, so the wish is dropped and the message
  // shown; the second names p2, so the person is led there instead.
  const endings = [{}, { publicationId: 'p2' }]
  const publishPublication = Object.assign(vi.fn(), {
    __mobileAccessShim: true,
    async prepareAndPublishPublication({ republish }: { republish: { input: JsonRecord } }) {
      asked(republish.input.requestId)
      // This error has no status and so is no refusal. It is hasEnded alone that lets the wish go.
      throw new AppError('Abgelaufen.', { details: { hasEnded: true, ...endings.shift() } })
    },
  })
  Object.assign(window, { vazuvedDesktop: { publishPublication } })
  const show = vi.fn()
  await render(<RepublishAction job={job} channels={['tiktok']} blocked={false} onResult={show} />)
  const again = page.getByRole('button').last()
  await again.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Abgelaufen.')
  await again.click()
  await expect.poll(() => show.mock.calls).toEqual([[{ id: 'p2' }]])
  // Two presses, two request ids: the first wish was dropped when it ended. Had it been kept, the
  // second press would have repeated its id and the set would hold one.
  expect(new Set(asked.mock.calls.flat()).size).toBe(2)
})

test('whoever is shown the attempt that still waits finds back to it', async () => {
  const post = { ...job, channels: { tiktok: { status: 'published', confirmation: 'explicit-success' } } }
  const waiting = { ...job, id: 'p2', status: 'ready', channels: { tiktok: { status: 'ready' } } }
  // The publicationId is what turns this refusal into a way on: the action calls onResult with
  // that id instead of showing the message in its place, and the dialog passes it to onAttempt.
  const refusal = { error: 'Es läuft schon ein Versuch.', publicationId: 'p2', isUnsent: true }
  // The request to send again is refused, while every other path gets the list with both attempts.
  vi.spyOn(window, 'fetch').mockImplementation(async (path) =>
    String(path).endsWith('republish')
      ? Response.json(refusal, { status: 400 })
      : Response.json({ publications: [post, waiting] }),
  )
  const lead = vi.fn()
  await render(<PublicationResultDialog fullPage publicationId="p1" onAttempt={lead} onClose={vi.fn()} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  await page.getByRole('button', { name: /^TikTok/ }).click()
  await page.getByRole('button', { name: 'TikTok erneut veröffentlichen' }).click()
  await expect.poll(() => lead.mock.calls).toEqual([['p2']])
})

test('while one post goes on, the page of another one says nothing of it, and offers its own way on', async () => {
  const channels = { tiktok: { status: 'blocked', cancelled: true } }
  const publications = ['one', 'other'].map((id) => ({ ...job, id, status: 'blocked', channels }))
  Object.assign(window, { vazuvedDesktop: { publishPublication: vi.fn() } })
  // A resume request never settles, so a post that was resumed stays in progress until the test
  // ends. Other requests are answered at once.
  vi.spyOn(window, 'fetch').mockImplementation((path) =>
    String(path).endsWith('desktop-resume')
      ? new Promise(() => {})
      : Promise.resolve(Response.json({ publications })),
  )
  // Rerendering with another id keeps the same component instance, so whatever it remembers about
  // one post could show up on the page of the other.
  const result = (id: string) => <PublicationResultDialog fullPage publicationId={id} onClose={vi.fn()} />
  const screen = await render(result('one'))
  const resume = page.getByRole('button', { name: 'Auf TikTok fortsetzen' })
  const news = page.getByText('Konten werden geprüft, dann wird gesendet …')
  await resume.click()
  await expect.element(news).toBeVisible()
  await screen.rerender(result('other'))
  await expect.element(resume).toBeVisible()
  // Checked once the button of the other post is visible, so the missing text isn't merely one
  // that has yet to be rendered.
  expect(news.elements()).toEqual([])
  await resume.click()
  await expect.element(news).toBeVisible()
  // Back on the first post its request is still open: the progress is shown again and the button
  // stays away, so it can't be resumed twice.
  await screen.rerender(result('one'))
  await expect.element(news).toBeVisible()
  expect(resume.elements()).toEqual([])
})

// The handle and login are what the post was sent with, left is what the brand still has, and
// goesTo is the profile expected in the request. The order that follows: a profile with the post's
// handle wins, even where its old login id now belongs to another (second.shop with tt-first goes
// to tt-second). Without one, the profile with the old login id is taken, then the one the brand
// names. If that is gone as well, as tt-first is when only second is left, the remaining profile
// gets the post.
test.each([
  { had: 'one account of two', handle: 'second.shop', goesTo: 'tt-second' },
  { had: 'an account that has left the brand', handle: 'gone.shop', goesTo: 'tt-first' },
  {
    had: 'an account that only the brand still names',
    handle: 'gone.shop',
    left: ['second'],
    goesTo: 'tt-second',
  },
  // "Use @first.shop" in the accounts gives a login to whoever has signed in there.
  {
    had: 'an account that was connected anew while its login went to another one',
    handle: 'second.shop',
    login: 'tt-first',
    goesTo: 'tt-second',
  },
  {
    had: 'an account whose login belongs to another one now',
    handle: 'gone.shop',
    login: 'tt-second',
    goesTo: 'tt-second',
  },
])(
  'what $had got is sent there again, or else to that of the brand',
  async ({ handle, login = 'tt-earlier', left = ['first', 'second'], goesTo }) => {
    const profiles = left.map((name) => ({
      id: `tt-${name}`,
      platform: 'tiktok',
      workspaceId: 'main',
      expectedHandle: `${name}.shop`,
    }))
    Object.assign(window, {
      vazuvedDesktop: {
        listAccountProfiles: async () => ({ profiles }),
        async inspectAccountProfile({ profileId }: { profileId: string }) {
          const profile = profiles.find(({ id }) => id === profileId)
          return { status: 'connected', profileId, handle: profile?.expectedHandle }
        },
      },
    })
    const asked = vi.fn()
    vi.spyOn(window, 'fetch').mockImplementation(async (path, init) => {
      if (String(path).endsWith('workspaces')) {
        // The brand names tt-first in every case, also where that profile is no longer listed.
        return Response.json({ workspaces: [{ id: 'main', channels: { tiktok: 'tt-first' } }] })
      }
      asked(JSON.parse(String(init?.body)).accountTargets.tiktok.profileId)
      // The refusal drops the wish. All cases share one key, since accounts are not part of it, so
      // a kept wish would carry over into the next case.
      return Response.json({ error: 'Später.' }, { status: 400 })
    })
    const accountTargets = { tiktok: { profileId: login, expectedHandle: handle } }
    const sent = { ...job, accountTargets }
    await render(<RepublishAction job={sent} channels={['tiktok']} blocked={false} onResult={vi.fn()} />)
    // Another account than the post's own is named before anything goes there.
    const name = goesTo.replace('tt-', '@')
    const note = page.getByText(`Der Beitrag geht an das jetzt verbundene Konto: TikTok ${name}.shop`)
    // Only gone.shop matches none of the listed handles, so only then does the post go to an
    // account other than its own.
    const isOther = handle === 'gone.shop'
    // Awaited before the click, as the account has to be named while its person can still decide
    // against it.
    if (isOther) await expect.element(note).toBeVisible()
    await page.getByRole('button').click()
    await expect.poll(() => asked.mock.calls).toEqual([[goesTo]])
    expect(note.elements()).toHaveLength(isOther ? 1 : 0)
  },
)

test('an account that was exchanged while the choice stands here is named before anything goes there', async () => {
  // The id is made from the handle, so an exchanged account differs in both.
  const profile = (handle: string) => ({
    id: `tt-${handle}`,
    platform: 'tiktok',
    workspaceId: 'main',
    expectedHandle: handle,
  })
  let profiles = [profile('old.shop')]
  // Does nothing until the component subscribes; from then on it is the component's own listener.
  let tell = (_news: { workspaceId: string }) => {}
  const listAccountProfiles = vi.fn(async () => ({ profiles }))
  const onAccountPreflight = (hear: typeof tell) => {
    tell = hear
    return () => {}
  }
  Object.assign(window, {
    vazuvedDesktop: { listAccountProfiles, onAccountPreflight, inspectAccountProfile: vi.fn() },
  })
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ workspaces: [] }))
  const accountTargets = { tiktok: { profileId: 'tt-old.shop', expectedHandle: 'old.shop' } }
  const sent = { ...job, accountTargets }
  await render(<RepublishAction job={sent} channels={['tiktok']} blocked={false} onResult={vi.fn()} />)
  // The first lookup has to see the old account. If the exchange came before it, the new name
  // would appear without the listener having done anything.
  await expect.poll(() => listAccountProfiles.mock.calls.length).toBeGreaterThan(0)
  profiles = [profile('new.shop')]
  // The listener ignores what the news says and looks the accounts up again, this time finding
  // new.shop.
  tell({ workspaceId: 'main' })
  await expect.element(page.getByText(/jetzt verbundene Konto: TikTok @new\.shop/)).toBeVisible()
})

/**
 * The part of a phone's request that the test below reads.
 */
interface PhoneRequest {
  republish: { input: Pick<ListedPublication, 'accountTargets'> }
  askedAt: number
}

// An undefined name means that the request names no account, as the post's own is still there.
// Where that has gone, the remaining profile is named.
test.each([
  { own: 'is still there', handle: 'first.shop', named: undefined },
  { own: 'has left the brand', handle: 'gone.shop', named: 'tt-first' },
])(
  'from a phone, too, a post whose account $own is sent again to the right one, or not at all once the phone slept',
  async ({ handle, named }) => {
    const profile = { id: 'tt-first', platform: 'tiktok', workspaceId: 'main', expectedHandle: 'first.shop' }
    const asked = vi.fn()
    /** A phone may sleep until its computer has answered. */
    let awakeAt = 0
    const publishPublication = Object.assign(vi.fn(), {
      __mobileAccessShim: true,
      async prepareAndPublishPublication({ republish, askedAt }: PhoneRequest) {
        // Notes the account, and whether the time of asking lies before the phone woke.
        asked(republish.input.accountTargets?.tiktok?.profileId, askedAt < awakeAt)
        throw new AppError('Später.')
      },
    })
    Object.assign(window, {
      vazuvedDesktop: {
        __mobileAccessShim: true,
        publishPublication,
        async listAccountProfiles() {
          // The delay sets the time of waking clearly after the click. A request stamped only
          // after the accounts were looked up would not be earlier than awakeAt, and its lateness
          // could not be noticed.
          await new Promise((resolve) => setTimeout(resolve, 20))
          awakeAt = Date.now()
          return { profiles: [profile] }
        },
        inspectAccountProfile: async () => ({
          status: 'connected',
          profileId: profile.id,
          handle: 'first.shop',
        }),
      },
    })
    vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ workspaces: [] }))
    // The failure below has no status, so the wish is kept. An id of its own gives each case its
    // own key, and the second doesn't take up the wish of the first.
    const sent = {
      ...job,
      id: handle,
      accountTargets: { tiktok: { profileId: 'tt-old', expectedHandle: handle } },
    }
    await render(<RepublishAction job={sent} channels={['tiktok']} blocked={false} onResult={vi.fn()} />)
    await page.getByRole('button').click()
    await expect.poll(() => asked.mock.calls).toEqual([[named, true]])
  },
)

// With no profile listed, the search for an account fails before the service is asked, and the
// error brings a button that leads to the accounts.
test('whoever lacks an account to send to again is led to the accounts, and may still choose another format', async () => {
  Object.assign(window, {
    vazuvedDesktop: { listAccountProfiles: async () => ({ profiles: [] }), inspectAccountProfile: vi.fn() },
  })
  // Each call gets a new Response, because a body can be read only once.
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ workspaces: [] }))
  const opened = vi.fn()
  // The listener removes itself after the first event, so it doesn't reach into later tests.
  window.addEventListener(OPEN_SETUP_EVENT, opened, { once: true })
  const live = { status: 'published', confirmation: 'explicit-success' }
  const sent = { ...job, channels: { instagram: live } }
  await render(<PostAgain job={sent} rows={resultRows(sent)} disabled={false} />)
  const again = page.getByRole('button', { name: /^Erneut senden/ })
  await again.click()
  await page.getByRole('button', { name: /^Instagram/ }).click()
  await page.getByRole('button', { name: 'Instagram erneut veröffentlichen' }).click()
  await page.getByRole('button', { name: 'Konten verwalten' }).click()
  expect(opened).toHaveBeenCalledOnce()
  // It would cover them.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await again.click()
  // Nothing had been asked under this wish, so it was dropped and the format is free. Had an
  // earlier try been pending, it would have been kept.
  await expect.element(page.getByRole('radio', { name: 'Reel' })).toBeEnabled()
})

test('whoever repeats a single channel reads that the others have their post from the attempt before, and that the slides were corrected since', async () => {
  const imageHashes = ['h']
  // The attempt before, p1, known only from the history. It has TikTok confirmed and no Instagram.
  const earlier = {
    ...job,
    imageHashes,
    channels: { tiktok: { status: 'published', confirmation: 'explicit-success' } },
  }
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [earlier] }))
  // This attempt has YouTube alone. TikTok and Instagram appear as channels that could still be
  // posted to, and the history decides what is said of them.
  const repeated = {
    ...job,
    id: 'p2',
    imageHashes,
    channels: {},
    youtube: { status: 'published', providerVideoId: 'v' },
    republishAvailableChannels: ['tiktok', 'instagram', 'youtube'],
    isEarlierVersion: true,
  } as unknown as ListedPublication
  await render(<PostAgain job={repeated} rows={resultRows(repeated)} disabled={false} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  await expect.element(page.getByRole('button', { name: 'TikTok Bestätigt' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Instagram Nicht in diesem Versuch' })).toBeVisible()
  await expect.element(page.getByText('Dieser Beitrag zeigt noch die frühere Version.')).toBeVisible()
})

test('where another post went in its place, nobody reads that nothing was sent', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [] }))
  // By its own states nothing left this attempt: two channels were blocked and the Short failed
  // before its upload. takenChannels must outweigh that for TikTok and YouTube, while Instagram
  // keeps its own reason.
  const stopped = {
    ...job,
    status: 'blocked',
    channels: { tiktok: { status: 'blocked' }, instagram: { status: 'blocked' } },
    youtube: { status: 'failed', failurePhase: 'before-upload' },
    // The corrected slides are on their way to YouTube, and may be on TikTok.
    takenChannels: ['tiktok', 'youtube'],
    isEarlierVersion: true,
  } as unknown as ListedPublication
  await render(<PostAgain job={stopped} rows={resultRows(stopped)} disabled={false} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  const choices = page.getByRole('list', { name: 'Kanäle für den neuen Versuch' }).getByRole('button')
  // textContent joins name and state without a space. The order is that of resultRows, with
  // YouTube last.
  await expect
    .poll(() => choices.elements().map(({ textContent }) => textContent))
    .toEqual([
      'TikTokSlides schon gepostet',
      'InstagramVor dem Senden gestoppt',
      'YouTube ShortSlides schon gepostet',
    ])
})

test('whoever sends a Short once more whose film they have changed since reads that it is the earlier one', async () => {
  // Only the film has changed, so the note belongs to the Short and not to the slides on TikTok.
  const post = { ...job, republishAvailableChannels: ['tiktok', 'youtube'], isEarlierFilm: true }
  const posted = {
    ...post,
    channels: { tiktok: { status: 'published', confirmation: 'explicit-success' } },
    youtube: { status: 'published', providerVideoId: 'v' },
  } as unknown as ListedPublication
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [posted] }))
  await render(<PostAgain job={posted} rows={resultRows(posted)} disabled={false} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  const note = page.getByText('Dieser Beitrag zeigt noch die frühere Version.')
  await page.getByRole('button', { name: /^TikTok/ }).click()
  // Waits until the choice has taken effect; only then does the missing note prove anything.
  await expect.element(page.getByRole('button', { name: /^TikTok/, pressed: true })).toBeVisible()
  expect(note.elements()).toEqual([])
  await page.getByRole('button', { name: /^YouTube/ }).click()
  await expect.element(note).toBeVisible()
})

// The post has no videoProject, so a reel would be made from its slides. The note depends on the
// format chosen now, not on the carousel that was posted.
test('whoever sends the pictures of a post once more as a reel reads that their own film is not in it', async () => {
  const post = { ...job, channels: { instagram: { status: 'published', confirmation: 'explicit-success' } } }
  const posted = { ...post, instagramMediaType: 'carousel' } as unknown as ListedPublication
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [posted] }))
  await render(<PostAgain job={posted} rows={resultRows(posted)} disabled={false} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  await page.getByRole('button', { name: /^Instagram/ }).click()
  const note = page.getByText(/nicht aus einem Film aus dem Video-Studio/)
  await expect.element(page.getByRole('radio', { name: 'Reel' })).toBeVisible()
  expect(note.elements()).toEqual([])
  await page.getByRole('radio', { name: 'Reel' }).click()
  await expect.element(note).toBeVisible()
})

test('while YouTube works on the Short of a post, its locked choice says what it waits for', async () => {
  // The Short has its video id but is still being processed, which locks TikTok too, although that
  // was published.
  const youtube = { status: 'processing', providerVideoId: 'v' }
  const sent = { ...job, youtubeEnabled: true, youtube } as ListedPublication
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ publications: [sent] }))
  await render(<PostAgain job={sent} rows={resultRows(sent)} disabled={false} />)
  await page.getByRole('button', { name: /^Erneut senden/ }).click()
  await expect.element(page.getByRole('button', { name: /^TikTok/ })).toBeDisabled()
  await expect.element(page.getByText(/läuft noch ein YouTube-Auftrag/)).toBeVisible()
})
