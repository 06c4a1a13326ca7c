import { clipText } from '../../../src/models/core/clip-text.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../../src/models/core/json.ts'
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
import {
  defineChannel,
  type ErrorEntry,
  MEASURED_AT_ONCE,
  NotSentError,
  type SendResult,
} from './contract.ts'
import { checkGrantedScopes, type OwnAppSignIn } from './own-app-sign-in.ts'

const capabilities = CHANNEL_CAPABILITIES.pinterest
const PINTEREST_API = 'https://api.pinterest.com/v5'
const DAY_MS = 86_400_000
/** How far back the platform counts. */
const METRICS_DAYS = 89
const idForm = /^\d{1,30}$/

const PINTEREST_OAUTH: OwnAppSignIn = {
  authorize: CHANNEL_PAGES.pinterest.signIn,
  token: `${PINTEREST_API}/oauth/token`,
  scopes: ['boards:read', 'boards:write', 'pins:read', 'pins:write', 'user_accounts:read'],
  scopeSeparator: ',',
  tokenAuth: 'basic',
  // Apps from before 25 September 2025 get no sign-in that can be renewed unless they ask for it.
  wishes: { continuous_refresh: 'true' },
}

interface Access {
  accessToken?: string
  token?: { accessToken: string }
  /** For one that was refused before its time. */
  renewToken?: () => Promise<{ accessToken: string }>
  fetchImpl?: FetchImpl
}

interface PinterestRequest extends Access {
  account?: { accountId?: unknown; handle?: unknown }
  board?: unknown
  format?: string
  media?: { bytes: Uint8Array; mime?: string }[]
  imageCount?: number
  caption?: string
  title?: string
  altText?: string
  link?: string
  dryRun?: boolean
}

const PINTEREST_ERRORS: readonly ErrorEntry[] = [
  dryRunEntry,
  {
    code: 'wrong-account',
    kind: 'reconnect',
    match: /wrong-account/i,
    message:
      'Die Pinterest-Anmeldung gehört zu einem anderen Konto als dem verbundenen. Verbinde das richtige Konto neu.',
  },
  {
    // Each app begins with it. A new sign-in changes nothing about that.
    code: 'trial-access',
    kind: 'retry-safe',
    match: (raw) => raw instanceof ApiError && /trial access/i.test(raw.detail),
    message:
      'Mit Trial-Zugang darf deine Pinterest-App keine Pins anlegen. Es wurde nichts gesendet. Beantrage bei Pinterest den Standard-Zugang für sie.',
  },
  {
    // Its sign-in has just shown that it is good: Pinterest minds the board, the pictures or the account itself.
    code: 'pin-refused',
    kind: 'fix-content',
    match: /pins 403/i,
    message:
      'Pinterest nimmt diesen Pin nicht an. Es wurde nichts gesendet. Prüfe dort dein Konto, oder wähle in Einstellungen › Kanäle ein anderes Board.',
  },
  {
    code: 'scopes',
    kind: 'reconnect',
    match: /pinterest-http-403|insufficient|scope/i,
    message:
      'Pinterest hat nicht alle nötigen Berechtigungen erteilt. Verbinde Pinterest neu und erlaube Pins und Boards.',
  },
  {
    code: 'login',
    kind: 'reconnect',
    match: /pinterest-http-401|invalid_token|invalid_grant|Authentication failed/i,
    message: 'Die Pinterest-Anmeldung ist abgelaufen oder wurde zurückgezogen. Verbinde Pinterest neu.',
  },
  {
    code: 'no-board',
    kind: 'fix-content',
    match: /no-board|board.*not found|pinterest-http-404/is,
    message:
      'Das gewählte Pinterest-Board gibt es nicht mehr. Wähle in Einstellungen › Kanäle ein anderes Board.',
  },
  {
    code: 'rate-limit',
    kind: 'retry-safe',
    match: /pinterest-http-429/i,
    message:
      'Pinterest bremst gerade zu viele Anfragen. Es wurde nichts gesendet. Versuche es später erneut.',
  },
  {
    code: 'invalid',
    kind: 'fix-content',
    match: /pins 400/i,
    message: 'Pinterest hat den Pin nicht angenommen. Prüfe Titel, Beschreibung und Bilder.',
  },
  {
    code: 'service',
    kind: 'retry-safe',
    match: /pinterest-http-5\d\d/i,
    message: 'Pinterest ist gerade nicht erreichbar. Es wurde nichts gesendet. Versuche es später erneut.',
  },
]

const bearer = ({ accessToken, token }: Access) => ({
  Authorization: `Bearer ${accessToken ?? token?.accessToken ?? ''}`,
})

