import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { CHANNEL_CAPABILITIES } from '../../../src/models/publishing/channel-capabilities.ts'
import { YOUTUBE_OAUTH_SCOPES } from '../../../src/models/publishing/youtube-scopes.ts'
import {
  defineChannel,
  type ErrorEntry,
  type FailedStep,
  NotSentError,
  type SendResult,
  type StatusResult,
} from './contract.ts'

const capabilities = CHANNEL_CAPABILITIES.youtube

/** What the upload keeps of a Short. */
type UploadRecord = JsonRecord & { status?: unknown; followUp?: (FailedStep & { status?: string }) | null }

interface YoutubeTransport {
  publish?(payload: JsonRecord): Promise<UploadRecord>
  reconcile?(video: JsonRecord): Promise<UploadRecord>
  start?(request: JsonRecord): Promise<unknown>
}
interface YoutubeRequest {
  transport: YoutubeTransport
  payload: JsonRecord
  workspaceId?: string
}

function interpretRecord(record: UploadRecord | null | undefined): SendResult | null {
  if (!record) return null
  const providerVideoId = record.providerVideoId ?? null
  switch (record.status) {
    case 'published':
      return {
        outcome: 'accepted',
        sent: true,
        receipt: { url: textForm(record.videoUrl ?? record.url) || null, providerVideoId },
        ...(record.followUp?.status === 'failed' ? { followUp: record.followUp } : {}),
      }
    case 'uploaded':
    case 'processing':
      return { outcome: 'pending', sent: true, state: { providerVideoId } }
    case 'failed':
      return record.retry === true || record.failurePhase === 'before-upload'
        ? { outcome: 'rejected', sent: false, error: record }
        : { outcome: 'unknown', sent: true, error: record }
    case 'upload-ambiguous':
      return { outcome: 'unknown', sent: true, error: record }
    default:
      return null
  }
}

const notConnected = () => new NotSentError('Die YouTube-Verbindung ist nicht verfügbar.')

const isSignInError = (raw: unknown, text: string) =>
  (isRecord(raw) && (raw.code === 'YOUTUBE_AUTH' || raw.authFailure === true)) ||
  /YouTube API 401|OAuth refresh failed|invalid_grant|bestätigte OAuth-Verbindung|OAuth-Verbindung für diesen Kanal fehlt|OAuth file is missing|sicheren Zugriff wiederherzustellen/i.test(
    text,
  )

const isNetworkError = (raw: unknown, text: string) =>
  (isRecord(raw) && (raw.code === 'YOUTUBE_NETWORK' || raw.code === 'YOUTUBE_NETWORK_TIMEOUT')) ||
  /network|ETIMEDOUT|ECONNRESET|fetch failed/i.test(text)

