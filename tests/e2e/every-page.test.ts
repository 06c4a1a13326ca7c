import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { type DemoCopies, makeDemoCopies } from '../support/crawler/demo-copies.ts'
import { type OwnContent, readOwnContent } from '../support/crawler/own-content.ts'
import type { Control } from '../support/crawler/page/controls.ts'
import { ask } from '../support/crawler/page-program.ts'
import { press } from '../support/crawler/press.ts'
import { textFaults } from '../support/crawler/text-faults.ts'
import { storeUnclearPost } from '../support/crawler/troubles.ts'
import { leadTo, type Visit, visitPage } from '../support/crawler/visit.ts'
import { addDesktop } from '../support/desktop-in-page.ts'
import { makePost } from '../support/make-post.ts'
import { closeBrowser, newProfile } from '../support/open-page.ts'
import { isBarred, openComputer, PHONE_SCREEN, pairPhone } from '../support/phone-door.ts'
import type { RunningService } from '../support/start-service.ts'

let copies: DemoCopies
let own: OwnContent

beforeAll(async () => {
  copies = await makeDemoCopies()
  storeUnclearPost(copies.template)
  own = readOwnContent(copies.template)
})
afterAll(async () => {
  await closeBrowser()
  await copies.remove()
})

/** Each page, and how the names of the controls begin that lead to its dialogs. Its menus are found by themselves. */
const PAGES: Record<string, string[][]> = {
  workspace: [
    ['Search', 'Connect research browser'],
    ['Open assistant'],
    ['Activity'],
    ['Open Things I learned'],
    ['Open brand'],
    [
      ...['New slideshow', 'Start with a template', 'Close', 'Language for this post'],
      ...['What is your slideshow about?', 'Plan the storyboard', 'Adjust', 'Adjust'],
      ...['More for slide 2', 'Edit the image idea of slide 1', 'Approve and build'],
    ],
  ],
  discover: [
    ['Import or export', 'Import research'],
    // The page remembers where it was.
    ['Import or export', 'Creators', 'Show slideshows', 'Close', 'Back to Discover'],
    ['More actions', 'View'],
    // It opens once the service has answered, and may come over what is looked at next.
    ['Make my version', 'Image requests', 'Make my version', 'Plan the storyboard', 'Approve and build'],
  ],
  resources: [
    // What was saved opens at once.
    ['Save as template', 'What I stopped buying', 'Save as template', 'Delete template'],
    ['Things I learned too late'],
    ['Image collections', 'New collection', 'Collection name', 'Delete collection'],
    ['Image collections', 'Images from Pinterest'],
  ],
  library: [
    ['More draft actions', 'Move to trash', 'Move to trash', 'Trash', 'Delete for good'],
    ['Trash', 'Empty trash'],
  ],
  plan: [
    ['Schedule a post'],
    ['Edit'],
    // An automation keeps these times for itself.
    ['Next week', '18:00 Schedule'],
    [
      // What was typed is asked about.
      ...['Create automation', 'Your topics', 'Close', 'Discard'],
      ...['Create automation', 'Info: Topic source', 'Learn more', 'All guides', 'Close'],
      ...[
        'Your topics',
        '2Look',
        '3Review',
        'Start automation',
        'Active',
        'More actions for',
        'Create a draft now',
      ],
    ],
    ['More actions for', 'Delete'],
    ['Discard'],
    ['Reschedule'],
  ],
  results: [['Why water tastes better'], ['How this is calculated']],
  help: [['Your first slideshow']],
  'published-library': [
    ['Reconnect'],
    ['Check on platform', 'Send again'],
    ['More actions for', 'Move to trash', 'Move to trash', 'Trash 1', 'Remove permanently'],
  ],
  studio: [
    ['Open preview'],
    ['Publish…'],
    ['Crop'],
    // The heading's own buttons, and those beside the slide.
    ['Breakfast in under ten minutesHeading', 'Look', 'Choose color', 'Font: Classic', 'Color: #FFFFFF'],
    ['Text', 'Hook lab'],
    ['Image', 'Replace', 'Images from Pinterest'],
    ['Sticker'],
    ['Look', 'Background'],
    ['Layers'],
    ['More draft actions', 'Open drafts'],
    ['More draft actions', 'Post & design check'],
    ['More draft actions', 'Keyboard shortcuts'],
    ['Export', 'Create video', 'More', 'Export video'],
    ['Export', 'Create video', 'Keyboard shortcuts'],
    ['Add text', 'Edit slide 2', 'Edit slide 1', 'Restore version'],
  ],
  'settings?section=brand': [['Analyze']],
  'settings?section=accounts': [
    ['Connect channel'],
    ['Start'],
    ['More actions for YouTube', 'Remove channel'],
    ['More actions for Bluesky', 'Disconnect'],
    ['More actions for Instagram', 'Disconnect results'],
  ],
  'settings?section=mobile': [],
  'settings?section=ai': [['Choose models'], ['Use your own API key', 'Change', 'Remove']],
  'settings?section=about': [
    ['Open setup'],
    ['View tour'],
    ['New in 3.0'],
    ['Privacy'],
    ['Terms of use'],
    ['Open-source licenses'],
  ],
}

