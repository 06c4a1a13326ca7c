import { expect, test } from 'vitest'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import { PICTURES_GONE } from '../../../src/models/publishing/publication-issues.ts'
import { FILM_PROBLEMS } from '../../../src/models/video/film-problems.ts'
import { KeychainError } from '../../core/secure-credentials.ts'
import { instagram } from './instagram.ts'
import { channelIssue } from './registry.ts'
import { tiktok } from './tiktok.ts'
import { youtube } from './youtube.ts'

const onTikTok = 'https://www.tiktok.com'
const onInstagram = 'https://www.instagram.com'

const postAddresses = [
  [tiktok, `${onTikTok}/@my.shop/photo/7300000000000000000`, true],
  [tiktok, `${onTikTok}/@my.shop/video/7300000000000000000/`, true],
  [tiktok, `${onTikTok}/@other/photo/7300000000000000000`, false],
  [tiktok, `${onTikTok}/@myxshop/photo/7300000000000000000`, false],
  [tiktok, `${onTikTok}/@my.shop`, false],
  [tiktok, `${onTikTok}/@my.shop/photo/7300000000000000000?lang=de`, false],
  [tiktok, 'https://tiktok.com/@my.shop/photo/7300000000000000000', false],
  [instagram, `${onInstagram}/p/Cx_1-a/`, true],
  [instagram, `${onInstagram}/reel/Cx_1-a`, true],
  [instagram, 'http://www.instagram.com/p/Cx_1-a/', false],
  [instagram, `${onInstagram}/my.shop/`, false],
  [youtube, 'https://www.youtube.com/shorts/a-B_1', true],
  [youtube, 'https://www.youtube.com/shorts/a-B_1/', false],
] as const
for (const [channel, address, counts] of postAddresses) {
  test(`${channel.label}: ${address} ${counts ? 'is' : 'is not'} a post of the account`, () => {
    expect(channel.postUrl(address, '@My.Shop')).toBe(counts ? address : null)
  })
}

test('a TikTok post needs the account it belongs to', () => {
  expect(tiktok.postUrl(`${onTikTok}/@my.shop/photo/1`, '')).toBeNull()
})

const pastedLinks = [
  [instagram, 'https://instagram.com/my.shop/p/Cx1/?igsh=abc#top', `${onInstagram}/p/Cx1/`],
  [tiktok, ' https://m.tiktok.com/@my.shop/photo/12/?_r=1 ', `${onTikTok}/@my.shop/photo/12`],
  [tiktok, 'https://vm.tiktok.com/ZM1/', null],
  [instagram, 'http://instagram.com/p/Cx1/', null],
] as const
for (const [channel, link, address] of pastedLinks) {
  test(`the pasted link ${link} leads to ${address}`, () => {
    expect(channel.pastedUrl?.(link, 'my.shop')).toBe(address)
  })
}

const leftDuringMusic =
  'TikTok-Upload-Seite wurde während der manuellen Soundauswahl verlassen. Kein automatischer Neuversuch.'
const noFinalButton =
  'Der abschließende Veröffentlichungs-Button ist nicht eindeutig bereit. Es wird nichts gesendet.'
const openQuestion = 'Auf der Seite ist eine Frage offen: „Agree to our terms I agree“'
const noFacebookSwitch =
  'Der Facebook-Zusatzkanal ist nicht eindeutig ausgeschaltet. Deine Threads-Einstellung bleibt unverändert.'
const tenSlides = 'Nicht alle Instagram-Slides sind in der Vorschau erreichbar.'
const otherLanguage = 'Der Instagram-Post-Composer ist nicht eindeutig verfügbar.'
const noPhotoUpload = 'Die Plattform bietet keine eindeutige Foto-Dateiauswahl an.'
const onlyForItsOwner =
  'TikTok hat den Beitrag angenommen; Sichtbarkeit: Only me. Bestehenden Beitrag prüfen, nicht erneut senden: https://www.tiktok.com/@my.shop/photo/1'
