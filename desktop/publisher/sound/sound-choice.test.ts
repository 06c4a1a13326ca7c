import { WebContentsView } from 'electron'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PhotoManifest } from '../../../src/models/publishing/desktop-run.ts'
import { openStandin } from '../../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../../tests/support/platform-pages.ts'
import { createTikTok, type TikTokTreatment } from '../../../tests/support/platforms/tiktok.ts'
import { program } from '../../standin/program.ts'
import { loadUntilDomReady } from '../../window/page-tools.ts'
import type { MusicVariety } from '../channel-run.ts'
import { makeDriver } from '../driver/page-driver.ts'
import { URLS } from '../page/page-data.ts'
import { chooseTikTokMusic } from './sound-choice.ts'

openStandin()

const tiktok = createTikTok()
let platforms: PlatformPages

beforeAll(async () => {
  platforms = await startPlatformPages(['www.tiktok.com'], (_host, path) => tiktok.page(path, 'my.shop'))
  program.switches.push(...platforms.switches)
})
afterAll(() => platforms.close())

const timing = {
  searchTimeoutMs: 1500,
  suggestionAfterMs: 800,
  settleMs: 500,
  minSearchMs: 500,
  verifyMs: 1500,
}
const nativeOptions = { disclosureMode: 'label', instagramMusicOptional: true } as const

interface Case {
  name: string
  wishes?: Partial<PhotoManifest>
  variety?: MusicVariety
  picker?: TikTokTreatment['picker']
  sound: object
}

const cases: Case[] = [
  {
    name: 'the very sound of the original post comes first',
    wishes: {
      musicPreference: { sourceTrack: { trackId: 'Ambient-Strings', title: 'Ambient Strings' } } as never,
      nativeOptions: { ...nativeOptions, musicQuery: 'peaceful piano' },
    },
    sound: { match: 'source', title: 'Ambient Strings' },
  },
  {
    name: 'a sound that only has the same name is not the original one, so the wish counts',
    wishes: {
      musicPreference: { sourceTrack: { trackId: '7011', title: 'Ambient Strings' } } as never,
      nativeOptions: { ...nativeOptions, musicQuery: 'peaceful piano' },
    },
    sound: { match: 'default', title: 'Peaceful Piano' },
  },
  {
    name: 'without a search, a fitting one of the list is taken that the account has not just used',
    picker: 'list',
    variety: { recent: ['Upbeat Acoustic Guitar'], turn: 1 },
    sound: { match: 'recommended', title: expect.stringMatching(/^(?!Upbeat|Party)/) },
  },
]
for (const { name, wishes, variety, picker = 'plain', sound } of cases) {
  test(name, async () => {
    tiktok.treatment.picker = picker
    const view = new WebContentsView({ webPreferences: { partition: 'persist:sounds' } })
    view.setBounds({ x: 0, y: 0, width: 1200, height: 900 })
    await loadUntilDomReady(view, URLS.tiktok)
    await view.webContents.executeJavaScript('document.getElementById("editor").hidden = false; 0')
    const driver = makeDriver(view, 'tiktok')
    const manifest = { caption: 'Five things about good coffee', tiktokTitle: 'Good coffee', ...wishes }
    const options = { handoff: null, timing, variety: variety ?? null }
    expect(await chooseTikTokMusic(driver, manifest as PhotoManifest, options)).toMatchObject(sound)
    await driver.dispose()
    view.webContents.close()
  }, 60_000)
}
