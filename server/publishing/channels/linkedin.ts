import { clipText } from '../../../src/models/core/clip-text.ts'
import { HASHTAG_LETTER } from '../../../src/models/core/hashtags.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { CHANNEL_CAPABILITIES } from '../../../src/models/publishing/channel-capabilities.ts'
import { CHANNEL_PAGES } from '../../../src/models/publishing/channel-pages.ts'
import {
  type ApiClient,
  ApiError,
  beforeSend,
  createApiClient,
  dryRunEntry,
  type FetchImpl,
} from './api-client.ts'
import { defineChannel, type ErrorEntry, NotSentError, type SendResult } from './contract.ts'
import { checkGrantedScopes, type OwnAppSignIn } from './own-app-sign-in.ts'

const capabilities = CHANNEL_CAPABILITIES.linkedin
const LINKEDIN_API = 'https://api.linkedin.com'
/** LinkedIn ends each version after about a year. */
const LINKEDIN_VERSION = '202610'
const ASSET_PAUSE_MS = 2500
const memberForm = /^[\w-]{1,64}$/
const postIdForm = /^urn:li:(?:share|ugcPost):\d{1,30}$/

const LINKEDIN_OAUTH: OwnAppSignIn = {
  authorize: CHANNEL_PAGES.linkedin.signIn,
  token: 'https://www.linkedin.com/oauth/v2/accessToken',
  scopes: ['openid', 'profile', 'w_member_social'],
  scopeSeparator: ' ',
  tokenAuth: 'body',
  refresh: false,
}

interface LinkedinImage {
  bytes: Uint8Array
  mime?: string
  width?: number
  height?: number
  alt?: string
}

interface LinkedinRequest {
  account?: { accountId?: unknown }
  token?: { accessToken: string; expiresAt?: number | null }
  format?: string
  media?: LinkedinImage[]
  imageCount?: number
  pdf?: Uint8Array | null
  title?: string
  caption?: string
  fetchImpl?: FetchImpl
  dryRun?: boolean
  sleep?: (ms: number) => Promise<unknown>
  now?: () => Date
  maxAssetChecks?: number
}

const LINKEDIN_ERRORS: readonly ErrorEntry[] = [
  dryRunEntry,
  {
    code: 'wrong-account',
    kind: 'reconnect',
    match: /wrong-account/i,
    message:
      'Die LinkedIn-Anmeldung gehört zu einem anderen Konto als dem verbundenen. Verbinde das richtige Konto neu.',
  },
  {
    code: 'expired',
    kind: 'reconnect',
    match: /token-expired|linkedin-http-401|EMPTY_ACCESS_TOKEN|invalid_token/i,
    message: 'Die LinkedIn-Anmeldung ist abgelaufen (sie hält 60 Tage). Verbinde LinkedIn neu.',
  },
  {
    code: 'scopes',
    kind: 'reconnect',
    match: /ACCESS_DENIED|linkedin-http-403/i,
    message:
      'LinkedIn hat das Posten nicht erlaubt. Prüfe, ob deine App „Share on LinkedIn“ hat, und verbinde LinkedIn neu.',
  },
  {
    code: 'version',
    kind: 'retry-safe',
    match: /linkedin-http-426|NONEXISTENT_VERSION/i,
    message:
      'LinkedIn nimmt von dieser Radarez-Version nichts mehr an. Es wurde nichts gepostet. Aktualisiere Radarez.',
  },
  {
    code: 'document-failed',
    kind: 'fix-content',
    match: /PROCESSING_FAILED/i,
    message:
      'LinkedIn konnte das PDF nicht verarbeiten. Es wurde nichts gepostet. Prüfe die Slides und versuche es erneut.',
  },
  {
    code: 'text-too-long',
    kind: 'fix-content',
    match: /FIELD_LENGTH_TOO_LONG/i,
    message: 'Der Text ist für LinkedIn zu lang. Kürze ihn.',
  },
  {
    // It may be one whose answer got lost, and which its owner didn't see there yet. LinkedIn minds the text of a
    // deleted post for about a day, too.
    code: 'duplicate',
    kind: 'fix-content',
    match: (raw) => raw instanceof ApiError && /\bduplicate\b/i.test(raw.detail),
    message:
      'LinkedIn hat vor Kurzem schon einen Beitrag mit diesem Text bekommen und keinen zweiten angenommen. Sieh zuerst in deinem Konto nach. Hast du ihn dort gelöscht, ändere den Text etwas.',
  },
  {
    code: 'invalid',
    kind: 'fix-content',
    match: /posts 4(?:00|22)|INVALID_|MISSING_FIELD|UNPROCESSABLE/i,
    message: 'LinkedIn hat den Beitrag nicht angenommen. Prüfe Text und Slides.',
  },
  {
    code: 'rate-limit',
    kind: 'retry-safe',
    match: /linkedin-http-429|TOO_MANY_REQUESTS/i,
    message: 'LinkedIn bremst gerade zu viele Anfragen. Es wurde nichts gepostet. Versuche es später erneut.',
  },
  {
    code: 'service',
    kind: 'retry-safe',
    match: /linkedin-http-5\d\d/i,
    message: 'LinkedIn ist gerade nicht erreichbar. Es wurde nichts gepostet. Versuche es später erneut.',
  },
]