/** What only the desktop program offers, with its accounts of TikTok and Instagram. */
const PROGRAM_PAGES: Record<string, string[][]> = {
  workspace: [
    ['Loma Skin', 'New brand'],
    ['Loma Skin', 'Manage channels', 'Change name'],
  ],
  plan: [['Create automation', '3Review', 'Post automatically']],
  studio: [
    [
      ...['Breakfast in under ten minutesHeading', 'More actions', 'Publish…', 'Prepare a new post with'],
      ...['Deselect', 'Publish YouTube Short', 'Content, rights', 'Schedule'],
    ],
  ],
  'settings?section=accounts': [
    ['More actions for TikTok', 'Remove account'],
    ['More actions for TikTok', 'Create a new TikTok account'],
  ],
  'published-library': [['Check on platform', 'Link post']],
}

/** The same on a paired phone, in German. */
const PHONE_PAGES: Record<string, string[][]> = {
  workspace: [
    ['Marke wechseln', 'Neue Marke'],
    ['Marke wechseln', 'Kanäle verwalten', 'Name ändern'],
    ['Suchen'],
    ['Aktivität'],
    ['Neue Slideshow'],
    ['Things I learned too late öffnen'],
  ],
  discover: [
    ['Slideshow ansehen', 'Schließen'],
    ['Weitere Aktionen', 'Creator-Übersicht', 'Zurück zu Entdecken'],
    ['Eigene Version'],
  ],
  resources: [['Things I learned too late'], ['Bildsammlungen', 'Tea houses']],
  library: [['Weitere Entwurfsaktionen', 'In den Papierkorb'], ['Papierkorb']],
  plan: [['Beitrag planen'], ['Bearbeiten'], ['Neu planen']],
  results: [['Why water tastes better']],
  help: [['Erste Slideshow']],
  'published-library': [['Weitere Aktionen für', 'In den Papierkorb'], ['Details']],
  studio: [
    ['Vorschau öffnen'],
    ['Posten …', 'Neuen Beitrag mit'],
    ['Zuschneiden'],
    ['Text bearbeiten', 'Breakfast in under ten minutesÜber', 'Schrift: Klassisch', 'Farbe'],
    ['Bild bearbeiten'],
    ['Sticker bearbeiten'],
    ['Look bearbeiten', 'Hintergrund'],
    ['Ebenen bearbeiten'],
    ['Beitrag bearbeiten'],
  ],
  settings: [],
  'settings?section=brand': [['Analysieren']],
  'settings?section=accounts': [],
  'settings?section=mobile': [],
  'settings?section=ai': [],
  'settings?section=about': [['Tour ansehen'], ['Neu in 3.0'], ['Datenschutz'], ['Nutzungsbedingungen']],
}

/** What the brand's website says: there is no network here. */
const WEBSITE = { website: 'https://example.com', proposal: { name: 'Loma', colors: ['#d98b5f'] } }

/** One menu of each kind: the rows of a list have the same. */
function menusOf(controls: readonly Control[]): Control[] {
  const menus = controls.filter(({ opensMenu, scope }) => opensMenu && !scope.startsWith('shell'))
  return [...new Map(menus.map((menu) => [menu.shape, menu])).values()]
}

