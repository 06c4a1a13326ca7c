import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../../src/models/bridge/desktop-bridge.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { AccountTarget, Publication } from '../../src/models/publishing/publication-types.ts'
import { type AccountPages, startAccountPages } from '../support/account-pages.ts'
import { createInstagram } from '../support/platforms/instagram.ts'
import { createTikTok } from '../support/platforms/tiktok.ts'
import { aReviewedRequest, aSlidePicture } from '../support/publishing.ts'
import { type RunningProgram, startProgram } from '../support/start-program.ts'

const tiktok = createTikTok()
const instagram = createInstagram()
let platforms: AccountPages
let program: RunningProgram

const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 120_000, interval: 250 })

/** What the interface asks of the program. */
function call<Name extends keyof DesktopBridge>(
  name: Name,
  ...args: unknown[]
): Promise<Awaited<ReturnType<DesktopBridge[Name]>>> {
  return program.atDesk(
    ({ pageAt }, text) => pageAt((address) => address.startsWith('http:'))?.executeJavaScript(text),
    `vazuvedDesktop.${name}(...${JSON.stringify(args)})`,
  ) as never
}

async function ask<Answer>(path: string, body?: object): Promise<Answer> {
  const origin = `http://127.0.0.1:${program.port}`
  const reply = await fetch(origin + path, {
    method: body ? 'POST' : 'GET',
    headers: { origin, 'content-type': 'application/json' },
    ...(body ? { body: JSON.stringify(body) } : {}),
  })
  const answer = await reply.json()
  if (!reply.ok) throw new Error(answer.error)
  return answer
}

const accountTargets: Record<string, AccountTarget> = {}

async function connect(platform: 'tiktok' | 'instagram'): Promise<void> {
  const { id: profileId } = await call('addAccountProfile', { workspaceId: 'main', platform })
  await call('openAccountProfile', { profileId, workspaceId: 'main' })
  await program.atDesk(
    ({ pageAt }, origin) =>
      pageAt((address) => address.startsWith(origin))?.loadURL(`${origin}/?handle=my.shop`),
    `https://www.${platform}.com`,
  )
  await call('adoptAccountProfile', { profileId, workspaceId: 'main', handle: 'my.shop' })
  await call('closeBrowser')
  accountTargets[platform] = { profileId, expectedHandle: 'my.shop' }
}

beforeAll(async () => {
  platforms = await startAccountPages((host, path, handle) =>
    (host === 'www.tiktok.com' ? tiktok : instagram).page(path, handle),
  )
  program = await startProgram({ switches: platforms.switches })
  await program.opened()
  await connect('tiktok')
  await connect('instagram')
})
afterAll(async () => {
  await program.end()
  platforms.close()
})

/** A slideshow with pictures that no other test has sent. */
async function review(first: number, channels: string[]): Promise<Publication> {
  const slides = [
    { title: 'Riech daran', body: 'Frischer Kaffee duftet.' },
    { title: 'Schau ihn an', body: '' },
  ]
  const draft = await ask<{ id: string }>('/api/drafts', {
    title: `Kaffee ${first}`,
    brand: 'Mein Laden',
    slides,
  })
  const request = await aReviewedRequest({
    draftId: draft.id,
    channels,
    accountTargets: Object.fromEntries(channels.map((channel) => [channel, accountTargets[channel]])),
    images: [await aSlidePicture(first), await aSlidePicture(first + 1)],
    instagramMusicOptional: true,
  })
  return ask('/api/publications', request)
}

const publish = ({ id, reviewToken, accountTargets: targets }: Publication) =>
  call('publishPublication', {
    publicationId: id,
    workspaceId: 'main',
    reviewToken,
    confirm: CONFIRMATIONS.publish,
    accountTargets: targets,
  })

async function stored({ id }: Publication): Promise<Publication | undefined> {
  const { publications } = await ask<{ publications: Publication[] }>('/api/publications')
  return publications.find((publication) => publication.id === id)
}

