import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { nameComputer } from '../../src/locales/computer-name.ts'
import { type Locale, translate } from '../../src/locales/translate.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { isAllowedForPhones } from '../../src/models/mobile/phone-rights.ts'
import { UNPAIRED } from '../../src/models/mobile/unpaired.ts'
import { isLoopbackPeer, MAX_HEADER_BYTES } from '../core/callers.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { createMobileCommands, type MobileCommandsOptions, type Reply } from './mobile-commands.ts'
import { pairingPage } from './pairing-page.ts'
import { forwardToService } from './phone-proxy.ts'
import { createPhoneSessions, type PhoneSession } from './phone-sessions.ts'
import { createPrivateNetwork, type PrivateNetwork } from './private-network.ts'

const LAN_PORT = 4319
const furtherPorts = 9
const requestTimeoutMs = 600_000
/** How long running exchanges may still end when access is switched off. */
const goodbyeMs = 500

export type PhoneAccessSettings = {
  enabled: boolean
  urls: string[]
  pairingUrl: string | null
  pairingExpiresAt: number | null
  connectedDevices: number
  desktopConnected: boolean
}

export interface MobileAccess {
  settings(): PhoneAccessSettings
  start(): Promise<PhoneAccessSettings>
  stop(): Promise<PhoneAccessSettings>
  /** The side of the computer itself. */
  routes: RouteHandler
}

export interface MobileAccessOptions extends MobileCommandsOptions {
  appPort: () => number
  /** The language of the pairing page. */
  locale: Locale
  /** The language in which the computer's pages are shown by now. */
  pagesLocale?: () => Locale
  /** A fixed port; without one the first free port is taken. */
  port?: number
  network?: PrivateNetwork
  clock?: () => number
  platform?: NodeJS.Platform
}

