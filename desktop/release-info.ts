/*
 * Finds out whether a newer stable release exists by fetching a JSON manifest over https, and
 * gives a typed result for each outcome, failed requests included. The checks run in a fixed
 * order: the address, the program's own version, the download, the unpublished state, the two
 * versions, and last the release page. Addresses from the configuration and from the manifest pass
 * the same filter, and both versions pass the same parser before they are compared. Nothing is
 * kept between calls.
 */
import { messageOf } from '../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../src/models/core/json.ts'
import { parseWebAddress } from '../src/models/core/web-address.ts'

const REQUEST_LIMIT_MS = 5000
const MANIFEST_LIMIT_BYTES = 262_144

/** A public web page, in normalised form. */
function safePublicUrl(value: unknown): string | undefined {
  const url = parseWebAddress(value)
  // An address that can't be parsed has no protocol and fails the first comparison, so no separate
  // test is needed. Credentials or a fragment disqualify a page even over https.
  if (url?.protocol !== 'https:' || url.username || url.password || url.hash) return undefined
  return url.href
}

export interface ReleaseAddresses {
  manifestUrl?: string
  websiteUrl?: string
  supportUrl?: string
  privacyUrl?: string
  termsUrl?: string
}

/** The addresses of this installation; one that isn't a public page counts as absent. */
export function releaseConfiguration(release: unknown): ReleaseAddresses {
  const given = recordOf(release)
  return {
    manifestUrl: safePublicUrl(given.manifestUrl),
    websiteUrl: safePublicUrl(given.websiteUrl),
    supportUrl: safePublicUrl(given.supportUrl),
    privacyUrl: safePublicUrl(given.privacyUrl),
    termsUrl: safePublicUrl(given.termsUrl),
  }
}

/**
 * The text is trimmed and the parts are bigints, so large numbers are compared without rounding.
 */
interface StableVersion {
  text: string
  parts: [bigint, bigint, bigint]
}

export function parseStableVersion(value: unknown): StableVersion | undefined {
  const text = typeof value === 'string' ? value.trim() : ''
  // Takes three numbers without leading zeros, prefix or suffix. Without a match the groups are
  // undefined; with one they are non-empty strings, so a '0' passes the test below and 0.1.0 is
  // valid.
  const [, major, minor, patch] = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/.exec(text) ?? []
  if (!major || !minor || !patch) return undefined
  return { text, parts: [BigInt(major), BigInt(minor), BigInt(patch)] }
}

export function compareVersions(first: unknown, second: unknown): -1 | 0 | 1 {
  const [a, b] = [parseStableVersion(first), parseStableVersion(second)]
  if (!a || !b) throw new Error('Only stable semantic versions are supported.')
  // The first part that differs decides. For 3.1.0 against 3.0.9 the majors are equal and 1 beats
  // 0, so the patch numbers are never reached.
  for (const [index, part] of a.parts.entries()) {
    const other = b.parts[index] ?? 0n
    if (part !== other) return part > other ? 1 : -1
  }
  return 0
}

interface Program {
  version: string
  buildDate?: string
  platform: string
  arch: string
  release: ReleaseAddresses
}

export function createAppInfo({ version, buildDate, platform, arch, release }: Program): JsonRecord {
  return {
    name: 'Radarez',
    version: parseStableVersion(version)?.text ?? (version || '0.0.0'),
    buildDate: buildDate ?? null,
    platform,
    arch,
    updateConfigured: release.manifestUrl !== undefined,
    links: {
      website: release.websiteUrl ?? null,
      support: release.supportUrl ?? null,
      privacy: release.privacyUrl ?? null,
      terms: release.termsUrl ?? null,
    },
  }
}

/**
 * The status, together with the reason where there is one, tells the cases apart. An unpublished
 * release counts as unconfigured although its manifest was read.
 */
export type UpdateResult = { currentVersion: string } & (
  | { status: 'unconfigured'; configured: false; reason: 'manifest-unconfigured' }
  | { status: 'unconfigured'; configured: false; reason: 'unpublished'; message: string | null }
  | { status: 'error'; configured: true; reason: 'manifest-unavailable'; error: string }
  | {
      status: 'error'
      configured: true
      reason:
        | 'invalid-current-version'
        | 'invalid-manifest-version'
        | 'invalid-release-url'
        | 'untrusted-release-url'
    }
  | { status: 'up-to-date'; configured: true; latestVersion: string }
  | {
      status: 'available'
      configured: true
      latestVersion: string
      releaseUrl: string
      releaseNotes: string | null
    }
)

interface UpdateCheckOptions {
  manifestUrl: string | undefined
  currentVersion: string
  /** Beside the manifest's own, where a release page may lie. */
  trustedOrigins?: readonly (string | undefined)[]
  fetchImpl?: typeof fetch
  timeoutMs?: number
  limitBytes?: number
}

