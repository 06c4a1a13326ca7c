import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { isFromOtherPage, secretMatches } from '../core/callers.ts'
import type { DocumentStore } from '../core/document-store.ts'

const PAIRING_TTL_MS = 300_000
const sessionTtlMs = 30 * 24 * 60 * 60 * 1000
const attemptWindowMs = 60_000
const attemptsPerWindow = 8
const cookieName = 'dividaro_mobile'

/** A paired phone. Its token is never stored, only the digest. */
export type PhoneSession = {
  id: string
  hash: string
  workspaceId: string
  status: 'active' | 'revoked'
  createdAt: number
  lastSeen: number
  expiresAt: number
  revokedAt?: number
}

interface PairingOffer {
  token: string
  expiresAt: number
}

export interface PhoneSessions {
  /** Makes the one offer that counts. */
  offer(): void
  readonly currentOffer: PairingOffer | null
  /** Turns a token into a session; the cookie proves it from then on. */
  pair(token: unknown): { cookie: string; workspaceId: string }
  countAttempt(peer: string): void
  sessionFor(request: IncomingMessage): PhoneSession | null
  /** Phones whose pairing has not run out. */
  count(): number
  revokeAll(): void
}

interface PhoneSessionsOptions {
  store: DocumentStore
  clock: () => number
}

export function createPhoneSessions({ store, clock }: PhoneSessionsOptions): PhoneSessions {
  const sessions = new Map<string, PhoneSession>()
  const attempts = new Map<string, { count: number; since: number }>()
  let offer: PairingOffer | null = null

  for (const session of store.list<PhoneSession>('mobile-session')) {
    if (session.status === 'active' && session.expiresAt > clock()) sessions.set(session.hash, session)
  }

  return {
    offer() {
      offer = { token: newToken(), expiresAt: clock() + PAIRING_TTL_MS }
    },

    get currentOffer() {
      return offer
    },

    countAttempt(peer) {
      const now = clock()
      // Also when the clock was set back: nobody waits a day for a minute to pass.
      for (const [known, { since }] of attempts) {
        if (Math.abs(now - since) >= attemptWindowMs) attempts.delete(known)
      }
      const window = attempts.get(peer) ?? { count: 0, since: now }
      window.count++
      attempts.set(peer, window)
      if (window.count <= attemptsPerWindow) return
      throw new AppError('Bitte warte eine Minute, bevor du erneut koppelst.', { status: 429 })
    },

    pair(token) {
      const now = clock()
      const isValid = offer && offer.expiresAt > now && secretMatches(textForm(token), offer.token)
      if (!isValid) {
        throw new AppError(
          'Der QR-Code ist abgelaufen oder wurde bereits verwendet. Erzeuge auf dem Mac einen neuen Code.',
          { status: 401 },
        )
      }
      offer = null
      const sessionToken = newToken()
      const session: PhoneSession = {
        id: randomUUID(),
        hash: digest(sessionToken),
        workspaceId: LEGACY_WORKSPACE_ID,
        status: 'active',
        createdAt: now,
        lastSeen: now,
        expiresAt: now + sessionTtlMs,
      }
      store.put('mobile-session', session)
      sessions.set(session.hash, session)
      const maxAge = sessionTtlMs / 1000
      return {
        cookie: `${cookieName}=${sessionToken}; HttpOnly; SameSite=Strict; Max-Age=${maxAge}; Path=/`,
        workspaceId: session.workspaceId,
      }
    },

    sessionFor(request) {
      const session = sessions.get(digest(readCookie(request)))
      const { origin, host } = request.headers
      const isOwnPage = origin === `http://${host}`
      const isRead = request.method === 'GET' || request.method === 'HEAD'
      const isTrusted = (isOwnPage || (isRead && origin === undefined)) && !isFromOtherPage(request)
      if (!session || session.expiresAt <= clock() || !isTrusted) return null
      session.lastSeen = clock()
      return session
    },

    count() {
      for (const [hash, { expiresAt }] of sessions) if (expiresAt <= clock()) sessions.delete(hash)
      return sessions.size
    },

    revokeAll() {
      for (const session of sessions.values()) {
        store.put('mobile-session', { ...session, status: 'revoked', revokedAt: clock() })
      }
      sessions.clear()
      offer = null
    },
  }
}

function newToken(): string {
  return randomBytes(32).toString('base64url')
}

export function digest(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}

function readCookie(request: IncomingMessage): string {
  const cookies = (request.headers.cookie ?? '').split(';').map((cookie) => cookie.trim())
  return cookies.find((cookie) => cookie.startsWith(`${cookieName}=`))?.slice(cookieName.length + 1) ?? ''
}