/** Waits for a control whose name begins like this, also in a menu that switches it off at first. */
async function findControl(visit: Visit, way: readonly string[], menu?: Control): Promise<Control> {
  const { page } = visit
  const name = way.at(-1)!
  let found: Control | undefined
  // What a menu switches off may wait for the service's next look at its automations, every half a minute. Opening it
  // again and again all that time took eight seconds of computing.
  const patience = menu ? { timeout: 90_000, interval: 3000 } : { timeout: 15_000 }
  await expect
    .poll(
      async () => {
        const controls = await ask(page, 'controls')
        const isInPage = ({ scope }: Control) => !scope.startsWith('shell')
        found =
          controls.find((control) => control.name === name && isInPage(control)) ??
          controls.find((control) => control.name.startsWith(name))
        if (found) return 'there'
        const { hash, heading, layers } = await ask(page, 'where')
        if (menu) {
          await page.keyboard.press('Escape')
          await press(visit, menu)
        } else if (way.length === 1 && layers.length > 0) {
          // On a busy machine, what the last way opened may show only after it was left.
          await page.keyboard.press('Escape')
        }
        return `not on ${[hash, heading, ...layers].join(', ')}`
      },
      { ...patience, message: way.join(' → ') },
    )
    .toBe('there')
  return found!
}

/** What the program does in pages of its own, none of which open here. */
function offerItsPages(): void {
  const names = ['linkPublicationPost', 'openTikTokSignup', 'openProtonMail', 'getAccountWarmup']
  const bridge = (window as unknown as { vazuvedDesktop: object }).vazuvedDesktop
  Object.assign(bridge, Object.fromEntries(names.map((name) => [name, async () => ({})])))
}

/** The slideshow that the editor opens with is on its way to a second account, where the program still looks for it. */
async function sendOpenSlideshow(service: RunningService): Promise<void> {
  const { drafts } = (await service.request('/api/state')).body
  const { id: draftId } = drafts.find(({ title }: Draft) => title === 'Breakfast in under ten minutes')
  const account = { profileId: 'second', expectedHandle: 'loma.evenings' }
  const accounts = { tiktok: account, instagram: account }
  const sent = { tiktok: 'sought', instagram: 'published' } as const
  await makePost(service, 'Breakfast once more', { draftId, accounts, sent })
}

interface Walk {
  ways: Record<string, string[][]>
  locale: 'en' | 'de'
  onPhone: boolean
  inProgram?: boolean
}

/** Whether the last press still brings something new: a dialog may wait for the service. */
async function showsMore({ page }: Visit): Promise<boolean> {
  for (const until = Date.now() + 8000; Date.now() < until; await ask(page, 'untilStill', 100, 300)) {
    if ((await ask(page, 'freshTexts')).length > 0) return true
  }
  return false
}

/** Presses one control after the other, and returns what is surely wrong on the way. */
async function faultsAlong(visit: Visit, way: readonly string[], locale: 'en' | 'de'): Promise<string[]> {
  const faults: string[] = []
  let menu: Control | undefined
  for (const [index, name] of way.entries()) {
    const control = await findControl(visit, way.slice(0, index + 1), menu)
    menu = control.opensMenu ? control : undefined
    const pressed = await press(visit, control)
    const isClosed = /^(Close|Schließen)$/.test(name)
    // A tap right after it, on what lay beside it, would be taken for its second one.
    if (isClosed) await pause(450)
    const fresh = pressed?.fresh ?? []
    faults.push(...visit.errors, ...textFaults(fresh, locale, own).map(({ text }) => text))
    faults.push(...visit.refused.filter((reply) => fresh.length === 0 || isBarred(reply)))
    const isDead = pressed?.isDead && control.kind === 'press' && !control.isChosen
    const shouldShow = isDead || (index === way.length - 1 && !isClosed)
    if (shouldShow && fresh.length === 0 && !(await showsMore(visit))) {
      return [...faults, `“${name}” opens nothing`]
    }
  }
  return faults
}

