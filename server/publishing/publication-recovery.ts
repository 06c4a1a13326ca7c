import { createHash } from 'node:crypto'
import { isRecord } from '../../src/models/core/json.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { newConfirmation } from './platform-receipts.ts'

export const INTERRUPTED = 'Dienst wurde während der Veröffentlichung beendet; Plattformstatus prüfen.'
const interruptedBeforeSending =
  'Vorbereitung unterbrochen. Der Sendevorgang wurde noch nicht gestartet; der Kanal kann fortgesetzt werden.'

const isActive = (status: unknown) => status === 'publishing' || status === 'submitting'
const unsentStates: readonly string[] = ['ready', 'preparing', 'blocked']

/** The final click may have happened, also by hand: whoever is asked for a sound has TikTok's composer before them. */
export const mayHaveBegun = ({ status, attention }: ChannelState): boolean =>
  isActive(status) || (status === 'preparing' && Boolean(attention))

/** What remains of a run's token after the run: late results are recognised by it. */
export function tokenHash(token: unknown): string {
  return createHash('sha256')
    .update(String(token ?? ''))
    .digest('hex')
}

/**
 * Repairs a publication that was being sent when the service stopped; null when there is nothing to repair. The stop
 * proves nothing: whatever may have passed its final click is unclear from now on, everything else can go on.
 */
export function recoverInterrupted(stored: StoredPublication, now: string): StoredPublication | null {
  const publication = withAllChannels(stored, now)
  const { status, desktopToken, recoveryReason } = publication
  const states = Object.values(publication.channels ?? {})
  const nothingSent =
    states.length > 0 && states.every((state) => unsentStates.includes(state.status) && !mayHaveBegun(state))
  const wasActive = isActive(status)
  // An earlier restart called it unclear although nothing had been sent.
  const isStranded =
    nothingSent && recoveryReason === 'service-restart' && states.some((state) => state.status !== 'blocked')
  const isRecoverable =
    status === 'uncertain' && (isStranded || states.some((state) => state.status === 'preparing'))
  const needsRepair = wasActive || states.some((state) => isActive(state.status)) || isRecoverable
  if (status === 'published' || !needsRepair) return publication === stored ? null : publication

  const channels: StoredPublication['channels'] = Object.fromEntries(
    Object.entries(publication.channels ?? {}).map(([channel, state]) => [
      channel,
      recoverChannel(state, { nothingSent, now }),
    ]),
  )
  return {
    ...publication,
    channels,
    status: nothingSent ? 'blocked' : 'uncertain',
    ...(nothingSent ? { retryablePreUpload: true } : {}),
    desktopToken: null,
    recoveryDesktopTokenHash: desktopToken
      ? tokenHash(desktopToken)
      : (publication.recoveryDesktopTokenHash ?? null),
    error: nothingSent
      ? interruptedBeforeSending
      : 'Dienst wurde während der Veröffentlichung beendet. Auf den Plattformen prüfen; kein automatischer Neuversuch.',
    recoveryPreviousStatus: status,
    updatedAt: now,
    recoveredAt: now,
    recoveryReason: 'service-restart',
  }
}

/** Of a channel whose own record is lost, nobody knows whether it was sent. */
function withAllChannels(publication: StoredPublication, now: string): StoredPublication {
  const channels = Object.entries(publication.channels ?? {})
  if (channels.every(([, state]) => isRecord(state))) return publication
  const lost: ChannelState = {
    status: 'uncertain',
    error: 'Die Plattform muss geprüft werden.',
    updatedAt: now,
  }
  return {
    ...publication,
    channels: Object.fromEntries(channels.map(([name, state]) => [name, isRecord(state) ? state : lost])),
    status: publication.status === 'publishing' ? 'publishing' : 'uncertain',
  }
}

function recoverChannel(
  state: ChannelState,
  { nothingSent, now }: { nothingSent: boolean; now: string },
): ChannelState {
  const { status, error, phase } = state
  const recoveryPreviousStatus = status
  if (mayHaveBegun(state)) {
    return {
      ...state,
      status: 'uncertain',
      recoveryPreviousStatus,
      error: error || INTERRUPTED,
      attention: null,
      phase: (isActive(status) && phase) || 'Nach dem Neustart muss der Plattformstatus geprüft werden.',
      // The desktop program that pressed the button may have ended with it, so its next start looks for the post.
      autoConfirm: newConfirmation(now),
    }
  }
  if (status !== 'preparing' && !(status === 'ready' && nothingSent)) return state
  return {
    ...state,
    status: 'blocked',
    recoveryPreviousStatus,
    error: (status === 'preparing' && error) || interruptedBeforeSending,
    phase: 'Vorbereitung unterbrochen · noch nicht gesendet.',
  }
}
