/*
 * Checks what holds a post back, at four levels: the rows of the checklist, the button that counts
 * them, the single row for design findings and the limits of each channel. Most cases start from
 * one input that yields no row, change a few fields and compare the ids that come back. The
 * button's test feeds the rows of publishBlockers into publishButtonState, so it covers the two
 * together. Both tables become one test per entry.
 */
import { expect, test } from 'vitest'
import type { DesignCheckItem } from '../../models/design-check/design-check.ts'
import { designCheckBlockers } from '../../models/publishing/design-blockers.ts'
import { validateChannelPost } from './channel-validation.ts'
import {
  NOTHING_FURTHER,
  type PublishBlockersInput,
  publishBlockers,
  publishButtonState,
} from './publish-blockers.ts'

/**
 * Exactly 60 characters, the minimum that the labels name; captionIssue accepts a count equal to
 * its limit.
 */
const longText = 'x'.repeat(60)
/**
 * Must yield no row, or the extra row would turn up in the cases built on it. Both captions are
 * equal, so they count as one shared text. That musicReady is false has no effect while
 * videoRequired is false.
 */
const nothingMissing: PublishBlockersInput = {
  channels: ['tiktok', 'instagram'],
  youtube: false,
  title: 'Five quiet habits',
  captions: { tiktok: longText, instagram: longText },
  historyReady: true,
  historyError: false,
  queueBlockerMessage: '',
  native: true,
  nativePublishingAvailable: true,
  slideCount: 6,
  awaitsPicture: false,
  photoless: [],
  brand: 'Loma',
  copyGenerating: false,
  copyPending: false,
  copyTypedEarlier: false,
  accounts: [],
  further: NOTHING_FURTHER,
  withSlides: [],
  inTrash: [],
  unclear: [],
  earlierNames: {},
  youtubeAccount: { channelId: '', connected: false },
  videoRequired: false,
  hasVideoStudio: true,
  videoProblem: '',
  musicMissing: '',
  isFilmReordered: false,
  musicReady: false,
  confirmed: true,
  accountsConfirmed: false,
  retryReady: false,
  gateMessage: '',
}

/**
 * Three issues, not two: equal captions count as shared only if they aren't empty. Since their
 * count is 0, publishBlockers folds them into one 'copy' row.
 */
const noTexts = { title: '', captions: { tiktok: '', instagram: '' } }
/**
 * Changes are spread one level deep, so captions and further must be given whole. Rows stand in
 * the order in which publishBlockers adds them. 'Cheese', 'New cheese!' and 'Come by!' have 6, 11
 * and 8 characters: three issues, but none is empty, so only the first, the title, is shown. The
 * 2500 Cyrillic letters take 5000 bytes in UTF-8; their row is a mere warning, which is why the
 * gate's message still appears, whereas the blocker 'confirm' suppresses it.
 */