test('a reviewed slideshow reaches both accounts while its user goes on working, and each post has its address', async () => {
  const publication = await review(10, ['tiktok', 'instagram'])
  // It finds its account by who it is.
  await call('removeAccountProfile', { profileId: accountTargets.tiktok?.profileId ?? '' })
  await connect('tiktok')
  expect(await publish(publication)).toMatchObject({ status: 'publishing' })
  expect(await call('getState')).toMatchObject({ browserVisible: false })
  await call('openBrowser')
  await eventually(async () => (await stored(publication))?.status).toBe('published')
  const [post] = tiktok.posts
  expect(await stored(publication)).toMatchObject({
    channels: {
      tiktok: { status: 'published', url: `https://www.tiktok.com/@my.shop/video/${post?.id}` },
      instagram: { status: 'published' },
    },
  })
  expect([tiktok.posts.length, instagram.posts.length]).toEqual([1, 1])
  await expect.poll(() => call('isPublicationActive')).toBe(false)
  expect(await call('getState')).toMatchObject({ browserVisible: true, surface: 'research' })
  await call('closeBrowser')
}, 180_000)

/** Presses what a person would find by its words. */
const press = (words: string) =>
  eventually(() =>
    program.atDesk(
      ({ pageAt }, text) =>
        pageAt((address) => address.startsWith('http:'))?.executeJavaScript(
          `(() => {
            const found = [...document.querySelectorAll('button:enabled, input[type="checkbox"]')].filter((element) =>
              (element.labels?.[0] ?? element).innerText.trim().startsWith(${JSON.stringify(text)}))
            found.at(-1)?.click()
            return found.length > 0
          })()`,
          true,
        ),
      words,
    ),
  ).toBe(true)

const readPage = () =>
  program.atDesk(({ pageAt }) =>
    pageAt((address) => address.startsWith('http:'))?.executeJavaScript('document.body.innerText'),
  )

test('from the button in the editor, a slideshow goes out with its own texts', async () => {
  instagram.treatment.hasMusic = true
  const slides = ['Smell it', 'Look at it', 'Taste it'].map((title) => ({
    title,
    body: 'Fresh coffee tells.',
  }))
  const { id } = await ask<{ id: string }>('/api/drafts', { title: 'Good coffee', brand: 'My shop', slides })
  await press('Skip setup')
  await press('Good coffee')
  await press('Publish…')
  // Whoever agrees has read the texts, and they are still being written.
  await eventually(readPage).toMatch(/Written from your slides[\s\S]*1 thing left/)
  await press('Content, rights and accounts checked')
  await press('Send now')
  const sent = async () => {
    const { publications } = await ask<{ publications: Publication[] }>('/api/publications')
    return publications.find(({ draftId }) => draftId === id)
  }
  await eventually(async () => (await sent())?.status).toBe('published')
  expect(tiktok.posts.at(-1)).toMatchObject({ photos: 3, caption: expect.stringContaining('Smell it') })
  expect((await sent())?.channels.tiktok?.url).toContain(tiktok.posts.at(-1)?.id)
}, 180_000)

test('the numbers of an account that was just connected are there at the first “Refresh”', async () => {
  const numbers = { date: 'Dec 25, 8:59 AM', views: '7.7K', likes: '34', comments: '2' }
  for (const post of tiktok.posts) Object.assign(post, { numbers })
  await press('Results')
  // Nothing is left to connect.
  await eventually(readPage).toMatch(/No numbers yet[\s\S]*Sync all/)
  await press('Refresh')
  await eventually(readPage).toMatch(/Views[\s\S]*7\.7K/)
}, 180_000)

test('killed right after the last click, the program never sends again, and the post can be linked', async () => {
  tiktok.treatment.afterPost = 'nothing'
  const before = tiktok.posts.length
  const publication = await review(20, ['tiktok'])
  await publish(publication)
  await eventually(() => tiktok.posts.length).toBe(before + 1)
  await program.quit('SIGKILL')

  program = await startProgram({ after: program, switches: platforms.switches })
  await program.opened()
  await eventually(async () => (await stored(publication))?.channels.tiktok?.status).toBe('uncertain')
  expect(await publish(publication)).toMatchObject({ status: 'refused' })
  const { posts } = await call('publicationRecentPosts', {
    publicationId: publication.id,
    workspaceId: 'main',
    platform: 'tiktok',
  })
  const link = { publicationId: publication.id, workspaceId: 'main', platform: 'tiktok', source: 'recent' }
  expect(await call('linkPublicationPost', { ...link, url: posts[1]?.url })).toMatchObject({ linked: false })
  expect(await call('linkPublicationPost', { ...link, url: posts[0]?.url })).toMatchObject({ linked: true })
  expect(await stored(publication)).toMatchObject({ status: 'published' })
  expect(tiktok.posts).toHaveLength(before + 1)
}, 180_000)