/** Reads; a sign-in that can be renewed is, and then serves what follows, too. */
async function readAs(client: ApiClient, access: Access, step: string, path: string): Promise<JsonRecord> {
  const ask = async () =>
    (await client.request(step, { url: PINTEREST_API + path, headers: bearer(access) })).json
  try {
    return await ask()
  } catch (error) {
    const isRefused = error instanceof ApiError && error.status === 401
    if (!isRefused || !access.renewToken) throw error
    access.token = await access.renewToken()
    return ask()
  }
}

const read = (access: Access, step: string, path: string) =>
  readAs(createApiClient({ channel: 'pinterest', fetchImpl: access.fetchImpl }), access, step, path)

const accountIdOf = ({ id, username }: JsonRecord) => textForm(id) || textForm(username)
const pinUrl = (id: string) => `${capabilities.postUrl.origin}/pin/${id}/`

async function connect(access: Access) {
  const user = await read(access, 'userAccount', '/user_account')
  const accountId = accountIdOf(user)
  if (!accountId) throw new NotSentError('Pinterest hat kein Konto gemeldet.', { code: 'pinterest-identity' })
  const handle = textForm(user.username)
  return {
    accountId,
    handle,
    displayName: textForm(user.business_name) || handle,
    followers: user.follower_count ?? null,
  }
}

/** Two thousand boards are all that Pinterest allows. */
const MOST_BOARD_PAGES = 20

async function listBoards(access: Access) {
  const boards: JsonRecord[] = []
  let bookmark = ''
  for (let page = 0; page < MOST_BOARD_PAGES; page++) {
    const query = new URLSearchParams({ page_size: '100', ...(bookmark && { bookmark }) })
    const answer = await read(access, 'boards', `/boards?${query}`)
    boards.push(...recordsOf(answer.items))
    bookmark = textForm(answer.bookmark)
    if (!bookmark) break
  }
  return boards
    .map(({ id, name, privacy }) => ({
      id: textForm(id),
      name: (textForm(name) || textForm(id)).slice(0, 120),
      privacy: privacy ?? null,
    }))
    .filter(({ id }) => idForm.test(id))
}

function validate(request: PinterestRequest): string[] {
  const { format = capabilities.defaultFormat, media, imageCount, caption, title, altText, board } = request
  const { images } = capabilities
  const problems: string[] = []
  const count = Number.isInteger(imageCount) ? Number(imageCount) : (media?.length ?? 0)
  if (format !== 'carousel' && format !== 'pin') problems.push('Pinterest unterstützt dieses Format nicht.')
  if (format === 'carousel' && (count < images.carouselMin || count > images.max)) {
    problems.push(`Pinterest-Karussell braucht ${images.carouselMin}–${images.max} Bilder.`)
  }
  if (format === 'pin' && count < 1) problems.push('Pinterest braucht ein Bild.')
  if (textForm(caption).length > capabilities.caption.max) {
    problems.push(`Pinterest: Beschreibung höchstens ${capabilities.caption.max} Zeichen.`)
  }
  if (textForm(title).length > capabilities.title.max) {
    problems.push(`Pinterest: Titel höchstens ${capabilities.title.max} Zeichen.`)
  }
  if (textForm(altText).length > capabilities.altText.max) {
    problems.push(`Pinterest: Alt-Text höchstens ${capabilities.altText.max} Zeichen.`)
  }
  if (board !== undefined && !idForm.test(textForm(board))) problems.push('Wähle ein Pinterest-Board.')
  const fits = ({ bytes, mime = 'image/jpeg' }: { bytes: Uint8Array; mime?: string }) =>
    bytes?.length > 0 && bytes.length <= images.maxBytes && ['image/jpeg', 'image/png'].includes(mime)
  if (media && !media.every(fits)) {
    problems.push('Ein Bild passt nicht zu Pinterest (JPEG oder PNG, höchstens 8 MB).')
  }
  return problems
}

function pinBody({ board, format, media = [], caption, title, altText, link }: PinterestRequest) {
  const items = media.map(({ bytes, mime }) => ({
    content_type: mime === 'image/png' ? mime : 'image/jpeg',
    data: Buffer.from(bytes).toString('base64'),
  }))
  const written = {
    title: clipText(textForm(title), capabilities.title.max),
    description: textForm(caption),
    alt_text: clipText(textForm(altText), capabilities.altText.max),
    link: textForm(link),
  }
  return {
    board_id: textForm(board),
    media_source:
      format === 'pin'
        ? { source_type: 'image_base64', ...items[0] }
        : { source_type: 'multiple_image_base64', items },
    ...Object.fromEntries(Object.entries(written).filter(([, text]) => text)),
  }
}