const cases: { what: string; changes: Partial<PublishBlockersInput>; rows: string[] }[] = [
  { what: 'nothing', changes: {}, rows: [] },
  { what: 'a short title', changes: { title: 'Five quiet' }, rows: ['title'] },
  { what: 'a title without a year', changes: { title: 'Five quiet habits of 2026' }, rows: ['title'] },
  {
    what: 'a description that begs for reach',
    changes: { captions: { tiktok: longText, instagram: `${longText} #fyp` } },
    rows: ['caption-instagram'],
  },
  {
    what: 'nothing, where advantages are wonderful, but that a miracle is shared',
    changes: {
      captions: {
        tiktok: 'Drei Vorteile für wunderschöne Haut, die du schon am ersten Morgen spürst.',
        instagram: 'Drei Ideen für deine Haut am Morgen. Teile dieses Wunder mit allen Freunden.',
      },
    },
    rows: ['caption-instagram'],
  },
  { what: 'a channel that has these slides', changes: { withSlides: ['tiktok'] }, rows: ['posted-tiktok'] },
  {
    what: 'a login that posted these slides under another name',
    changes: { earlierNames: { tiktok: 'loma' } },
    rows: ['renamed-tiktok'],
  },
  { what: 'photos that could not be made', changes: { photoless: [3, 5] }, rows: ['photos'] },
  { what: 'all texts', changes: noTexts, rows: ['copy'] },
  {
    what: 'a few words more, in the one text for both',
    changes: { captions: { tiktok: 'New cheese!', instagram: 'New cheese!' } },
    rows: ['caption-tiktok'],
  },
  {
    what: 'longer texts, the title first',
    changes: { title: 'Cheese', captions: { tiktok: 'New cheese!', instagram: 'Come by!' } },
    rows: ['title'],
  },
  {
    what: 'texts that Instagram alone needs not',
    changes: { ...noTexts, channels: ['instagram'] },
    rows: ['caption-instagram'],
  },
  { what: 'slides beyond what Instagram takes', changes: { slideCount: 21 }, rows: ['slides-instagram'] },
  {
    what: 'a sign-in',
    changes: { accounts: [{ channel: 'tiktok', state: 'signin', profileId: 'a' }] },
    rows: ['account-tiktok'],
  },
  {
    what: 'the account of another channel',
    changes: { accounts: [{ channel: 'youtube', state: 'signin' }] },
    rows: [],
  },
  { what: 'any channel', changes: { channels: [] }, rows: ['channel'] },
  {
    what: 'nothing, where further channels are all that is chosen',
    changes: { channels: [], further: { ...NOTHING_FURTHER, names: 'Bluesky', unsent: 'Bluesky' } },
    rows: [],
  },
  {
    what: 'the further channels that the post would leave behind',
    changes: { further: { ...NOTHING_FURTHER, names: 'Bluesky, LinkedIn', unsent: 'LinkedIn' } },
    rows: ['further'],
  },
  { what: 'a YouTube channel', changes: { youtube: true }, rows: ['account-youtube'] },
  {
    what: 'the end of a description that is too long for YouTube alone, and a reason only the gate knows',
    changes: {
      youtube: true,
      youtubeAccount: { channelId: 'UC1', connected: true },
      captions: { tiktok: 'я'.repeat(2500), instagram: longText },
      gateMessage: 'Warte',
    },
    rows: ['youtube-description', 'gate'],
  },
  { what: 'a reason only the gate knows', changes: { gateMessage: 'Warte' }, rows: ['gate'] },
  {
    what: 'a reason that a row explains',
    changes: { gateMessage: 'Warte', confirmed: false },
    rows: ['confirm'],
  },
]
for (const { what, changes, rows } of cases) {
  test(`missing: ${what}`, () => {
    // Compares the whole list, so a surplus row or another order fails too; labels, tones and
    // fixes aren't looked at here.
    expect(publishBlockers({ ...nothingMissing, ...changes }).map(({ id }) => id)).toEqual(rows)
  })
}

test('whoever posts on one channel alone is offered to leave the others out, not only to connect them', () => {
  // TikTok comes first in accounts, so its row is the first one, whatever state Instagram has.
  const wayPast = (instagram: 'ready' | 'disconnected') => {
    const accounts = [
      { channel: 'tiktok', state: 'disconnected' } as const,
      { channel: 'instagram', state: instagram },
    ]
    return publishBlockers({ ...nothingMissing, accounts })[0]?.secondary
  }
  expect(wayPast('ready')).toMatchObject({ kind: 'deselect', channel: 'tiktok' })
  // Without a ready account among the chosen channels, leaving one out would not help, so
  // secondary is null. A missing row would give undefined and fail.
  expect(wayPast('disconnected')).toBeNull()
})

test('whoever deleted a post and put its entry into the trash is told how its slides can go out again', () => {
  // The row comes from withSlides; inTrash only changes its wording.
  const row = (inTrash: string[]) =>
    publishBlockers({ ...nothingMissing, withSlides: ['tiktok'], inTrash })[0]?.label
  expect(row(['tiktok'])).toContain('Papierkorb')
  expect(row([])).not.toContain('Papierkorb')
})

