import { useEffect, useRef, useState } from 'react'
import { askOnce } from '../../../clients/ask-once.ts'
import { type FollowedWork, followWork, isGone } from '../../../clients/follow-work.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { scopedStorage } from '../../../clients/workspace-scope.ts'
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
const AWAITED = 'radarez:awaited-ideas'

/** Whoever waits for a search hears once how it failed, be it after a restart; a later brief begins without that. */
function wasAwaited(status: IdeasAnswer['status']): boolean {
  try {
    const storage = scopedStorage(localStorage)
    const isIt = storage.getItem(AWAITED) !== null
    if (status === 'running') storage.setItem(AWAITED, '1')
    else storage.removeItem(AWAITED)
    return isIt
  } catch {
    return false
  }
}

/** The ideas that the AI has for a brand. They arrive one after another. */
export function useBrandIdeas({ brand, benefit, language }: IdeasRequest) {
  const [state, setState] = useState({
    ideas: [] as BrandIdea[],
    isRunning: false,
    error: '',
    recovery: null as Recovery | null,
    open: false,
  })
  const followed = useRef<FollowedWork>(null)
  const starting = useRef<AbortController>(null)

  const [actions] = useState(() => {
    function end(): void {
      followed.current?.end()
      starting.current?.abort()
    }

    function take({ ideas = [], status, error, recovery = null }: IdeasAnswer): 'again' | 'over' {
      const isRunning = status === 'running'
      const isTold = wasAwaited(status)
      setState((last) => ({
        ideas,
        isRunning,
        error: !isRunning && (isTold || last.isRunning) ? (error ?? '') : '',
        recovery,
        open: last.open || ideas.length > 0,
      }))
      return isRunning ? 'again' : 'over'
    }

    function follow(): void {
      const query = new URLSearchParams({ brand, benefit, language })
      const failure = 'Ideen konnten nicht geladen werden.'
      followed.current = followWork({
        read: (signal) =>
          apiRequest<IdeasAnswer>(`studio/ideas?${query}`, undefined, {
            signal,
            failure,
            timeoutMs: TIMEOUT_MS,
          }),
        take,
        lost: (error) =>
          setState((last) => ({
            ...last,
            isRunning: last.isRunning && !isGone(error),
            // Nobody waits for ideas that were only looked up.
            error: last.isRunning && isGone(error) ? messageOf(error) : '',
            recovery: null,
          })),
        everyMs: POLL_MS,
      })
    }

    return {
      end,
      load() {
        end()
        follow()
      },
      /** Other ideas, or those that a search which broke off didn't get to. */
      async start(wanted: 'regenerate' | 'goOn'): Promise<void> {
        end()
        const start = new AbortController()
        const { signal } = start
        starting.current = start
        wasAwaited('running')
        setState(({ ideas }) => ({ ideas, isRunning: true, error: '', recovery: null, open: true }))
        const body = { brand, benefit, language, [wanted]: true, async: true }
        try {
          const failure = 'Ideen konnten nicht gestartet werden.'
          const answer = await askOnce<IdeasAnswer>('studio/ideas', body, {
            signal,
            failure,
            timeoutMs: TIMEOUT_MS,
          })
          if (!signal.aborted && take(answer) === 'again') follow()
        } catch (error) {
          if (signal.aborted) return
          wasAwaited('failed')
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
    return actions.end
  }, [actions])
  return { ...state, ...actions }
}