/** Lets a phone on the same private network use the interface: paired once, and only for what it may do. */
export function createMobileAccess({
  appPort,
  locale,
  pagesLocale = () => locale,
  port: fixedPort,
  network = createPrivateNetwork(),
  clock = Date.now,
  platform = process.platform,
  ...commandOptions
}: MobileAccessOptions): MobileAccess {
  const { store, workspaceFor } = commandOptions
  const stored = store.get<{ enabled?: boolean; port?: number }>('mobile-access', 'main')
  const sessions = createPhoneSessions({ store, clock })
  const commands = createMobileCommands({ ...commandOptions, clock })
  let enabled = stored?.enabled === true
  let port = fixedPort ?? (stored?.port || LAN_PORT)
  let listener: Server | null = null
  let starting: Promise<PhoneAccessSettings> | null = null

  const named = (text: string) => (platform === 'darwin' ? text : nameComputer(text, locale))

  function settings(): PhoneAccessSettings {
    const offer = sessions.currentOffer
    // The computer may have changed its network since the code was made.
    const urls = enabled ? network.addresses().map((address) => `http://${address}:${port}`) : []
    return {
      enabled,
      urls,
      pairingUrl: offer && urls[0] ? `${urls[0]}/mobile#${offer.token}` : null,
      pairingExpiresAt: offer?.expiresAt ?? null,
      connectedDevices: sessions.count(),
      desktopConnected: commands.isDesktopConnected(),
    }
  }

  function remember(): void {
    const known = store.get('mobile-access', 'main')
    if (known?.enabled === enabled && known.port === port) return
    store.put('mobile-access', { id: 'main', enabled, port, updatedAt: clock() })
  }

  async function open(): Promise<PhoneAccessSettings> {
    const server = createServer(
      { requestTimeout: requestTimeoutMs, maxHeaderSize: MAX_HEADER_BYTES },
      answerPhone,
    )
    const ports = Array.from({ length: furtherPorts + 1 }, (_, step) => LAN_PORT + step)
    const candidates = fixedPort === undefined ? [...new Set([port, ...ports])] : [fixedPort]
    port = await listenOnFirstFree(server, candidates.slice(0, furtherPorts + 1))
    listener = server
    enabled = true
    try {
      remember()
    } catch (error) {
      enabled = false
      listener = null
      server.close()
      throw error
    }
    return settings()
  }

  async function start(): Promise<PhoneAccessSettings> {
    if (listener) return settings()
    starting ??= open().finally(() => {
      starting = null
    })
    return starting
  }

  async function stop(): Promise<PhoneAccessSettings> {
    await starting?.catch(() => {})
    enabled = false
    const closing = listener
    listener = null
    try {
      store.transaction(
        () => {
          sessions.revokeAll()
          commands.disconnect()
          remember()
        },
        { durable: true },
      )
    } finally {
      if (closing) await closeServer(closing)
    }
    return settings()
  }

  function requireHome(): void {
    if (network.addresses().length === 0) {
      throw new AppError('Verbinde deinen Mac zuerst mit einem privaten WLAN.', { status: 409 })
    }
  }

  function offerPairing(): PhoneAccessSettings {
    requireHome()
    sessions.offer()
    return settings()
  }

  async function act(action: unknown): Promise<PhoneAccessSettings> {
    switch (action) {
      case 'enable':
        requireHome()
        await start()
        return offerPairing()
      case 'pair':
        if (!enabled) throw new AppError('Der Handy-Zugang ist ausgeschaltet.', { status: 409 })
        return offerPairing()
      case 'disable':
        return stop()
      default:
        throw new AppError('Unbekannte Aktion.')
    }
  }

  const routes: RouteHandler = async (request, response, { path }) => {
    const isOwn = ['/api/mobile-access', '/api/mobile-session'].includes(path)
    if (!isOwn && !path.startsWith('/api/mobile-commands/')) return false
    if (!isLoopbackPeer(request)) throw new AppError('Nur auf diesem Mac verfügbar.', { status: 403 })
    const reply = await answerComputer(request, path)
    if (!reply) return false
    json(response, reply.status, reply.value)
    return true
  }

  async function answerComputer(request: IncomingMessage, path: string): Promise<Reply | null> {
    const reads = request.method === 'GET'
    if (path === '/api/mobile-session' && reads) return { status: 200, value: { mobile: false } }
    if (path === '/api/mobile-access' && reads) return { status: 200, value: settings() }
    if (path === '/api/mobile-access' && request.method === 'POST') {
      const { action } = await body(request, 4096)
      return { status: 200, value: await act(action) }
    }
    return commands.answerDesktop(request, path, enabled)
  }

  async function answerPhone(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Referrer-Policy', 'no-referrer')
    response.setHeader('X-Frame-Options', 'DENY')
    const { url: target = '' } = request
    try {
      if (!URL.canParse(target, 'http://phone')) throw new AppError('Ungültige Adresse.')
      await handlePhone(request, response, new URL(target, 'http://phone'))
    } catch (error) {
      if (response.headersSent) {
        response.destroy()
        return
      }
      const { message, status, code, details } =
        error instanceof AppError ? error : new AppError('', { status: 400 })
      const text = message || 'Die Anfrage konnte nicht verarbeitet werden.'
      // The interface translates what it shows; the pairing page shows it as it comes.
      const shown = target.startsWith('/mobile/') ? named(translate(locale, text)) : text
      send(response, { status: status ?? 400, value: { ...details, error: shown, ...(code && { code }) } })
    }
  }

  async function handlePhone(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const { method, headers } = request
    const path = url.pathname
    const isHome = network.addresses().some((address) => headers.host === `${address}:${port}`)
    if (!enabled || !isHome || !network.isPrivate(request.socket.remoteAddress)) {
      throw new AppError('Der Handy-Zugang ist nur im privaten WLAN verfügbar.', { status: 403 })
    }
    if (path === '/mobile' && method === 'GET') return sendPairingPage(response)
    if (path === '/mobile/pair' && method === 'POST') return pair(request, response)

    const session = sessions.sessionFor(request)
    if (!session) {
      if (path !== '/' || method !== 'GET') {
        throw new AppError(UNPAIRED, { status: 401 })
      }
      response.writeHead(302, { Location: '/mobile', 'Cache-Control': 'no-store' }).end()
      return
    }
    commands.notePhone()
    if (path === '/api/mobile-session' && method === 'GET') {
      const { workspaceId } = session
      const desktopConnected = commands.isDesktopConnected()
      return send(response, { status: 200, value: { mobile: true, workspaceId, desktopConnected } })
    }
    if (path === '/api/mobile-publications' || path.startsWith('/api/mobile-commands')) {
      const reply = await commands.answerPhone(request, path, session)
      if (!reply) throw new AppError('Endpunkt nicht gefunden.', { status: 404 })
      return send(response, reply)
    }
    if (!isAllowedForPhones(method, path)) {
      throw new AppError('Diese Funktion ist nur auf dem Mac verfügbar.', { status: 404 })
    }
    const workspaceId = chosenWorkspace(request, url, session)
    await forwardToService(request, response, { url, workspaceId, appPort: appPort() })
  }

  function sendPairingPage(response: ServerResponse): void {
    response.writeHead(200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Content-Security-Policy':
        "default-src 'self'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    })
    response.end(named(pairingPage(locale, pagesLocale())))
  }

  async function pair(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.headers.origin !== `http://${request.headers.host}`) {
      throw new AppError('Herkunft nicht erlaubt.', { status: 403 })
    }
    sessions.countAttempt(request.socket.remoteAddress ?? '')
    const { token } = await body(request, 4096, 'Die Anfrage ist zu groß.')
    const { cookie, workspaceId } = sessions.pair(token)
    response.setHeader('Set-Cookie', cookie)
    send(response, { status: 200, value: { ok: true, workspaceId } })
  }

  function chosenWorkspace(request: IncomingMessage, url: URL, session: PhoneSession): string {
    // An event stream can't send headers, so its brand stands in the address.
    const inAddress = url.pathname === '/api/events' ? url.searchParams.get('workspaceId') : null
    const named = request.headers['x-dividaro-workspace'] ?? inAddress ?? session.workspaceId
    try {
      return workspaceFor(named).id
    } catch {
      throw new AppError('Marke nicht gefunden.', { status: 404 })
    }
  }

  return { settings, start, stop, routes }
}

function send(response: ServerResponse, { status, value }: { status: number; value: JsonRecord }): void {
  response.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
  })
  response.end(JSON.stringify(value))
}

async function listenOnFirstFree(server: Server, ports: readonly number[]): Promise<number> {
  for (const port of ports) {
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, '0.0.0.0', () => {
          server.off('error', reject)
          resolve()
        })
      })
      return (server.address() as AddressInfo).port
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') break
    }
  }
  throw new AppError('Der Handy-Zugang konnte nicht gestartet werden. Bitte versuche es gleich erneut.')
}

/** A phone's live stream would stay open for as long as the phone likes. */
async function closeServer(server: Server): Promise<void> {
  const closed = new Promise<void>((resolve) => server.close(() => resolve()))
  const goodbye = setTimeout(() => server.closeAllConnections(), goodbyeMs)
  await closed
  clearTimeout(goodbye)
}