const issues = [
  ['instagram', { status: 'blocked', error: noFinalButton }, 'page-differs', 'retry-safe'],
  ['tiktok', { status: 'blocked', error: noFinalButton }, 'page-differs', 'retry-safe'],
  // It may be why the format didn't show.
  [
    'instagram',
    { status: 'blocked', error: `Das Hochformat 4:5 fehlt. ${openQuestion}` },
    'page-differs',
    'retry-safe',
  ],
  [
    'tiktok',
    { status: 'blocked', error: 'Von dir abgebrochen. Nichts wurde gesendet.' },
    'cancelled',
    'retry-safe',
  ],
  [
    'tiktok',
    { status: 'uncertain', error: 'Von dir abgebrochen. Nichts wurde gesendet.' },
    'cancelled',
    'unknown',
  ],
  ['tiktok', { status: 'uncertain', error: leftDuringMusic }, 'not-confirmed', 'unknown'],
  ['tiktok', { status: 'uncertain', error: onlyForItsOwner }, 'hidden-post', 'unknown'],
  ['tiktok', { status: 'blocked', error: 'login-required' }, 'security-check', 'reconnect'],
  ['instagram', { status: 'blocked', error: 'Kontoprofil nicht gefunden.' }, 'account-missing', 'reconnect'],
  ['instagram', { status: 'blocked', error: 'Das Hochformat 4:5 fehlt.' }, 'format', 'retry-safe'],
  ['instagram', { status: 'blocked', error: noFacebookSwitch }, 'facebook', 'retry-safe'],
  ['instagram', { status: 'blocked', error: tenSlides }, 'slides-left-out', 'retry-safe'],
  ['instagram', { status: 'blocked', error: otherLanguage }, 'not-opened', 'retry-safe'],
  ['tiktok', { status: 'blocked', error: noPhotoUpload }, 'no-photo-upload', 'retry-safe'],
  ['instagram', { status: 'blocked', error: PICTURES_GONE }, 'slides-missing', 'fix-content'],
  ['youtube', { failurePhase: 'before-upload', error: PICTURES_GONE }, 'slides-missing', 'fix-content'],
  ['instagram', { status: 'blocked', error: 'Etwas Neues.' }, 'unknown', 'retry-safe'],
  ['instagram', { status: 'uncertain', error: 'Etwas Neues.' }, 'unknown', 'unknown'],
  ['instagram', { status: 'uncertain', error: 'Das Hochformat 4:5 fehlt.' }, 'format', 'unknown'],
  ['youtube', { status: 'failed', authFailure: true, retry: true }, 'auth', 'reconnect'],
  ['youtube', { status: 'failed', error: 'required scopes missing', retry: true }, 'scopes', 'reconnect'],
  ['youtube', { status: 'upload-ambiguous', error: 'fetch failed' }, 'network', 'unknown'],
  [
    'youtube',
    { failurePhase: 'before-upload', error: 'YouTube API 403: authenticatedUserAccountSuspended' },
    'account-blocked',
    'fix-content',
  ],
  [
    'youtube',
    { status: 'failed', error: 'YouTube hat den Upload rejected: copyright.' },
    'not-taken',
    'fix-content',
  ],
  [
    'youtube',
    { failurePhase: 'before-upload', error: new KeychainError().message },
    'keychain',
    'retry-safe',
  ],
  [
    'youtube',
    { failurePhase: 'before-upload', error: new KeychainError(-25_293).message },
    'auth',
    'reconnect',
  ],
] as const
for (const [channel, state, code, kind] of issues) {
  test(`${channel}, ${'status' in state ? state.status : state.failurePhase}: ${'error' in state ? state.error : 'sign-in'} is ${code} (${kind})`, () => {
    expect(channelIssue(channel, state)).toMatchObject({ code, kind })
  })
}

test('a post says what its owner has to put right before there can be a film', () => {
  for (const error of [storageProblem({ code: 'ENOSPC' })?.message, ...Object.values(FILM_PROBLEMS)]) {
    expect(channelIssue('instagram', { status: 'blocked', error })?.message).toBe(error)
    const short = { status: 'failed', failurePhase: 'before-upload', error }
    expect(channelIssue('youtube', short)?.message).toBe(error)
  }
})

test('the slideshow channels name every problem of a post', () => {
  expect(tiktok.validate({ imageCount: 36 })).toEqual(['TikTok braucht 2–35 Slides.'])
  expect(instagram.validate({ imageCount: 20, caption: 'x'.repeat(59), format: 'story' })).toEqual([
    'Instagram unterstützt dieses Format nicht.',
    'Instagram: Beschreibung muss 60–2200 Zeichen enthalten.',
  ])
})

test('a Short is read from what its upload stored', async () => {
  const read = (record: object) => youtube.interpretRecord?.(record)
  expect(read({ status: 'published', videoUrl: 'https://www.youtube.com/shorts/a' })).toMatchObject({
    outcome: 'accepted',
    receipt: { url: 'https://www.youtube.com/shorts/a' },
  })
  expect(read({ status: 'failed', failurePhase: 'before-upload' })).toMatchObject({ sent: false })
  expect(read({ status: 'failed', failurePhase: 'during-upload' })).toMatchObject({ outcome: 'unknown' })
  expect(read({ status: 'claimed' })).toBeNull()
  const upload = { status: 'processing', providerVideoId: 'v1' }
  const result = await youtube.send({ transport: { publish: async () => upload }, payload: {} })
  expect(result).toMatchObject({ outcome: 'pending', state: { providerVideoId: 'v1' }, raw: upload })
  const uploadOnly = 'https://www.googleapis.com/auth/youtube.upload'
  expect(youtube.checkScopes({ granted: uploadOnly })).toMatchObject({ ok: false })
})
