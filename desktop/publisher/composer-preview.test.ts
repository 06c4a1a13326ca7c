import { BaseWindow, WebContentsView } from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import { createInstagram } from '../../tests/support/platforms/instagram.ts'
import { createTikTok } from '../../tests/support/platforms/tiktok.ts'
import { aReviewedRequest, openPublishingRoom, type PublishingRoom } from '../../tests/support/publishing.ts'
import { inspectAccount } from '../accounts/account-inspection.ts'
import { program } from '../standin/program.ts'
import { openAddress } from '../window/page-tools.ts'
import {
  type ComposerPreview,
  createPublicationPreviewController,
  type PreviewOptions,
} from './composer-preview.ts'

openStandin()

const tiktok = createTikTok()
// Its form stays as it is until all photos have arrived.
tiktok.treatment.uploadMs = 60_000
const instagram = createInstagram()
let platforms: PlatformPages
let signedIn = 'my.shop'
let room: PublishingRoom
let view: WebContentsView
let options: PreviewOptions
let preview: ComposerPreview
let isSeen = false

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com', 'www.instagram.com'], (host, path) => {
    const pages = host === 'www.tiktok.com' ? tiktok : instagram
    // Who is signed in has to show without any menu here.
    const page = pages.page(path, signedIn)
    return typeof page === 'string' && host === 'www.tiktok.com' ? page.replace(' hidden><a', '><a') : page
  })
  program.switches.push(...platforms.switches)
})
afterAll(() => platforms.close())

beforeEach(async () => {
  room = await openPublishingRoom()
  view = new WebContentsView({ webPreferences: { partition: 'persist:preview' } })
  const window = new BaseWindow({ width: 1200, height: 900 })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 1200, height: 900 })
  const readManifest = async (address: string, { body }: { body: string }) => {
    const id = address.split('/').at(-2) ?? ''
    try {
      return Response.json(await room.publisher.desktopManifest(id, JSON.parse(body)))
    } catch {
      return Response.json({}, { status: 400 })
    }
  }
  options = {
    views: new Map([
      ['tt-1', view],
      ['ig-1', view],
    ]),
    dataRoot: room.data,
    localOrigin: 'http://127.0.0.1:1',
    fetchImpl: readManifest as unknown as typeof fetch,
    load: ({ webContents }, address) => openAddress(webContents, address),
    setVisible() {},
    wasInFront: () => isSeen,
    async inspectAccount(target) {
      const platform = (target as { profileId: string }).profileId === 'tt-1' ? 'tiktok' : 'instagram'
      if (view.webContents.getURL() === '')
        await openAddress(view.webContents, `https://www.${platform}.com/`)
      const { status, ...found } = await inspectAccount(platform, view, 'my.shop')
      return { ...found, status, handle: found.handle ?? 'my.shop' }
    },
    resolveAccount: async ({ profileId }) => ({ id: String(profileId) }),
  }
  preview = createPublicationPreviewController(options)
})
afterEach(async () => {
  view.webContents?.close()
  await room.close()
})

async function prepare(platform: 'tiktok' | 'instagram', request: JsonRecord = {}) {
  const { id, reviewToken } = await room.publisher.prepare(await aReviewedRequest(request))
  const accountProfileId = platform === 'tiktok' ? 'tt-1' : 'ig-1'
  const asked = { publicationId: id, platform, reviewToken, accountProfileId }
  return { id, open: () => preview.preparePublication(asked) }
}

test('the composer is filled for its user, who alone may send; another post has to wait until it is left', async () => {
  await openAddress(view.webContents, 'https://www.tiktok.com/tiktokstudio/upload')
  const first = await prepare('tiktok')
  const answer = await first.open()
  expect(answer).toMatchObject({
    status: 'composer-open',
    detail: { titleFilled: true, reviewRequired: ['music', 'ai-disclosure', 'final-submit'] },
  })
  const read = () =>
    view.webContents.executeJavaScript(
      '[document.getElementById("photos").files.length, document.getElementById("title").value]',
    )
  expect(await read()).toEqual([2, 'Guten Kaffee erkennen'])
  expect(await first.open()).toEqual(answer)
  // It may have been posted by hand, which a later start of the program still has to ask about.
  const nextStart = createPublicationPreviewController(options)
  expect(await nextStart.preparedOn(first.id)).toEqual(['tiktok'])

  const second = await prepare('tiktok', { musicQuery: 'Jazz' })
  expect(await nextStart.preparedOn(second.id)).toEqual([])
  expect(await second.open()).toMatchObject({ detail: expect.stringContaining('bereits geöffnet') })
  await openAddress(view.webContents, 'https://www.tiktok.com/tiktokstudio/upload?again')
  expect(await second.open()).toMatchObject({ status: 'composer-open' })
  expect(tiktok.posts).toEqual([])
}, 60_000)

test('what a stopped run has left filled in may have been posted by hand once its person has found it in the account', async () => {
  preview.leaveBehind({ publicationId: 'stopped', platform: 'tiktok', view })
  expect([preview.isFilled(view), preview.foundOn('stopped')]).toEqual([true, []])
  isSeen = true
  // What they have posted there may still be uploading.
  expect([preview.isFilled(view), preview.foundOn('stopped')]).toEqual([true, ['tiktok']])
  expect(preview.foundOn('another')).toEqual([])
  // It is found on the platform after all.
  expect(preview.letGo('stopped', 'instagram')).toBe(false)
  expect([preview.letGo('stopped', 'tiktok'), preview.isFilled(view)]).toEqual([true, false])

  isSeen = false
  preview.leaveBehind({ publicationId: 'gone', platform: 'tiktok', view })
  await view.webContents.loadURL('about:blank')
  isSeen = true
  expect([preview.isFilled(view), preview.foundOn('gone')]).toEqual([false, []])
})

test('nothing is filled in for another account, without a review, or while the post is being sent', async () => {
  const publication = await room.publisher.prepare(await aReviewedRequest())
  const { id: publicationId, reviewToken } = publication
  const request = { publicationId, platform: 'tiktok', reviewToken, accountProfileId: 'tt-1' }
  const upload = 'https://www.tiktok.com/tiktokstudio/upload'
  const refusal = (change = {}) => preview.preparePublication({ ...request, ...change })
  expect(await refusal({ reviewToken: '' })).toMatchObject({
    detail: expect.stringContaining('unvollständig'),
  })
  signedIn = 'someone'
  await openAddress(view.webContents, upload)
  expect(await refusal()).toMatchObject({ detail: expect.stringContaining('(wrong-account)') })
  signedIn = 'my.shop'
  await openAddress(view.webContents, `${upload}?again`)
  room.claim(publication)
  expect(await refusal()).toMatchObject({ detail: expect.stringContaining('fehlgeschlagen (400)') })
}, 60_000)
