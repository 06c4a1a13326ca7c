import { type WebContents, WebContentsView } from 'electron'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openStandin } from '../../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../../tests/support/platform-pages.ts'
import { program } from '../../standin/program.ts'
import type { PageCommands } from './page-commands.ts'
import { platformPageSource } from './page-source.ts'

openStandin()

let platforms: PlatformPages
let page: WebContents
let shown = ''

beforeAll(async () => {
  const hosts = ['www.tiktok.com', 'www.instagram.com']
  platforms = await startPlatformPages(hosts, () => shown)
  program.switches.push(...platforms.switches)
  page = new WebContentsView().webContents
})
afterAll(() => platforms.close())

async function ask(
  html: string,
  command: keyof PageCommands,
  request: object = {},
  address = 'www.tiktok.com/',
) {
  shown = html
  await page.loadURL(`https://${address}`)
  const call = `(${JSON.stringify(command)}, ${JSON.stringify(request)})`
  return page.executeJavaScript(`(window.ask = ${platformPageSource()})${call}`)
}

const toast = (text: string) => `<div role="alert">${text}</div>`
const dialog = (content: string) => `<div role="dialog">${content}</div>`
const control = '<input type="checkbox" role="switch" checked>'
const facebook = `<div>Facebook${control}</div>`
const before = {
  beforeLinks: ['https://www.tiktok.com/@my.shop/photo/1'],
  expectedCaption: 'Your post was published',
}
const own = '<a href="/@my.shop/photo/7400000000000000000">'