async function walk(
  routes: readonly string[],
  { ways, locale, onPhone, inProgram = false }: Walk,
): Promise<Record<string, string[]>> {
  const found: Record<string, string[]> = {}
  const service = await copies.start()
  const profile = await newProfile(onPhone ? PHONE_SCREEN : {})
  await profile.route('**/api/brand/analyze', (route) => route.fulfill({ json: WEBSITE }))
  let address = service.url
  if (onPhone) {
    await openComputer(await newProfile(), service)
    if (routes.includes('resources'))
      await service.request('/api/collections', { body: { name: 'Tea houses' } })
    address = (await pairPhone(profile, service)).url
  }
  if (inProgram) {
    await addDesktop(profile, service, { tiktok: 'published', instagram: 'published' })
    await profile.addInitScript(offerItsPages)
    if (routes.includes('studio')) await sendOpenSlideshow(service)
  }
  let last: Visit | undefined
  for (const route of routes) {
    const open = async (isKnown = onPhone || inProgram) => {
      // The computer's walk loads every page by its address, which takes longer than all the rest.
      if (isKnown && last && (await leadTo(last, route))) return last
      // A window remembers its page, so that each way begins in a new one.
      await last?.page.close()
      last = await visitPage(await profile.newPage(), address, { route, locale })
      return last
    }
    let visit = await open()
    const before = await ask(visit.page, 'where')
    const texts = textFaults(await ask(visit.page, 'texts'), locale, own).map(({ text }) => text)
    const faults = [...visit.errors, ...visit.refused, ...texts]
    if (faults.length > 0) found[route] = faults
    const menus = menusOf(await ask(visit.page, 'controls')).map(({ name }) => [name])
    for (const way of [...menus, ...(ways[route] ?? [])]) {
      const wrong = await faultsAlong(visit, way, locale)
      if (wrong.length > 0) found[`${route} → ${way.join(' → ')}`] = wrong
      await visit.page.keyboard.press('Escape')
      await ask(visit.page, 'untilStill', 150, 800)
      const now = await ask(visit.page, 'where')
      if (now.hash === before.hash && now.heading === before.heading && now.layers.length === 0) continue
      visit = await open(true)
    }
  }
  await service.stop()
  return found
}

test.each<Walk & { where: string }>([
  { where: 'the computer', ways: PAGES, locale: 'en', onPhone: false },
  { where: 'the desktop program', ways: PROGRAM_PAGES, locale: 'en', onPhone: false, inProgram: true },
  { where: 'a paired phone', ways: PHONE_PAGES, locale: 'de', onPhone: true },
])(
  'on $where, every page, dialog and menu opens without errors, raw values, another language or unexplained refusals',
  async (round) => {
    const routes = Object.keys(round.ways)
    // Each window reads the interface anew, which takes longer than the few pages of the program.
    const windows = round.inProgram ? 1 : 3
    const found = await Promise.all(
      Array.from({ length: windows }, (_, first) =>
        walk(
          routes.filter((_, index) => index % windows === first),
          round,
        ),
      ),
    )
    expect(Object.assign({}, ...found)).toEqual({})
  },
  600_000,
)

test.each([
  { text: 'Start', kinds: [] },
  { text: 'MIT License', kinds: [] },
  { text: 'Musterstraße 1 is where you find us', kinds: [] },
  { text: 'A slow Sunday by the water', kinds: [] },
  { text: 'FIVE CALM EVENING HABITS', kinds: [] },
  { text: 'ENOENT: no such file', kinds: ['raw'] },
  { text: 'Beitrag löschen', kinds: ['language'] },
  { text: 'Bitte noch einmal', kinds: ['language'] },
  { text: 'undefined of 3 posts', kinds: ['raw'] },
  { text: 'Saved {time} ago', kinds: ['raw'] },
  { text: 'publication-state-not-known', kinds: ['raw'] },
  { text: '2aa25108-410b-4eec-94c0-8d8a1549bf2a is gone', kinds: ['raw'] },
  { text: 'Local creation · 2aa25108-410b-4eec-94c0-8d8a1549bf2a', kinds: [] },
])('“$text” on an English page is judged rightly', ({ text, kinds }) => {
  expect(textFaults([text], 'en', own).map(({ kind }) => kind)).toEqual(kinds)
})
