/*
 * Sends the worker's requests to whichever local address knows its code. Each call passes through
 * api, which adds the code and the worker's identity and repeats a failed attempt; ask tries the
 * addresses in order, and request does a single fetch with a time limit. The order of addresses
 * and the one that last accepted are kept between calls, so a service once found is asked first.
 * An answer with an error status is thrown with the service's own reason and isn't repeated.
 */
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  type CaptureAnswer,
  type CaptureRequest,
  type HeartbeatAnswer,
  type HeartbeatRequest,
  type JobAnswer,
  type KnownAnswer,
  type KnownRequest,
  type PendingAnswer,
  type ProgressReport,
  type StoreMediaAnswer,
  type StoreMediaRequest,
  WORKER_PROTOCOL,
  type WorkerIdentity,
} from '../../src/models/research/bridge-protocol.ts'
import type { WorkerBrowser, WorkerHost } from '../../src/models/research/worker-host.ts'
import type { Timing, WorkerSession } from './worker-session.ts'

/**
 * Counts attempts, not repeats: three tries with waits of 250 and 500 ms between them.
 */
const BRIDGE_RETRY_LIMIT = 3

const bridgeTimeoutMs = (route: string): number => (route === 'capture' ? 90_000 : 20_000)

/** The service can't be reached; the search goes on from here once it can. */
export class BridgeInterrupted extends Error {
  readonly code = 'bridge-interrupted'
  constructor(cause: unknown) {
    super(
      'Die lokale Recherche-Verbindung wurde unterbrochen. Gesicherte Treffer bleiben erhalten; öffne die App erneut oder setze die gespeicherte Suche fort.',
      { cause },
    )
  }
}

/**
 * Callers leave out the identity; api fills it in for every request with a body.
 */
type Body<Request extends WorkerIdentity> = Omit<Request, keyof WorkerIdentity>

export interface BridgeClient {
  heartbeat(body: Body<HeartbeatRequest>): Promise<HeartbeatAnswer>
  pending(): Promise<PendingAnswer>
  claim(): Promise<JobAnswer>
  job(id: string): Promise<JobAnswer>
  known(body: Body<KnownRequest>): Promise<KnownAnswer>
  capture(body: Body<Omit<CaptureRequest, 'researchJobId'>>): Promise<CaptureAnswer>
  storeMedia(body: Body<StoreMediaRequest>): Promise<StoreMediaAnswer>
  progress(body: Body<ProgressReport>): Promise<unknown>
  /** Keeps the worker's latest status text, for its own page. */
  message(text: string): Promise<void>
}

interface BridgeClientOptions {
  browser: Pick<WorkerBrowser, 'storage'>
  host: Pick<WorkerHost, 'serviceAddresses' | 'workerId' | 'transport'>
  session: WorkerSession
  timing: Timing
  fetchImpl?: typeof fetch
}

interface Reply {
  status: number
  ok: boolean
  body: unknown
}

