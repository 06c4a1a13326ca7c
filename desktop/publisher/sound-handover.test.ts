import { WebContentsView } from 'electron'
import { expect, test } from 'vitest'
import { HAS_SLEPT, refuseAfterSleep } from '../../src/models/publishing/asked-hours-ago.ts'
import { hurry, manifest, openChannelRoom, post, room } from '../../tests/support/channel-room.ts'
import { loadUntilDomReady } from '../window/page-tools.ts'
import type { ChannelRun } from './channel-run.ts'
import { makeDriver } from './driver/page-driver.ts'
import { withCancelCheck } from './driver/steps.ts'
import { findHandmadePost } from './read-back.ts'

openChannelRoom()

/** The person has the composer, because no sound could be chosen for them. */
function handOver(act: (view: WebContentsView) => unknown, limits: Partial<ChannelRun> = {}) {
  room.tiktok.treatment.isSilent = true
  const { receipt, phases, view } = post({
    musicHandoffTimeoutMs: 20_000,
    attention: () => void act(view),
    ...limits,
  })
  return { receipt, phases }
}

/** A real click, as only people make them. */
async function press({ webContents }: WebContentsView, element: string): Promise<void> {
  const code = `(() => { const { x, y, width, height } = ${element}.getBoundingClientRect(); return [x + width / 2, y + height / 2] })()`
  const [x, y] = await webContents.executeJavaScript(code)
  for (const type of ['mousePressed', 'mouseReleased']) {
    const click = { type, x, y, button: 'left', clickCount: 1 }
    await webContents.debugger.sendCommand('Input.dispatchMouseEvent', click)
  }
}

test('a sound that the person chooses is taken over, and the same upload goes on', async () => {
  const { receipt, phases } = handOver(async (view) => {
    await view.webContents.executeJavaScript('treatment.isSilent = false; pick(); 0')
    await expect
      .poll(() => view.webContents.executeJavaScript('document.querySelectorAll(".sound").length'))
      .toBe(4)
    await press(view, 'document.querySelectorAll(".sound button")[1]')
  })
  expect(await receipt).toMatchObject({ music: { title: 'Upbeat Acoustic Guitar', match: 'manual' } })
  expect(phases.join()).toContain('„Upbeat Acoustic Guitar“ übernommen')
  expect(room.tiktok.posts).toHaveLength(1)
}, 60_000)

test('who opens their computer hours later is not asked for a sound: nothing is sent by then', async () => {
  let askedAt = Date.now()
  const asks: string[] = []
  const run: Partial<ChannelRun> = {
    musicHandoffTimeoutMs: 5000,
    attention: () => asks.push('sound'),
    log: () => {
      askedAt = 0
    },
  }
  const receipt = withCancelCheck(
    () => refuseAfterSleep(askedAt),
    () => post(run).receipt,
  )
  await expect(receipt).rejects.toThrow(HAS_SLEPT)
  expect(asks).toEqual([])
}, 60_000)

test('a person who posts by hand instead has posted: nothing is sent after them', async () => {
  const { receipt } = handOver((view) => press(view, 'document.getElementById("post")'))
  const proof = await receipt
  expect(proof).toMatchObject({ signal: 'verified-post', music: { match: 'manual' } })
  expect(room.tiktok.posts).toHaveLength(1)
  expect(proof.url).toContain(room.tiktok.posts[0]?.id)
}, 60_000)

for (const shows of ['its notice', 'nothing of it yet']) {
  test(`who chooses a sound and posts by hand right after has posted, also where TikTok keeps its composer and shows ${shows}`, async () => {
    room.tiktok.treatment.afterPost = 'nothing'
    let page = async (_code: string): Promise<unknown> => undefined
    const attentionResolved = () => {
      if (shows !== 'its notice') return
      hurry()
      void page(`send(); at('post').ariaDisabled = 'true'
        at('layer').innerHTML = '<div role="dialog">Your post has been published</div>'; 0`)
    }
    const choose = async (view: WebContentsView) => {
      page = (code) => view.webContents.executeJavaScript(code)
      await page('treatment.isSilent = false; pick(); 0')
      await expect.poll(() => page('document.querySelectorAll(".sound").length')).toBe(4)
      await press(view, 'document.querySelectorAll(".sound button")[1]')
      if (shows === 'its notice') return
      await expect.poll(() => page('document.querySelectorAll(".sound").length')).toBe(0)
      await press(view, 'document.getElementById("post")')
    }
    const { receipt, phases } = handOver(choose, { attentionResolved, wasInFront: () => true })
    await expect(receipt).rejects.toMatchObject({ details: { composerLeft: true, composerOpen: true } })
    expect(phases.at(-1)).toContain('kein erneutes Senden')
    expect(room.tiktok.posts).toHaveLength(1)
  }, 60_000)
}

test('when the time for a sound is up, the account says whether anything was sent', async () => {
  // An account without any post proves nothing by an empty list.
  room.tiktok.page(`/fake/post?caption=old`, 'my.shop')
  Object.assign(room.tiktok.posts[0] ?? {}, { id: String(1_600_000_000n << 32n) })
  const short = { musicHandoffTimeoutMs: 1500 }
  await expect(handOver(() => {}, short).receipt).rejects.toThrow('Nichts wurde gesendet')
  const { receipt } = handOver(
    // In another window of theirs.
    () => room.tiktok.page(`/fake/post?${new URLSearchParams({ caption: manifest.caption })}`, 'my.shop'),
    short,
  )
  expect(await receipt).toMatchObject({ signal: 'verified-post' })
  expect(room.tiktok.posts).toHaveLength(2)
}, 60_000)

test.each([
  { where: 'the clock of this computer is ahead', before: 90_000n, made: 3600n },
  { where: 'the number of a planned post tells of its later time', before: -90_000n, made: 0n },
])(
  'a post made by hand is never taken for nothing where $where',
  async ({ before, made }) => {
    const { posts, page } = room.tiktok
    const postedAgo = (seconds: bigint) => {
      page(`/fake/post?${new URLSearchParams({ caption: manifest.caption })}`, 'my.shop')
      const post = posts.at(-1)
      if (post) post.id = String(BigInt(post.id) - (seconds << 32n))
    }
    postedAgo(before)
    const { receipt } = handOver(() => postedAgo(made), { musicHandoffTimeoutMs: 1500 })
    const outcome = await receipt.catch(String)
    expect(JSON.stringify(outcome)).toMatch(/vielleicht von Hand gepostet|verified-post/)
  },
  60_000,
)

test('a post made by hand is never taken for nothing while TikTok still looks at it, and links it nowhere', async () => {
  const { page } = room.tiktok
  const { caption } = manifest
  for (const text of ['old', caption]) page(`/fake/post?${new URLSearchParams({ caption: text })}`, 'my.shop')
  room.tiktok.page = (path, handle) =>
    `${page(path, handle)}`
      .replace('<div><div class="row"', '<div data-tt="PostTable_Container"><div class="row"')
      .replace(/<a href="[^"]*video[^"]*">/, '<a>')
  const view = new WebContentsView({ webPreferences: { partition: 'persist:tiktok' } })
  const driver = makeDriver(view, 'tiktok')
  const known = [`https://www.tiktok.com/@my.shop/photo/${room.tiktok.posts[0]?.id}`]
  const search = { account: 'my.shop', caption, createdAfter: Date.now() - 60_000, known }
  expect(await findHandmadePost({ view, driver, load: loadUntilDomReady }, search)).toEqual({
    state: 'unclear',
  })
  await driver.dispose()
  view.webContents.close()
}, 30_000)