const answers: [name: string, html: string, command: keyof PageCommands, request: object, answer: unknown][] =
  [
    [
      'two controls with a label are none',
      '<button>Post</button><button>Post</button>',
      'click',
      { labels: ['Post'] },
      { clicked: false, count: 2 },
    ],
    [
      'a wrapper and what it wraps are one control',
      '<div role="button"><button>Post</button></div>',
      'click',
      { labels: ['Post'], probe: true },
      { count: 1 },
    ],
    [
      'a disabled control is none',
      '<button aria-disabled="true">Post</button>',
      'click',
      { labels: ['Post'] },
      { clicked: false, count: 0 },
    ],
    [
      'without a dialog nothing is in it',
      '<button>Share</button>',
      'click',
      { labels: ['Share'], dialog: true },
      { clicked: false, count: 0 },
    ],
    [
      'of two dialogs, the hidden one is not open',
      `<div hidden>${dialog('<button>Favorites</button>')}</div>${dialog('<button>Favorites</button>')}`,
      'click',
      { labels: ['Favorites'], dialog: true },
      { clicked: true },
    ],
    [
      'a caption of which the page has counted nothing is not there yet',
      '<div contenteditable="true">Tea</div><p>0/2,200</p>',
      'field',
      { selector: 'div' },
      { value: '' },
    ],
    [
      "a caption that its page has counted is there, whatever another field's counter says",
      '<div contenteditable="true">Tea</div><p>3/2,200</p><p>0/2,200</p>',
      'field',
      { selector: 'div' },
      { value: 'Tea' },
    ],
    [
      'counters that disagree count nothing',
      '<p>Photos (2)</p><p>Fotos (3)</p><p>Add up to 35 photos (35)</p>',
      'photo-count',
      {},
      { count: null, explicitCounts: [2, 3] },
    ],
    [
      'two switches for Facebook are too many',
      dialog(facebook + facebook),
      'instagram-sharing',
      { disable: true },
      { safe: false, reason: 'sharing-controls-not-unique' },
    ],
    [
      'the switch of one post is known beside any name',
      dialog(`<div>Facebook<p>Always Fresh</p>${control.replace('checked', '')}</div>`),
      'instagram-sharing',
      { disable: true },
      { safe: true },
    ],
    [
      'the switch for Facebook is known beside a profile that is called like the other place',
      dialog(`<div>Share to Facebook <p>Urban Threads</p>${control.replace('checked', '')}</div>`),
      'instagram-sharing',
      { disable: true },
      { safe: true },
    ],
    [
      'the AI label is no switch for Facebook in any wording, though the closed list beside it names that',
      dialog(`<div><div>KI-Kennzeichnung hinzufügen${control}</div>Teilen auf Facebook</div>`),
      'instagram-sharing',
      { disable: true },
      { safe: false, reason: 'sharing-controls-not-unique' },
    ],
    [
      'a dialog says that there is no music',
      dialog('Music is not available <button>Music</button>'),
      'music-availability',
      {},
      { stable: true, reason: 'explicit-unavailable' },
    ],
    [
      'an AI switch without a role is on where the preview says so',
      '<span>AI-generated content</span><i class="switch">o</i><p>Creator labeled as AI-generated</p>',
      'ai-control',
      {},
      { found: true, checked: true },
    ],
    [
      'a question is neither the composer nor a list to choose from',
      `${dialog('<button>Next</button>')}${dialog('<input><button>Use</button>')}${dialog('New terms <button>I agree</button>')}`,
      'question',
      {},
      { text: 'New terms I agree' },
    ],
    ['a captcha is a challenge', '<div id="captcha-box" hidden></div>', 'state', {}, { challenge: true }],
    [
      'a captcha that was passed is none',
      '<body class="captcha-disable-scroll">',
      'state',
      {},
      { challenge: false },
    ],
    [
      'the caption is no success notice',
      dialog('Your post was published <button>Post</button>'),
      'submit-receipt',
      before,
      { explicitSuccess: false },
    ],
    [
      'a success notice is one',
      toast('Deine Fotos wurden veröffentlicht'),
      'submit-receipt',
      before,
      { explicitSuccess: true },
    ],
    [
      'links count only when they are new and in a notice',
      `${own}a</a>${toast('<a href="/@my.shop/video/1">b</a> <a href="/@my.shop/video/2?x">c</a>')}`,
      'submit-receipt',
      before,
      { newLinks: [] },
    ],
    [
      'a failure beside progress is still in progress',
      toast('Upload failed. Uploading…'),
      'submit-receipt',
      before,
      { diagnostics: { failures: ['Upload failed. Uploading…'], inProgress: true } },
    ],
    ...[
      'Your reel could not be shared',
      'Try Again Later. We limit how often you can do certain things.',
      'Versuche es später noch einmal',
    ].map((text): (typeof answers)[number] => [
      `“${text}” is a failure`,
      toast(text),
      'submit-receipt',
      before,
      { explicitSuccess: false, diagnostics: { failures: [text] } },
    ]),
    [
      'a caption is found though the platform left out what nobody sees in it',
      '<p>Five breakfast ideas for busy mornings</p>',
      'tiktok-post-detail',
      { account: 'my.shop', caption: 'Five break\u00ADfast\u0000 ideas for\u200B busy mornings' },
      { captionMatched: true },
    ],
    ...(['tiktok-post-detail', 'instagram-post-detail'] as const).flatMap((command) =>
      [
        { end: 'apples', captionMatched: true },
        { end: 'pears', captionMatched: false },
      ].map(({ end, captionMatched }): (typeof answers)[number] => [
        `as a whole, another one that begins the same is no match: ${command}, ${end}`,
        '<p>Our shop has something new for you and your family, this week: apples #new</p>',
        command,
        {
          account: 'my.shop',
          caption: `Our shop has something new for you and your family, this week: ${end} #new`,
          isWhole: true,
        },
        { captionMatched },
      ]),
    ),
  ]
for (const [name, html, command, request, answer] of answers) {
  test(name, async () => {
    const given = await ask(html, command, request)
    expect(given).toMatchObject(answer as object)
  })
}

test('a notice that was there before the click proves nothing, the next one does, and stays known', async () => {
  await ask(toast('Your post was published'), 'install-submit-observer', {
    beforeLinks: [],
    expectedCaption: '',
  })
  const observe = () => page.executeJavaScript('ask("submit-observer", null)')
  expect(await observe()).toMatchObject({ latched: false })
  await page.executeJavaScript(
    `document.querySelector('[role="alert"]').textContent = 'Your video has been posted'; 0`,
  )
  await page.executeJavaScript(`document.querySelector('[role="alert"]').remove(); 0`)
  expect(await observe()).toMatchObject({ explicitSuccess: true, texts: ['Your video has been posted'] })
})