async function send(request: PinterestRequest): Promise<SendResult> {
  const { account = {}, board, fetchImpl, dryRun } = request
  const client = createApiClient({
    channel: 'pinterest',
    fetchImpl,
    dryRun,
    placeholders: { userAccount: { json: { id: account.accountId, username: account.handle } } },
  })
  /** Of today: people rename their accounts. */
  let name = ''
  try {
    if (!idForm.test(textForm(board))) throw new NotSentError('pinterest: no-board', { code: 'no-board' })
    const user = await readAs(client, request, 'userAccount', '/user_account')
    if (!account.accountId || accountIdOf(user) !== account.accountId) {
      throw new NotSentError('pinterest: wrong-account', { code: 'wrong-account' })
    }
    name = textForm(user.username)
  } catch (error) {
    throw beforeSend(error)
  }
  const { json: pin } = await client.request('pins', {
    method: 'POST',
    url: `${PINTEREST_API}/pins`,
    headers: bearer(request),
    body: pinBody(request),
    final: true,
  })
  const postId = textForm(pin.id)
  if (!idForm.test(postId)) {
    const message = 'Pinterest hat keine Pin-ID geliefert.'
    return { outcome: 'unknown', error: { code: 'pinterest-no-id', message } }
  }
  const owner = textForm(recordOf(pin.board_owner).username).toLowerCase()
  const handle = (name || textForm(account.handle)).toLowerCase()
  // On a board that somebody shares with this account, the pin is still its own.
  if (owner && handle && owner !== handle && pin.is_owner !== true) {
    return { outcome: 'unknown', error: { code: 'wrong-account', message: 'pinterest: wrong-account' } }
  }
  return {
    outcome: 'accepted',
    receipt: {
      url: pinUrl(postId),
      postId,
      account: account.accountId,
      confirmation: 'explicit-success',
    },
  }
}

interface MeasuredPost {
  postId?: unknown
  createdAt?: unknown
}

async function metrics({
  posts = [],
  now = () => new Date(),
  ...access
}: Access & { posts?: MeasuredPost[]; now?: () => Date }) {
  const end = now()
  const start = end.getTime() - METRICS_DAYS * DAY_MS
  const counts: JsonRecord = {}
  for (const { postId, createdAt } of posts.slice(0, MEASURED_AT_ONCE)) {
    const id = textForm(postId)
    if (!idForm.test(id)) continue
    const since = Math.max(Date.parse(textForm(createdAt)) || 0, start)
    const query = new URLSearchParams({
      start_date: new Date(since).toISOString().slice(0, 10),
      end_date: end.toISOString().slice(0, 10),
      metric_types: 'IMPRESSION,SAVE,PIN_CLICK,OUTBOUND_CLICK',
    })
    const answer = await read(access, 'pinAnalytics', `/pins/${id}/analytics?${query}`).catch(() => null)
    const all = recordOf(answer?.all)
    const totals = all.summary_metrics ?? all.lifetime_metrics ?? answer?.summary_metrics
    if (!totals) continue
    const { IMPRESSION, SAVE, PIN_CLICK, OUTBOUND_CLICK } = recordOf(totals)
    counts[id] = {
      impressions: IMPRESSION ?? null,
      saves: SAVE ?? null,
      pinClicks: PIN_CLICK ?? null,
      outboundClicks: OUTBOUND_CLICK ?? null,
    }
  }
  const user = await read(access, 'userAccount', '/user_account').catch(() => null)
  return {
    posts: counts,
    account: user && { followers: user.follower_count ?? null, monthlyViews: user.monthly_views ?? null },
  }
}

export const pinterest = defineChannel({
  id: 'pinterest',
  label: capabilities.label,
  transport: capabilities.transport,
  capabilities,
  oauth: PINTEREST_OAUTH,
  connect,
  identity(value) {
    const id = textForm(value).trim()
    return /^[\w.-]{1,60}$/.test(id) ? id : null
  },
  checkScopes: ({ granted }) => checkGrantedScopes(PINTEREST_OAUTH.scopes, granted),
  validate,
  send,
  async checkStatus(access: Access, state: JsonRecord | null) {
    const postId = textForm(state?.postId)
    if (!idForm.test(postId)) return { state: 'unknown' }
    try {
      const { id } = await read(access, 'getPin', `/pins/${postId}`)
      if (textForm(id) !== postId) return { state: 'unknown' }
      return { state: 'published', receipt: { url: pinUrl(postId), postId } }
    } catch (error) {
      return { state: error instanceof ApiError && error.status === 404 ? 'missing' : 'unknown' }
    }
  },
  finalize: async (_request, state) => ({ receipt: state?.receipt ?? null }),
  metrics,
  listBoards,
  postUrl(value) {
    const url = URL.parse(textForm(value))
    const isPin = url?.origin === capabilities.postUrl.origin && /^\/pin\/\d{1,30}\/$/.test(url.pathname)
    return isPin && !url.search && !url.hash ? url.href : null
  },
  errors: PINTEREST_ERRORS,
})