test('the button counts what is open, then says what it waits for', () => {
  // The flags are set so that none of the button's early returns applies and the items alone
  // decide.
  const label = (changes: Partial<PublishBlockersInput>) =>
    publishButtonState({
      busy: false,
      blocked: false,
      items: publishBlockers({ ...nothingMissing, ...changes }),
      historyReady: true,
      historyError: false,
      queueBlocked: false,
      channelNames: ['TikTok', 'Instagram'],
    }).label
  // Two blockers, 'copy' and 'confirm'. The placeholder stays in the label because the number
  // travels separately in values.
  expect(label({ ...noTexts, confirmed: false })).toBe('Noch {count} Punkte offen')
  // A pending copy gives a waiting row, which isn't counted as a blocker; the button borrows its
  // label.
  expect(label({ ...noTexts, copyPending: true })).toBe('Texte werden automatisch erstellt …')
  expect(label({})).toBe('Auf {count} Kanälen posten')
})

test('design findings make one line: the gravest slide first, repairs for all that can be repaired', () => {
  // slideIndex counts from 0 and slide from 1. The cast allows leaving out the other fields of a
  // finding.
  const finding = (slideIndex: number, severity: string, rule: string) =>
    ({
      id: `design:${rule}`,
      slideIndex,
      slide: slideIndex + 1,
      severity,
      rule,
      label: rule,
    }) as DesignCheckItem
  // The error is second in the input, so its place at the front of the result can't come from the
  // input order.
  const [row] = designCheckBlockers([
    finding(4, 'warning', 'overlap'),
    finding(1, 'error', 'placeholder'),
    finding(4, 'warning', 'tiny-text'),
  ])
  // Slide 5 has two findings but is listed once in slides. The fix names rules, without the
  // 'design:' prefix of the ids, and leaves out 'placeholder'; that slide is opened by secondary
  // instead.
  expect(row).toMatchObject({
    slides: [2, 5],
    issues: [{ slide: 2 }, { slide: 5 }, { slide: 5 }],
    fix: { kind: 'design-autofix', issueIds: ['overlap', 'tiny-text'], slideIndexes: [4] },
    secondary: { kind: 'open-slide', slideIndex: 1 },
  })
})

/**
 * The Bluesky captions separate two limits. 301 times 'é' is one character too many at only 602
 * bytes. The family emoji is one visible character of 25 bytes, so 200 of them stay within the
 * character limit but reach 5000 bytes.
 */
const posts: { post: Parameters<typeof validateChannelPost>[0]; issues: string[] }[] = [
  { post: { channel: 'bluesky', slideCount: 5 }, issues: ['slides-max'] },
  { post: { channel: 'bluesky', slideCount: 4, caption: 'é'.repeat(301) }, issues: ['caption-max'] },
  { post: { channel: 'bluesky', slideCount: 4, caption: '👨‍👩‍👧‍👦'.repeat(200) }, issues: ['caption-bytes'] },
  { post: { channel: 'pinterest', format: 'pin', slideCount: 10 }, issues: [] },
  { post: { channel: 'pinterest', format: 'carousel', slideCount: 6 }, issues: ['slides-max'] },
  { post: { channel: 'youtube', videoSeconds: 181 }, issues: ['video-length'] },
  { post: { channel: 'instagram', format: 'reel', slideCount: 30 }, issues: [] },
  { post: { channel: 'instagram', slideCount: 5, caption: '#a #b #c #d #e #f' }, issues: ['hashtags-max'] },
  { post: { channel: 'tiktok', slideCount: 5, caption: '#a #b #c #d #e #f' }, issues: [] },
]
for (const { post, issues } of posts) {
  // Cut to 70 characters, since the long captions would otherwise fill the test's name.
  test(`${JSON.stringify(post).slice(0, 70)}: ${issues.join() || 'fits'}`, () => {
    expect(validateChannelPost(post).issues.map(({ code }) => code)).toEqual(issues)
  })
}