const bearer = (accessToken = '') => ({ Authorization: `Bearer ${accessToken}` })
const versioned = (accessToken?: string) => ({
  ...bearer(accessToken),
  'Linkedin-Version': LINKEDIN_VERSION,
  'X-Restli-Protocol-Version': '2.0.0',
})

function memberOf(value: unknown): string | null {
  const id = textForm(value).trim()
  return memberForm.test(id) ? id : null
}

const readUser = async (client: ApiClient, accessToken?: string) =>
  (await client.request('userinfo', { url: `${LINKEDIN_API}/v2/userinfo`, headers: bearer(accessToken) }))
    .json

async function connect({ accessToken, fetchImpl }: { accessToken: string; fetchImpl?: FetchImpl }) {
  const user = await readUser(createApiClient({ channel: 'linkedin', fetchImpl }), accessToken)
  const accountId = memberOf(user.sub)
  if (!accountId) throw new NotSentError('LinkedIn hat kein Konto gemeldet.', { code: 'linkedin-identity' })
  return { accountId, handle: '', displayName: textForm(user.name).slice(0, 120) }
}

const loneHash = new RegExp(`#(?!${HASHTAG_LETTER})`, 'gu')

/** LinkedIn reads some characters as markup. A "#" before a word stays a hashtag. */
export function littleText(text: string): string {
  return text.replace(/[\\|{}@[\]()<>*_~]/g, '\\$&').replace(loneHash, '\\#')
}

function validate(request: LinkedinRequest): string[] {
  const { format = capabilities.defaultFormat, media, imageCount, pdf, caption, title } = request
  const { images, document } = capabilities
  const problems: string[] = []
  const count = Number.isInteger(imageCount) ? Number(imageCount) : (media?.length ?? 0)
  if (format !== 'document' && format !== 'images') problems.push('LinkedIn unterstützt dieses Format nicht.')
  if (format === 'images' && (count < images.min || count > images.max)) {
    problems.push(`LinkedIn braucht ${images.min}–${images.max} Bilder.`)
  }
  if (format === 'document') {
    if (count < document.min || count > document.maxPages) {
      problems.push(`LinkedIn-Dokument braucht ${document.min}–${document.maxPages} Seiten.`)
    }
    if (pdf && pdf.length > document.maxBytes) {
      problems.push('Das PDF ist für LinkedIn zu groß (höchstens 100 MB).')
    }
  }
  if (textForm(caption).length > capabilities.caption.max) {
    problems.push(`LinkedIn: Text höchstens ${capabilities.caption.max} Zeichen.`)
  }
  if (textForm(title).length > capabilities.title.max) {
    problems.push(`LinkedIn: Titel höchstens ${capabilities.title.max} Zeichen.`)
  }
  const isTooLarge = ({ bytes, width = 0, height = 0 }: LinkedinImage) =>
    !bytes?.length || width * height >= images.maxPixels
  if (format === 'images' && media?.some(isTooLarge)) problems.push('Ein Bild ist für LinkedIn zu groß.')
  return problems
}

type AssetKind = 'document' | 'image'

/** Uploads go straight to the address that LinkedIn names, and to no host but its own. */
function isUploadUrl(value: string): boolean {
  const url = URL.parse(value)
  return url?.protocol === 'https:' && /(?:^|\.)linkedin\.com$/.test(url.hostname)
}

async function send(request: LinkedinRequest): Promise<SendResult> {
  const { account, token, format, caption, title, fetchImpl, dryRun } = request
  const client = createApiClient({
    channel: 'linkedin',
    fetchImpl,
    dryRun,
    placeholders: {
      userinfo: { json: { sub: account?.accountId } },
      initializeUpload: {
        json: {
          value: {
            uploadUrl: 'https://www.linkedin.com/dry-run',
            document: 'urn:li:document:DRYRUN',
            image: 'urn:li:image:DRYRUN',
          },
        },
      },
      upload: { status: 201 },
      assetStatus: { json: { status: 'AVAILABLE' } },
    },
  })
  const { author, content } = await prepare(client, { ...request, title, format }).catch((error) => {
    throw beforeSend(error)
  })
  const { headers } = await client.request('posts', {
    method: 'POST',
    url: `${LINKEDIN_API}/rest/posts`,
    headers: versioned(token?.accessToken),
    body: {
      author,
      commentary: littleText(textForm(caption)),
      visibility: 'PUBLIC',
      distribution: {
        feedDistribution: 'MAIN_FEED',
        targetEntities: [],
        thirdPartyDistributionChannels: [],
      },
      content,
      lifecycleState: 'PUBLISHED',
      isReshareDisabledByAuthor: false,
    },
    final: true,
    accept: 'none',
  })
  const postId = headers('x-restli-id') ?? ''
  if (!postIdForm.test(postId)) {
    const message = 'LinkedIn hat keine Beitrags-ID geliefert.'
    return { outcome: 'unknown', error: { code: 'linkedin-no-id', message } }
  }
  return {
    outcome: 'accepted',
    receipt: {
      url: `${capabilities.postUrl.origin}/feed/update/${postId}/`,
      postId,
      account: textForm(account?.accountId),
      confirmation: 'explicit-success',
    },
  }
}