/** Reads the manifest and trusts nothing in it that can't be verified. Never fails, never downloads a program. */
export async function checkForUpdates({
  manifestUrl: address,
  currentVersion: version,
  trustedOrigins = [],
  fetchImpl = fetch,
  timeoutMs = REQUEST_LIMIT_MS,
  limitBytes = MANIFEST_LIMIT_BYTES,
}: UpdateCheckOptions): Promise<UpdateResult> {
  const current = parseStableVersion(version)
  const currentVersion = current?.text ?? version
  const manifestUrl = safePublicUrl(address)
  if (!manifestUrl) {
    return { currentVersion, status: 'unconfigured', configured: false, reason: 'manifest-unconfigured' }
  }
  // The shared start of all error results; as const keeps the literal types that the union asks
  // for.
  const failed = { currentVersion, status: 'error', configured: true } as const
  if (!current) return { ...failed, reason: 'invalid-current-version' }

  let manifest: JsonRecord
  try {
    manifest = await readManifest({ manifestUrl, fetchImpl, timeoutMs, limitBytes })
  } catch (error) {
    const message = messageOf(error)
    return { ...failed, reason: 'manifest-unavailable', error: message.slice(0, 180) }
  }
  // Comes before the version is parsed, because a manifest that announces nothing yet needs no
  // version.
  if (manifest.status === 'unpublished') {
    const message = textOf(manifest.message, 500)
    return { currentVersion, status: 'unconfigured', configured: false, reason: 'unpublished', message }
  }
  const latest = parseStableVersion(manifest.version)
  if (!latest) return { ...failed, reason: 'invalid-manifest-version' }
  // An equal or older release ends here, before its page is examined, so a bad page does no harm.
  // With 3.0.9 installed, a manifest with 3.0.8 gives up-to-date and names 3.0.8 as the latest.
  if (compareVersions(latest.text, current.text) <= 0) {
    return { currentVersion, status: 'up-to-date', configured: true, latestVersion: latest.text }
  }
  // The second field is used only if the first is null or absent; a release page that is present
  // but invalid is refused, not replaced.
  const releaseUrl = safePublicUrl(manifest.releaseUrl ?? manifest.downloadUrl)
  if (!releaseUrl) return { ...failed, reason: 'invalid-release-url' }
  const trusted = [manifestUrl, ...trustedOrigins].map((page) => parseWebAddress(page)?.origin)
  // Entries without a usable address become undefined in the list. They match nothing, because the
  // release page has passed the filter and so has an origin.
  if (!trusted.includes(parseWebAddress(releaseUrl)?.origin)) {
    return { ...failed, reason: 'untrusted-release-url' }
  }
  return {
    currentVersion,
    status: 'available',
    configured: true,
    latestVersion: latest.text,
    releaseUrl,
    releaseNotes: textOf(manifest.releaseNotes, 1000),
  }
}

/**
 * Anything but a non-empty string becomes null, so callers needn't tell an empty text from an
 * absent one.
 */
function textOf(value: unknown, maxLength: number): string | null {
  return typeof value === 'string' && value !== '' ? value.slice(0, maxLength) : null
}

interface ManifestRequest {
  manifestUrl: string
  fetchImpl: typeof fetch
  timeoutMs: number
  limitBytes: number
}

async function readManifest(request: ManifestRequest): Promise<JsonRecord> {
  const { manifestUrl, fetchImpl, timeoutMs, limitBytes } = request
  const abort = new AbortController()
  // Runs until the body has been read, not just until the headers arrive, so a server that
  // trickles its answer is cut off as well.
  const timer = setTimeout(() => abort.abort(), timeoutMs)
  try {
    // The redirect option makes fetch reject a redirect instead of following it. The comparison of
    // origins below still covers a given fetch function that follows one anyway.
    const response = await fetchImpl(manifestUrl, {
      headers: { accept: 'application/json' },
      redirect: 'error',
      signal: abort.signal,
    })
    // A response built by hand has an empty address, as in the tests, and skips this comparison.
    if (response.url) {
      const answered = parseWebAddress(response.url)
      if (!answered) throw new Error('Manifest URL is invalid.')
      if (answered.origin !== parseWebAddress(manifestUrl)?.origin) {
        throw new Error('Manifest redirect changed origin.')
      }
    }
    if (!response.ok) throw new Error(`Manifest request failed (${response.status || 'network'}).`)
    const manifest: unknown = JSON.parse(await readLimited(response, limitBytes))
    if (!isRecord(manifest)) throw new Error('Update manifest is not an object.')
    return manifest
  } catch (error) {
    // Only the timer aborts this signal, so once it has fired, whatever was thrown is reported as
    // a timeout.
    if (abort.signal.aborted) throw new Error('Update manifest request timed out.')
    throw error
  } finally {
    clearTimeout(timer)
  }
}

async function readLimited(response: Response, limitBytes: number): Promise<string> {
  const tooLarge = () => new Error('Update manifest is too large.')
  // Only a shortcut: an absent header counts as 0 and an unreadable one as NaN, and neither is
  // above the limit. The count below is what holds.
  if (Number(response.headers.get('content-length')) > limitBytes) {
    await response.body?.cancel()
    throw tooLarge()
  }
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop early cancels the stream.
  for await (const chunk of response.body ?? []) {
    length += chunk.length
    // Checked before the chunk is kept, so the stored chunks never exceed the limit; a body of
    // exactly that size passes.
    if (length > limitBytes) throw tooLarge()
    chunks.push(chunk)
  }
  // Decoded only once joined, because a character of several bytes may be split between two
  // chunks.
  return Buffer.concat(chunks).toString('utf8')
}
