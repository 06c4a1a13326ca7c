import type { JsonRecord } from '../../src/models/core/json.ts'
import type { CoreStore, DocumentStore } from '../core/document-store.ts'

const archiveAfterMs = 7 * 24 * 60 * 60 * 1000
const clockToleranceMs = 60_000
const openStatuses = ['preparing', 'queued', 'running']

export const NO_RESULT =
  'Der Mac hat noch kein Ergebnis gemeldet. Prüfe den bestehenden Auftrag; er wird nicht automatisch wiederholt.'
export const EXPIRED = 'Der Auftrag ist abgelaufen, bevor der Mac ihn übernommen hat.'

export type MobileCommand = {
  id: string
  requestId: string
  sessionHash: string
  workspaceId: string
  method: string
  payload: JsonRecord
  payloadHash: string
  status: 'preparing' | 'queued' | 'running' | 'completed' | 'failed' | 'cancelled'
  createdAt: number
  expiresAt: number
  claimedAt?: number
  /** The page of the computer's program that carries it out. */
  claimedBy?: string
  leaseToken?: string
  prepared?: JsonRecord
  acceptedResult?: JsonRecord
  result?: unknown
  error?: string
  /** The computer's program was closed before it could answer. */
  isUnheard?: boolean
  completedAt?: number
}

export interface CommandQueue {
  /** Those that have not ended. */
  open(): MobileCommand[]
  active(id: string): MobileCommand | null
  /** Also in the archive. */
  find(id: string): MobileCommand | null
  save(command: MobileCommand): MobileCommand
  /** Ends every open command for which there is an error. */
  failOpen(errorOf: (command: MobileCommand) => string | null): void
  /** Ends those whose time is over. */
  expire(): void
}

/** The stored commands of all phones. */
export function createCommandQueue(store: DocumentStore, clock: () => number): CommandQueue {
  const save = (command: MobileCommand) => store.put('mobile-command', command)
  const active = (id: string) => store.get<MobileCommand>('mobile-command', id)
  const open = () =>
    store.cachedList<MobileCommand>('mobile-command').filter(({ status }) => openStatuses.includes(status))

  function failOpen(errorOf: (command: MobileCommand) => string | null): void {
    store.transaction(
      () => {
        for (const command of open()) {
          const error = errorOf(command)
          if (error) save({ ...command, status: 'failed', error, completedAt: clock() })
        }
      },
      { durable: true },
    )
  }

  /** A clock that was set back must not let a post go out long after it was asked for. */
  function isOver({ status, createdAt, expiresAt }: MobileCommand): boolean {
    return expiresAt <= clock() || (status === 'queued' && createdAt > clock() + clockToleranceMs)
  }

  function expire(): void {
    if (!open().some(isOver)) return
    failOpen((command) => {
      if (!isOver(command)) return null
      return command.status === 'running' ? NO_RESULT : EXPIRED
    })
  }

  return {
    open,
    active,
    find: (id) => active(id) ?? store.get<MobileCommand>('mobile-command-archive', id),
    save,
    failOpen,
    expire,
  }
}

const INTERRUPTED =
  'Radarez wurde neu gestartet, während es deinen Beitrag vorbereitet hat. Sieh in deinen Beiträgen nach, bevor du ihn noch einmal sendest.'

/** A publication is prepared inside one run of the service: what still claims to be has been cut off. */
export function failInterruptedPreparations(store: DocumentStore, now: number): void {
  const { failOpen } = createCommandQueue(store, () => now)
  failOpen(({ status }) => (status === 'preparing' ? INTERRUPTED : null))
}

/** Moves what ended long ago out of the way; phones still find it. Returns how many were moved. */
export function archiveOldMobileCommands(store: CoreStore, now: number): number {
  const old = store.list<MobileCommand>('mobile-command').filter(({ status, completedAt, createdAt }) => {
    return ['completed', 'failed'].includes(status) && now - (completedAt ?? createdAt) > archiveAfterMs
  })
  const movable = old.filter(({ id }) => !store.get('mobile-command-archive', id))
  if (movable.length === 0) return 0
  store.transaction(
    () => {
      for (const command of movable) {
        store.putRow('mobile-command-archive', command)
        store.removeRow('mobile-command', command.id)
      }
    },
    { durable: true },
  )
  store.noteWrite('mobile-command', null)
  store.noteWrite('mobile-command-archive', null)
  return movable.length
}
