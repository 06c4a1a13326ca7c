/*
 * Checks how the app learns of a newer release, without a network: each manifest comes from a
 * fetch function handed in by the test. The table covers what a manifest may say, the tests after
 * it cover size, silence and version numbers, and the last one follows the update checker from the
 * question to the opened page.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { checkForUpdates, compareVersions, parseStableVersion } from './release-info.ts'
import { setLocale } from './ui-locale.ts'
import { createUpdateChecker } from './update-check.ts'

const manifestUrl = 'https://updates.example.com/latest.json'
/**
 * Compared as text, 3.0.10 would come before 3.0.9, so this release counts as newer only if the
 * parts are compared as numbers.
 */
const newer = { version: '3.0.10', releaseUrl: 'https://updates.example.com/3.0.10' }

// The locale is shared by the whole module and the last test sets it to German, so it is put back
// after each test.
afterEach(() => void setLocale('en'))

/**
 * A string is sent as it stands, which allows for broken JSON; anything else is serialised. The
 * options come last and can replace the fetch function, in which case the manifest given here is
 * ignored.
 */
function check(manifest: unknown, options = {}) {
  const text = typeof manifest === 'string' ? manifest : JSON.stringify(manifest)
  return checkForUpdates({
    manifestUrl,
    currentVersion: '3.0.9',
    trustedOrigins: ['https://example.com/', 'nonsense'],
    fetchImpl: async () => new Response(text),
    ...options,
  })
}

/**
 * The row with the same version carries a page that would be refused, which shows that versions
 * are compared before the page is looked at.
 */
const manifests: [string, unknown, object][] = [
  ['a newer release', newer, { status: 'available', latestVersion: '3.0.10', releaseUrl: newer.releaseUrl }],
  ['a page of the website', { ...newer, releaseUrl: 'https://example.com/get' }, { status: 'available' }],
  [
    'the same version, whatever its page',
    { version: '3.0.9', releaseUrl: 'http://x/' },
    { status: 'up-to-date' },
  ],
  [
    'a page elsewhere',
    { ...newer, releaseUrl: 'https://evil.example/' },
    { reason: 'untrusted-release-url' },
  ],
  [
    'a page with a fragment',
    { ...newer, releaseUrl: `${newer.releaseUrl}#a` },
    { reason: 'invalid-release-url' },
  ],
  ['a beta', { ...newer, version: '3.1.0-beta' }, { reason: 'invalid-manifest-version' }],
  [
    'nothing public yet',
    { status: 'unpublished', message: 'Soon' },
    { reason: 'unpublished', message: 'Soon' },
  ],
  ['no JSON', '<html>', { reason: 'manifest-unavailable' }],
]
for (const [name, manifest, gives] of manifests) {
  test(`a manifest with ${name}`, async () => expect(await check(manifest)).toMatchObject(gives))
}

test('a manifest may fill its limit but not pass it, whether or not it declares its length', async () => {
  // Puts the given number of letters into the only empty string of the manifest. Each letter is
  // one byte, so the length of the text is also its size.
  const fill = (bytes: number) =>
    JSON.stringify({ ...newer, fill: '' }).replace('""', `"${'x'.repeat(bytes)}"`)
  // What the limit leaves beside the bare manifest: filling exactly this much gives 262,144 bytes,
  // which pass, and one letter more gives 262,145, which don't.
  const room = 262_144 - fill(0).length
  expect(await check(fill(room))).toMatchObject({ status: 'available' })
  const tooLarge = { reason: 'manifest-unavailable', error: 'Update manifest is too large.' }
  expect(await check(fill(room + 1))).toMatchObject(tooLarge)
  const headers = { 'content-length': '262145' }
  // The body is tiny, so only the declared length can be the reason for the refusal.
  expect(await check('', { fetchImpl: async () => new Response('{}', { headers }) })).toMatchObject(tooLarge)
})

test('a manifest that never comes ends the check', async () => {
  // Settles only when the signal aborts, as a silent server would. The checker must replace the
  // abort reason with its own message.
  const fetchImpl = (_address: string, { signal }: RequestInit) =>
    new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  expect(await check('', { fetchImpl, timeoutMs: 20 })).toMatchObject({
    error: 'Update manifest request timed out.',
  })
})

test('versions are numbers without ornament', () => {
  expect(['03.1.0', '3.1', 'v3.1.0', '3.1.0+5'].map(parseStableVersion)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ])
  expect(compareVersions('3.0.10', ' 3.0.9 ')).toBe(1)
  // Both numbers are beyond what a double can tell apart, so ordinary numbers would round them to
  // the same value and give 0.
  expect(compareVersions('99999999999999999999.0.0', '99999999999999999998.0.0')).toBe(1)
})

test('only a release that this run has verified opens, and the manifest is asked for in the language', async () => {
  setLocale('de')
  const openExternal = vi.fn(async () => {})
  const fetchImpl = vi.fn(async () => new Response(JSON.stringify(newer)))
  // Answers with 0, the index of the first button, which is the one that opens the release.
  const showDialog = vi.fn(async () => 0)
  // The address already names a language, which must be replaced and not joined by a second one.
  const release = { manifestUrl: `${manifestUrl}?lang=fr` }
  const updates = createUpdateChecker({ version: '3.0.9', release, fetchImpl, openExternal, showDialog })
  expect(await updates.openAvailable()).toEqual({ opened: false, reason: 'no-verified-update' })
  await updates.run({ showDialog: true })
  expect(fetchImpl).toHaveBeenCalledWith(`${manifestUrl}?lang=de`, expect.anything())
  expect(showDialog).toHaveBeenCalledWith(
    expect.objectContaining({
      detail: 'Version 3.0.10 ist verfügbar.',
      buttons: ['Release öffnen', 'Schließen'],
    }),
  )
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(newer.releaseUrl)
  // Offline since, its owner still sees the button.
  fetchImpl.mockRejectedValueOnce(new Error('offline'))
  expect(await updates.run()).toMatchObject({ status: 'error' })
  // A failed check doesn't discard the release verified earlier in this run.
  expect(await updates.openAvailable()).toEqual({ opened: true })
})