/** Proves the account and uploads everything. What is uploaded is no post yet. */
async function prepare(client: ApiClient, request: LinkedinRequest) {
  const { account, token, format = capabilities.defaultFormat, media = [], pdf, title } = request
  const { now = () => new Date() } = request
  const wrongAccount = () => new NotSentError('linkedin: wrong-account', { code: 'wrong-account' })
  const member = memberOf(account?.accountId)
  if (!member) throw wrongAccount()
  if (token?.expiresAt && token.expiresAt <= now().getTime()) {
    throw new NotSentError('linkedin: token-expired', { code: 'token-expired' })
  }
  if ((await readUser(client, token?.accessToken)).sub !== member) throw wrongAccount()
  const author = `urn:li:person:${member}`
  const upload = (kind: AssetKind, bytes: Uint8Array, type: string) =>
    uploadAsset(client, { kind, bytes, type, author, accessToken: token?.accessToken })

  if (format === 'document') {
    if (!pdf?.length) throw new NotSentError('linkedin: kein PDF', { code: 'linkedin-input' })
    const id = await upload('document', pdf, 'application/pdf')
    await waitForAsset(client, 'document', id, request)
    const name = clipText(textForm(title) || 'Slides', capabilities.title.max)
    return { author, content: { media: { title: name, id } } }
  }
  const images: { id: string; altText?: string }[] = []
  for (const { bytes, mime = 'image/jpeg', alt } of media) {
    const id = await upload('image', bytes, mime)
    const altText = clipText(textForm(alt), capabilities.altText.max)
    images.push({ id, ...(altText ? { altText } : {}) })
  }
  for (const { id } of images) await waitForAsset(client, 'image', id, request)
  return { author, content: { multiImage: { images } } }
}

interface AssetUpload {
  kind: AssetKind
  bytes: Uint8Array
  type: string
  author: string
  accessToken?: string
}

async function uploadAsset(
  client: ApiClient,
  { kind, bytes, type, author, accessToken }: AssetUpload,
): Promise<string> {
  const { json } = await client.request('initializeUpload', {
    method: 'POST',
    url: `${LINKEDIN_API}/rest/${kind}s?action=initializeUpload`,
    headers: versioned(accessToken),
    body: { initializeUploadRequest: { owner: author } },
  })
  const value = recordOf(json.value)
  const [urn, url] = [textForm(value[kind]), textForm(value.uploadUrl)]
  if (!urn || !isUploadUrl(url)) {
    throw new NotSentError('linkedin initializeUpload: bad answer', { code: 'linkedin-upload' })
  }
  await client.request('upload', {
    method: 'PUT',
    url,
    headers: { ...bearer(accessToken), 'Content-Type': type },
    body: bytes,
    bodyKind: 'bytes',
    accept: 'none',
  })
  return urn
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

async function waitForAsset(
  client: ApiClient,
  kind: AssetKind,
  urn: string,
  { token, sleep = pause, maxAssetChecks = 12 }: LinkedinRequest,
): Promise<void> {
  const url = `${LINKEDIN_API}/rest/${kind}s/${encodeURIComponent(urn)}`
  for (let check = 1; check <= maxAssetChecks; check += 1) {
    try {
      const { json } = await client.request('assetStatus', { url, headers: versioned(token?.accessToken) })
      if (json.status === 'AVAILABLE') return
      if (json.status === 'PROCESSING_FAILED') {
        throw new NotSentError('linkedin asset PROCESSING_FAILED', { code: 'PROCESSING_FAILED' })
      }
    } catch (error) {
      // Some sign-ins may post but not read what they uploaded. LinkedIn also says then that it isn't there.
      const isUnreadable = error instanceof ApiError && [403, 404].includes(error.status)
      if (!isUnreadable) throw error
      if (check >= 3) return
    }
    await sleep(ASSET_PAUSE_MS)
  }
}

export const linkedin = defineChannel({
  id: 'linkedin',
  label: capabilities.label,
  transport: capabilities.transport,
  capabilities,
  oauth: LINKEDIN_OAUTH,
  connect,
  identity: memberOf,
  checkScopes: ({ granted }) => checkGrantedScopes(LINKEDIN_OAUTH.scopes, granted),
  validate,
  send,
  /** The permission to post doesn't include reading. */
  checkStatus: async () => ({ state: 'unknown' }),
  finalize: async (_request, state) => ({ receipt: state?.receipt ?? null }),
  metrics: () => null,
  postUrl(value) {
    const url = URL.parse(textForm(value))
    if (url?.origin !== capabilities.postUrl.origin || url.search || url.hash) return null
    const [, postId = ''] = /^\/feed\/update\/([^/]+)\/$/.exec(url.pathname) ?? []
    return postIdForm.test(postId) ? url.href : null
  },
  errors: LINKEDIN_ERRORS,
})
