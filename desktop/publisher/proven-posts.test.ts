import { WebContentsView } from 'electron'
import { expect, test } from 'vitest'
import { hurry, openChannelRoom, post, room, signIn } from '../../tests/support/channel-room.ts'
import { loadUntilDomReady } from '../window/page-tools.ts'
import { makeDriver } from './driver/page-driver.ts'
import { listEarlierPosts } from './read-back.ts'

openChannelRoom()

type SignIn = [name: string, account: string, isNameless: boolean, ends: string | undefined]
const signIns: SignIn[] = [
  ['another account', 'kiln', false, 'Zielkonto nicht bestätigt'],
  ['the same account anew', 'my.shop', false, undefined],
  ['somebody whom no page names', 'my.shop', true, undefined],
  ['nobody', '', false, 'Anmeldung'],
]
for (const platform of ['tiktok', 'instagram'] as const) {
  for (const [name, account, isNameless, ends] of signIns) {
    test(`${name} is signed in on ${platform} while the composer is open: ${ends ? 'nothing is sent' : 'the post goes out'}`, async () => {
      room.isNameless = isNameless
      await signIn(platform, 'my.shop')
      const { receipt } = post({
        platform,
        async progress(_status, phase) {
          if (phase.includes('Beschreibung wird eingefügt')) await signIn(platform, account)
        },
      })
      if (ends) await expect(receipt).rejects.toThrow(ends)
      else await receipt
      expect(room[platform].posts).toHaveLength(ends ? 0 : 1)
    }, 60_000)
  }
}

for (const [platform, works, fails] of [
  ['tiktok', { afterPost: 'content' }, { afterPost: 'lost' }],
  ['instagram', { afterShare: 'notice' }, { afterShare: 'lost' }],
] as const) {
  test(`a post that never reached ${platform} isn't proven by those right before it`, async () => {
    Object.assign(room[platform].treatment, works)
    const addresses = [await post({ platform }).receipt, await post({ platform }).receipt].map(
      ({ url }) => url,
    )
    expect(addresses[0] && addresses[0] === addresses[1]).toBeFalsy()
    Object.assign(room[platform].treatment, fails)
    await expect(post({ platform }, { receiptTimeoutMs: 4000 }).receipt).rejects.toThrow()
    expect(room[platform].posts).toHaveLength(2)
  }, 90_000)
}

const ownHands = [
  ['tiktok', 'Upload aller', 'post'],
  ['instagram', 'Musik wird ausgewählt', 'share'],
] as const
for (const [platform, moment, button] of ownHands) {
  test(`whoever watches ${platform} and presses its last button themselves has posted, once`, async () => {
    room.instagram.treatment.sharesForMs = 4000
    const { receipt, view } = post({
      platform,
      wasInFront: () => true,
      async progress(_status, phase) {
        if (phase.includes(moment)) {
          hurry()
          await view.webContents.executeJavaScript(`document.getElementById('${button}').click()`)
        }
      },
    })
    expect(await receipt).toMatchObject({ confirmed: true, signal: 'verified-post' })
    expect(room[platform].posts).toHaveLength(1)
  }, 60_000)
}

const beginners: [who: string, platform: 'tiktok' | 'instagram', posts: number][] = [
  ['has never posted on TikTok', 'tiktok', 0],
  ['has never posted on a German Instagram', 'instagram', 0],
  ['has posts there, and no reel', 'instagram', 1],
]
for (const [who, platform, count] of beginners) {
  test(`whoever ${who} is known to have nothing else that their next post could be`, async () => {
    room.instagram.treatment.isGerman = true
    if (count) room.instagram.page('/fake/post?caption=old', 'my.shop')
    const view = new WebContentsView({ webPreferences: { partition: `persist:${platform}` } })
    const driver = makeDriver(view, platform)
    hurry()
    const search = { account: 'my.shop', isReel: platform === 'instagram', timeoutMs: 500 }
    expect(await listEarlierPosts({ view, driver, load: loadUntilDomReady }, search)).toHaveLength(count)
    await driver.dispose()
    view.webContents.close()
  }, 30_000)
}