/** The worker's way to the local service. */
export function createBridgeClient({
  browser,
  host,
  session,
  timing: { sleep },
  fetchImpl = (input, init) => fetch(input, init),
}: BridgeClientOptions): BridgeClient {
  const storage = browser.storage.local
  /** A code doesn't say where its service listens: the address that last took it comes first. */
  let addresses = host.serviceAddresses
  // Stays undefined until some address has answered with anything but 401; until then no silence
  // counts as a lost service.
  let accepted: string | undefined

  async function request(address: string, path: string, init: RequestInit): Promise<Reply> {
    // The time limit goes by the bare route: job?id=5 counts as job.
    const [route = ''] = path.split('?')
    const response = await fetchImpl(`${address}/api/bridge/${path}`, {
      ...init,
      signal: AbortSignal.timeout(bridgeTimeoutMs(route)),
    })
    // The body is read as text first, so that an answer that isn't JSON can be told apart from a
    // failed connection.
    const text = await response.text()
    return { status: response.status, ok: response.ok, body: parseAnswer(text) }
  }

  async function ask(path: string, init: RequestInit): Promise<Reply> {
    let refused: Reply | undefined
    let failure: unknown
    let isSilent = false
    for (const address of addresses) {
      try {
        const reply = await request(address, path, init)
        // Only 401 means that the code is unknown here. Any other status, a 409 or 500 too, comes
        // from the service that took the code, and the search for an address ends.
        if (reply.status !== 401) {
          accepted = address
          addresses = [address, ...addresses.filter((other) => other !== address)]
          return reply
        }
        refused ??= reply
      } catch (error) {
        // The first failure is kept as the cause, and the loop goes on to the next address.
        failure ??= error
        isSilent ||= address === accepted
      }
    }
    // Another service that doesn't know the code says nothing about the one that does.
    if (refused && !isSilent) return refused
    // Reached when no address gave a reply, or when the accepted one fell silent while another
    // refused. The throw makes api try again, where a returned refusal would end the call at once.
    throw failure ?? new Error('Lokaler Dienst nicht erreichbar.')
  }

  async function api(path: string, body?: JsonRecord): Promise<unknown> {
    // Read anew for each call, so a code that was just stored or removed counts from the next
    // request on.
    const token = textForm((await storage.get(['token'])).token)
    if (!token) throw new Error('Bitte zuerst verbinden.')
    const { workerId, transport } = host
    const identity: WorkerIdentity = { workerId, workerProtocol: WORKER_PROTOCOL, transport }
    const authorization = { Authorization: `Bearer ${token}` }
    // Having a body is what makes it a POST, which is why claim passes an empty object. The
    // identity is spread last, so a workerId in the body can't replace the worker's own.
    const init: RequestInit = body
      ? {
          method: 'POST',
          headers: { ...authorization, 'Content-Type': 'application/json' },
          body: JSON.stringify({ ...body, ...identity }),
        }
      : { headers: authorization }
    // Only a failure to get a reply is repeated. The errors thrown further down lie outside the
    // try and leave the loop. A request whose reply was lost is sent again with the same body.
    for (let attempt = 0; ; attempt++) {
      let reply: Reply
      try {
        reply = await ask(path, init)
      } catch (error) {
        if (attempt === BRIDGE_RETRY_LIMIT - 1) throw new BridgeInterrupted(error)
        await sleep(250 * 2 ** attempt)
        continue
      }
      // Text that isn't JSON stops the call even with status 200.
      if (reply.body === undefined) {
        throw new Error('Der lokale Dienst hat eine ungültige Antwort geliefert.')
      }
      if (reply.ok) return reply.body
      // Empty when the service gave no reason; the status then stands in for it.
      const reason = textForm(recordOf(reply.body).error)
      throw new Error(reason || `Lokaler Dienst antwortete mit HTTP ${reply.status}.`)
    }
  }

  // What the service answers is agreed on in `bridge-protocol.ts`.
  const call = <Answer>(path: string, body?: object) => api(path, body as JsonRecord) as Promise<Answer>
  return {
    heartbeat: (body) => call('heartbeat', body),
    pending: () => call('pending'),
    claim: () => call('claim', {}),
    job: (id) => call(`job?id=${encodeURIComponent(id)}`),
    known: (body) => call('known', body),
    // While a search is active its id goes along, read at the moment of the call. Outside a search
    // the field is missing altogether.
    capture: (body) =>
      call('capture', { ...body, ...(session.activeClaim && { researchJobId: session.activeClaim }) }),
    storeMedia: (body) => call('store-media', body),
    progress: (body) => call('progress', body),
    message: (text) => storage.set({ message: text }),
  }
}

/** Undefined when it is no JSON. */
function parseAnswer(text: string): unknown {
  try {
    const answer: unknown = JSON.parse(text)
    // JSON that is no object, such as a list or null, becomes an empty object, so undefined is
    // left to mean unreadable.
    return isRecord(answer) ? answer : {}
  } catch {
    return undefined
  }
}
