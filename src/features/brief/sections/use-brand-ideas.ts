import { useEffect, useRef, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { type Recovery, recoveryOf } from '../../../models/ai/recovery.ts'
import { messageOf } from '../../../models/core/app-error.ts'

export interface BrandIdea {
  title: string
  angle?: string
  hook?: string
  format?: string
  recommendedSlideCount?: number
  whyFits?: string
}

interface IdeasAnswer {
  ideas?: BrandIdea[]
  status?: 'idle' | 'running' | 'partial' | 'failed' | 'completed' | 'cancelled'
  error?: string | null
  recovery?: Recovery | null
}

export interface IdeasRequest {
  brand: string
  benefit: string
  language: string
}

const TIMEOUT_MS = 12_000
const POLL_MS = 1000
const FIRST_POLL_MS = 700

/** The ideas that the AI has for a brand. They arrive one after another. */
export function useBrandIdeas({ brand, benefit, language }: IdeasRequest) {
  const [state, setState] = useState({
    ideas: [] as BrandIdea[],
    isRunning: false,
    error: '',
    recovery: null as Recovery | null,
    open: false,
  })
  /** Ends whatever was asked before. */
  const latest = useRef<AbortController>(null)

  const [actions] = useState(() => {
    function begin(): AbortSignal {
      latest.current?.abort()
      latest.current = new AbortController()
      return latest.current.signal
    }

    function take(
      { ideas = [], status, error, recovery = null }: IdeasAnswer,
      signal: AbortSignal,
      delayMs: number,
    ): void {
      const isRunning = status === 'running'
      setState((last) => ({
        ideas,
        isRunning,
        error: isRunning ? '' : (error ?? ''),
        recovery,
        open: last.open || ideas.length > 0,
      }))
      if (!isRunning) return
      const timer = setTimeout(() => void read(signal, true), delayMs)
      signal.addEventListener('abort', () => clearTimeout(timer))
    }

    async function read(signal: AbortSignal, isAsked: boolean): Promise<void> {
      const query = new URLSearchParams({ brand, benefit, language })
      try {
        const failure = 'Ideen konnten nicht geladen werden.'
        const answer = await apiRequest<IdeasAnswer>(`studio/ideas?${query}`, undefined, {
          signal,
          failure,
          timeoutMs: TIMEOUT_MS,
        })
        if (!signal.aborted) take(answer, signal, POLL_MS)
      } catch (error) {
        if (signal.aborted) return
        // Nobody waits for ideas that were only looked up.
        setState((last) => ({
          ...last,
          isRunning: false,
          error: isAsked ? messageOf(error) : '',
          recovery: null,
        }))
      }
    }

    return {
      load: () => void read(begin(), false),
      async start(regenerate: boolean): Promise<void> {
        const signal = begin()
        setState(({ ideas }) => ({ ideas, isRunning: true, error: '', recovery: null, open: true }))
        const body = { brand, benefit, language, regenerate, async: true }
        try {
          const failure = 'Ideen konnten nicht gestartet werden.'
          const answer = await apiRequest<IdeasAnswer>('studio/ideas', body, {
            signal,
            failure,
            timeoutMs: TIMEOUT_MS,
          })
          if (!signal.aborted) take(answer, signal, FIRST_POLL_MS)
        } catch (error) {
          if (signal.aborted) return
          setState(({ ideas }) => ({
            ideas,
            isRunning: false,
            error: messageOf(error),
            recovery: recoveryOf(error),
            open: true,
          }))
        }
      },
      toggle: () => setState((last) => ({ ...last, open: !last.open })),
    }
  })

  useEffect(() => {
    actions.load()
    return () => latest.current?.abort()
  }, [actions])
  return { ...state, ...actions }
}