test('what shares all posts with Facebook is switched off where this one has no switch of its own', async () => {
  const always = (place: string) =>
    `<div>Automatisch auf ${place} teilen${control}<p>Teile immer auf ${place}.</p></div>`
  const lookLater = () =>
    page.executeJavaScript('ask("instagram-sharing", { disable: true, isComplete: true })')
  const states = () =>
    page.executeJavaScript(`[...document.querySelectorAll('input')].map(({ checked }) => checked)`)
  await ask(dialog(always('Threads') + always('Facebook')), 'instagram-sharing', { disable: true })
  // The post's own switch may still come.
  expect(await states()).toEqual([true, true])
  expect(await lookLater()).toEqual({ safe: false, switches: 2 })
  expect(await states()).toEqual([true, false])
  expect(await lookLater()).toMatchObject({ reason: 'no-facebook' })
})

test('each row of the studio speaks for its own post alone', async () => {
  const row = (id: number, caption: string, more: string) =>
    `<div><a href="/@my.shop/photo/${id}">${caption}</a><button>${more}</button></div>`
  const caption = 'Five things that you should know about good #Coffee'
  const html = `<div>${row(1, caption.replace('#Coffee', '#coffee'), 'Everyone')}${row(2, `${caption.slice(0, 40)}…`, 'Only me')}${row(3, 'Tea', 'Only you')}${row(4, 'Tee', 'Nur du')}${row(5, 'Milk', 'Followers')}</div>`
  const request = { account: '@My.Shop', expectedCaption: caption }
  const { rows } = await ask(html, 'tiktok-content', request, 'www.tiktok.com/tiktokstudio/content')
  expect(rows).toMatchObject([
    { id: '1', captionMatched: true, public: true },
    { id: '2', captionMatched: false, captionPrefixMatched: true, public: false },
    { id: '3', captionPrefixMatched: false, public: false },
    { id: '4', public: false },
    { id: '5', public: false },
  ])
  expect(await ask(html, 'tiktok-content', request)).toEqual({ ready: false, rows: [] })
})

test.each([
  { mark: '', underReview: false },
  { mark: '<span>Under review</span>', underReview: true },
  { mark: '<span>Inhalt wird geprüft</span>', underReview: true },
])('a caption that speaks of a review is none: marked "$mark"', async ({ mark, underReview }) => {
  const caption = 'Four teas under review #GreenTea'
  const html = `<div>${own}${caption.toLowerCase()}</a><button>Everyone</button>${mark}</div>`
  const request = { account: 'my.shop', expectedCaption: caption }
  const { rows } = await ask(html, 'tiktok-content', request, 'www.tiktok.com/tiktokstudio/content')
  expect(rows).toMatchObject([{ captionMatched: true, public: true, underReview }])
})

/** As TikTok builds it. Posts without a description have no link, nor have those that it still looks at. */
function studioTable(...rows: { text: string; privacy: string; mark?: string }[]): string {
  const inside = (names: string, content: string) =>
    names.split(' ').reduceRight((inner, name) => `<div data-tt="components_${name}">${inner}</div>`, content)
  const cells = rows.map(({ text, privacy, mark = 'Nov 15, 9:00 AM' }) =>
    inside(
      'PostTable_Absolute RowLayout_FlexRow',
      inside(
        'RowLayout_FlexRow_2 PostInfoCell_FlexRow PostInfoCell_FlexColumn',
        `${inside('PostInfoCell_Container', text)}<span>${mark}</span>`,
      ) + inside('RowLayout_FlexRow_4', `<button><div>${privacy}</div></button>`),
    ),
  )
  return inside('PostTable_Container PostTable_Container', cells.join(''))
}

test('a post speaks for itself alone where those beside it have no link', async () => {
  const html = studioTable(
    { text: 'Three teas', privacy: 'Only me', mark: 'Content under review' },
    { text: `${own}Two teas</a>`, privacy: 'Everyone' },
  )
  const request = { account: 'my.shop', expectedCaption: 'Two teas' }
  const { rows } = await ask(html, 'tiktok-content', request, 'www.tiktok.com/tiktokstudio/content?lang=en')
  expect(rows).toMatchObject([{ captionMatched: true, public: true, underReview: false }])
})
