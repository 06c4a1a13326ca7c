import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react'
import { type Recovery, recoveryOf } from '../../models/ai/recovery.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'
import type { TextValues } from './channel-validation.ts'
import { isPrepareBusy } from './publish-inflight.ts'

/** A German source text with its values. */
export interface Message {
  text: string
  values?: TextValues
}

export const STILL_PREPARING: Message = { text: 'Wird noch vorbereitet …' }

/** Ends work whose dialog was closed. Nobody is told. */
class Abandoned extends Error {}

export interface Operation {
  /** When its person pressed: a phone may sleep until its next step. */
  askedAt: number
  isCurrent(): boolean
  /** Its person has closed the dialog over it. */
  stopped: AbortSignal
  /** Waits, and goes no further when nobody waits any more. */
  step<Value>(work: Promise<Value>): Promise<Value>
  say(text: string, values?: TextValues): void
}

export interface Operations {
  busy: boolean
  error: string
  /** What helps, where AI work had failed. */
  recovery: Recovery | null
  progress: Message | null
  /** Refused without a word while something else runs. */
  run(work: (operation: Operation) => Promise<void>): void
  /** Ends the running work at its next step. */
  stop(): void
  setError(error: string): void
  setProgress: Dispatch<SetStateAction<Message | null>>
}

/** One piece of work at a time. */
export function useOperations(): Operations {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [recovery, setRecovery] = useState<Recovery | null>(null)
  const [progress, setProgress] = useState<Message | null>(null)
  const token = useRef<AbortController | null>(null)
  useEffect(
    () => () => {
      token.current = null
    },
    [],
  )

  async function start(work: (operation: Operation) => Promise<void>): Promise<void> {
    const own = new AbortController()
    token.current = own
    const isCurrent = () => token.current === own
    setBusy(true)
    setError('')
    setRecovery(null)
    try {
      await work({
        isCurrent,
        askedAt: Date.now(),
        stopped: own.signal,
        async step(waited) {
          const value = await waited
          if (!isCurrent()) throw new Abandoned()
          return value
        },
        say: (text, values) => isCurrent() && setProgress({ text, values }),
      })
    } catch (failure) {
      if (!isCurrent() || failure instanceof Abandoned) return
      if (isPrepareBusy(failure)) setProgress(STILL_PREPARING)
      else {
        setProgress(null)
        setRecovery(recoveryOf(failure))
        setError(setupErrorMessage(failure, 'Anfrage fehlgeschlagen.'))
      }
    } finally {
      if (isCurrent()) {
        token.current = null
        setBusy(false)
      }
    }
  }

  return {
    busy,
    error,
    recovery,
    progress,
    setError,
    setProgress,
    run(work) {
      if (!token.current) void start(work)
    },
    stop() {
      const running = token.current
      token.current = null
      running?.abort()
      setBusy(false)
      setProgress(null)
    },
  }
}