const errors: readonly ErrorEntry[] = [
  {
    code: 'scopes',
    kind: 'reconnect',
    match:
      /required scopes missing|insufficientPermissions|insufficient.?scope|ACCESS_TOKEN_SCOPE_INSUFFICIENT/i,
    message:
      'YouTube hat nicht alle nötigen Berechtigungen erteilt. Verbinde YouTube neu und erlaube das Hochladen.',
  },
  {
    code: 'channel-mismatch',
    kind: 'reconnect',
    match: /channel mismatch/i,
    message:
      'Das angemeldete Google-Konto gehört zu einem anderen YouTube-Kanal. Verbinde den richtigen Kanal neu.',
  },
  {
    code: 'auth',
    kind: 'reconnect',
    match: isSignInError,
    message: 'Die YouTube-Anmeldung ist abgelaufen oder wurde zurückgezogen. Verbinde YouTube neu.',
  },
  {
    code: 'no-channel',
    kind: 'reconnect',
    match:
      /YouTube-Kanal für diesen Kunden fehlt|Wähle einen gültigen YouTube-Kanal|YouTube-Kanal ist .*nicht registriert/i,
    message: 'Es ist kein YouTube-Kanal gewählt. Verbinde YouTube und wähle einen Kanal.',
  },
  {
    code: 'signed-in-again',
    kind: 'retry-safe',
    match: /^YouTube is signed in again\.$/,
    message: 'YouTube ist wieder verbunden. Es wurde noch nichts hochgeladen: Sende den Short noch einmal.',
  },
  {
    code: 'channel-exchanged',
    kind: 'retry-safe',
    match: /^Another YouTube channel is connected\.$/,
    message:
      'Verbunden ist jetzt ein anderer YouTube-Kanal als bei der Freigabe. Es wurde nichts hochgeladen. Sende den Short noch einmal, dann geht er an den jetzigen Kanal.',
  },
  {
    code: 'account-blocked',
    kind: 'fix-content',
    match: /(?:account|channel)(?:Suspended|Closed)/i,
    message: 'YouTube hat dieses Konto gesperrt oder geschlossen. Mehr dazu steht in YouTube Studio.',
  },
  {
    code: 'quota',
    kind: 'retry-safe',
    match: /quotaExceeded|uploadLimitExceeded|rateLimitExceeded|dailyLimitExceeded/i,
    message: 'YouTube hat das Upload-Limit für heute erreicht. Starte YouTube später einzeln neu.',
  },
  {
    code: 'metadata',
    kind: 'fix-content',
    match: /invalidTitle|invalidDescription|invalidTags|title.*too long|description.*too long/is,
    message: 'YouTube hat Titel oder Beschreibung nicht angenommen. Kürze den Text und starte YouTube neu.',
  },
  {
    // An account may keep new uploads private. Those of an app that YouTube hasn't audited are locked for good.
    code: 'hidden-short',
    kind: 'fix-content',
    match: /YouTube bestätigt (private|unlisted) statt public Sichtbarkeit/,
    message:
      'Der Short ist auf YouTube, aber nicht öffentlich. Ändere das in YouTube Studio. Ist er dort gesperrt, hilft erneutes Senden nicht: Exportiere das Video und lade es selbst bei YouTube hoch.',
  },
  {
    code: 'not-taken',
    kind: 'fix-content',
    match: /YouTube hat den Upload (?:failed|rejected)/,
    message: 'YouTube hat das Video nicht angenommen. Den Grund nennt YouTube Studio.',
  },
  {
    code: 'file-changed',
    kind: 'unknown',
    match: /Videodatei wurde während des YouTube-Uploads verändert|ungültigen Upload-Stand/i,
    message:
      'Der YouTube-Upload wurde unterbrochen. Prüfe in YouTube Studio, ob der Short existiert; nicht erneut hochladen.',
  },
  {
    code: 'keychain',
    kind: 'retry-safe',
    match: /Schlüsselbund ist nicht verfügbar/,
    message: 'Der macOS-Schlüsselbund ist nicht verfügbar. Entsperre ihn und versuche es erneut.',
  },
  {
    code: 'network',
    kind: 'retry-safe',
    match: isNetworkError,
    message: 'Keine Verbindung zu YouTube. Es wurde nichts hochgeladen. Starte YouTube später einzeln neu.',
  },
  {
    code: 'slides-missing',
    kind: 'fix-content',
    match:
      /freigegebenen Slides fehlen|gespeicherten Bilder dieses Beitrags fehlen|Kein Upload|stimm(?:en|t) nicht (?:mehr )?mit der Freigabe/i,
    message:
      'Das Video konnte nicht vorbereitet werden. Es wurde nichts hochgeladen. Prüfe den Entwurf und starte YouTube neu.',
  },
]

export const youtube = defineChannel({
  id: 'youtube',
  label: capabilities.label,
  transport: capabilities.transport,
  capabilities,
  async connect({ transport, workspaceId }: YoutubeRequest) {
    if (!transport?.start) throw notConnected()
    return transport.start({ workspaceId })
  },
  identity(value) {
    const id = textForm(value).trim()
    return /^[A-Za-z0-9_-]{10,80}$/.test(id) ? id : null
  },
  checkScopes({ granted }) {
    const given = Array.isArray(granted) ? granted.map(textForm) : textForm(granted).split(/\s+/)
    const distinct = [...new Set(given.filter(Boolean))]
    const missing = YOUTUBE_OAUTH_SCOPES.filter((scope) => !distinct.includes(scope))
    return { ok: missing.length === 0, missing, granted: distinct }
  },
  validate({ durationSeconds, title }: { durationSeconds?: number | null; title?: string }) {
    const { maxSeconds } = capabilities.video
    const { max } = capabilities.title
    const problems: string[] = []
    if (durationSeconds !== undefined && durationSeconds !== null) {
      if (!(durationSeconds > 0 && durationSeconds <= maxSeconds)) {
        problems.push(`Der YouTube Short darf höchstens ${maxSeconds} Sekunden lang sein.`)
      }
    }
    if (textForm(title).length > max) problems.push(`Der YouTube-Titel darf höchstens ${max} Zeichen haben.`)
    return problems
  },
  /** The record decides what may be repeated, so it rides along as it is. */
  async send({ transport, payload }: YoutubeRequest) {
    if (!transport?.publish) throw notConnected()
    const raw = await transport.publish(payload)
    return { ...interpretRecord(raw), raw } as SendResult
  },
  async checkStatus({ transport, payload }: YoutubeRequest, state: { providerVideoId?: unknown } | null) {
    if (!transport?.reconcile) throw notConnected()
    const { publicationId } = payload
    const raw = await transport.reconcile({ publicationId, providerVideoId: state?.providerVideoId })
    const result = interpretRecord(raw)
    const settled = result?.outcome === 'accepted' ? 'published' : 'unknown'
    return {
      state: result?.outcome === 'pending' ? 'pending' : settled,
      receipt: result && 'receipt' in result ? result.receipt : null,
      raw,
    } as StatusResult
  },
  finalize: async (_request, state) => ({ receipt: state?.receipt ?? null }),
  metrics: () => null,
  postUrl(value) {
    const { origin, path } = capabilities.postUrl
    const text = textForm(value)
    return text.startsWith(origin) && new RegExp(path).test(text.slice(origin.length)) ? text : null
  },
  interpretRecord,
  errors,
})
