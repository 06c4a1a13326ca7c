import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { readResults, refreshResults, syncResults } from '../../clients/results-client.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { TextValues } from '../../locales/translate.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { PLATFORM_IDS, PLATFORM_NAMES, type ResultPlatform } from '../../models/results/result-types.ts'
import type { ResultsState } from '../../models/results/results-state.ts'
import { hasNotice, type LiveSync, NO_NUMBERS, syncNoticeKey } from '../../models/results/sync-status.ts'

const POLL_MS = 30_000
const CONNECT_FIRST: Said = [
  { german: 'Verbinde zuerst TikTok, Instagram oder YouTube unter Einstellungen › Kanäle.' },
]
const PUBLICATION_UPDATED = 'radarez:publication-updated'

export type LiveSyncs = Partial<Record<ResultPlatform, LiveSync>>

export interface SyncNotice {
  channel: ResultPlatform
  status: LiveSync['status']
  code: string
  tone: 'info' | 'warn' | 'err'
  /** German, with a place for the platform's name. */
  text: string
}

/** Said in the language that is shown by then. */
type Said = readonly { german: string; values?: TextValues }[]

/** Shown at once when the page opens again, while newer numbers are on their way. */
let lastKnown: { workspaceId: string; state: ResultsState } | undefined
/** TikTok had no numbers yet when it was asked last. Nobody else knows, so it outlasts the page, until news of it. */
let foundNothing: { workspaceId: string; platforms: ResultsState['platforms'] } | undefined

type EndedSync = LiveSync & {
  channel: ResultPlatform
  /** In the service's own words. */
  why?: string
}

/** What a request that failed altogether says about its platform. */
function failedSync(channel: ResultPlatform, error: unknown): EndedSync {
  const { code, status, message } = error instanceof AppError ? error : {}
  if (!status) return { channel, status: 'error', code: code || 'network' }
  return { channel, status: 'error', code: code || 'sync-failed', ...(!code && { why: message }) }
}

/** The brand's results, kept fresh while somebody looks at them. */
export function useResults() {
  const { t } = useLocale()
  const [state, setState] = useState(() =>
    lastKnown?.workspaceId === activeWorkspaceId() ? lastKnown.state : null,
  )
  /** Every age and period on the screen counts from here. */
  const [nowMs, setNowMs] = useState(Date.now)
  const [error, setError] = useState<Said>([])
  const [notices, setNotices] = useState<SyncNotice[]>([])
  const [remembered] = useState(() =>
    foundNothing?.workspaceId === activeWorkspaceId() ? foundNothing : undefined,
  )
  const [live, setLive] = useState<LiveSyncs>(
    remembered ? { tiktok: { status: 'never-synced', code: NO_NUMBERS } } : {},
  )
  const [syncing, setSyncing] = useState(false)
  /** What was known of the platforms when the last sync ended. */
  const [atEnd, setAtEnd] = useState(remembered?.platforms)
  /** Grows when newer data may exist: whatever was asked before must not overwrite them. */
  const generation = useRef(0)
  const isOpen = useRef(false)

  /** False for an answer that something newer has overtaken. */
  function take(answer: ResultsState | undefined, asked: number): boolean {
    if (!answer || !isOpen.current || asked !== generation.current) return false
    lastKnown = { workspaceId: activeWorkspaceId(), state: answer }
    setState(answer)
    return true
  }

  async function read(): Promise<void> {
    const asked = generation.current
    try {
      if (!take(await readResults(), asked)) return
      setNowMs(Date.now())
      // The service is back, so nobody is told that it is away.
      setNotices((known) => known.filter(({ code }) => code !== 'network'))
      setLive((known) =>
        Object.fromEntries(Object.entries(known).filter(([, { code }]) => code !== 'network')),
      )
      // It said that there are no results.
      if (!state) setError([])
    } catch (failure) {
      if (isOpen.current && !state) {
        setError([{ german: messageOf(failure) || 'Ergebnisse konnten nicht geladen werden.' }])
      }
    }
  }

  /** Has the service measure what is due. */
  async function refresh(): Promise<void> {
    const asked = generation.current
    try {
      const { state: fresh, results = {} } = await refreshResults('open')
      take(fresh, asked)
      if (!isOpen.current) return
      const strangers = PLATFORM_IDS.filter((id) => results[id]?.status === 'account-mismatch')
      if (strangers.length === 0) return
      setError(
        strangers.map((id) => ({
          german: '{channel}: Kontoprofil stimmt nicht überein',
          values: { channel: PLATFORM_NAMES[id] },
        })),
      )
    } catch {
      // The numbers of before stay.
    }
  }

  /** Fetches the platforms' numbers anew, each by itself, so that a slow one holds up no other. */
  async function sync(only?: ResultPlatform): Promise<void> {
    const mayHaveNumbers = (id: ResultPlatform) =>
      !state || state.platforms[id]?.connected === true || id === 'tiktok'
    const wanted = only ? [only] : PLATFORM_IDS.filter(mayHaveNumbers)
    generation.current++
    const asked = generation.current
    setError([])
    setNotices([])
    setAtEnd(undefined)
    const away = only ? [] : PLATFORM_IDS.filter((id) => !wanted.includes(id))
    setLive((known) => ({
      ...known,
      ...Object.fromEntries(away.map((id) => [id, { status: 'not-connected', code: 'not-connected' }])),
      ...Object.fromEntries(wanted.map((id) => [id, { status: 'running' }])),
    }))
    if (wanted.length === 0) {
      setError(CONNECT_FIRST)
      setAtEnd(state?.platforms)
      return
    }
    setSyncing(true)
    const workspaceId = activeWorkspaceId()
    let latest = state
    const takeLatest = (fresh: ResultsState | undefined, since = asked) => {
      if (fresh && take(fresh, since)) latest = fresh
    }
    const ended = await Promise.all(
      wanted.map(async (channel) => {
        const result: EndedSync = await syncResults([channel]).then(
          ({ results = [], state: fresh }) => {
            takeLatest(fresh)
            const found = results.find((entry) => entry.channel === channel)
            return found ?? { channel, status: 'error', code: 'sync-failed' }
          },
          (failure) => failedSync(channel, failure),
        )
        if (isOpen.current) setLive((known) => ({ ...known, [channel]: result }))
        return result
      }),
    )
    // Whatever came in between, as a post that was sent, is older than this one.
    const last = generation.current
    await readResults().then(
      (fresh) => takeLatest(fresh, last),
      () => {},
    )
    const tiktok = ended.find(({ channel }) => channel === 'tiktok')
    if (tiktok) {
      foundNothing =
        tiktok.code === NO_NUMBERS && latest ? { workspaceId, platforms: latest.platforms } : undefined
    }
    if (!isOpen.current) return
    setSyncing(false)
    if (!only && ended.every(({ status }) => status === 'not-connected')) setError(CONNECT_FIRST)
    setAtEnd(latest?.platforms)
    setNowMs(Date.now())
    setNotices(
      ended.filter(hasNotice).map((result) => {
        const { channel, status, code } = result
        const tone = status === 'ok' ? 'info' : status === 'error' ? 'err' : 'warn'
        const text = result.why || syncNoticeKey(result, latest?.platforms)
        return { channel, status, code: code ?? '', tone, text }
      }),
    )
  }

  const open = useEffectEvent(async () => {
    await read()
    if (isOpen.current) await refresh()
  })
  const poll = useEffectEvent(() => {
    if (!document.hidden) void read()
  })
  const publicationChanged = useEffectEvent(() => {
    generation.current++
    void read()
  })
  useEffect(() => {
    isOpen.current = true
    void open()
    const timer = window.setInterval(() => poll(), POLL_MS)
    const becameVisible = () => poll()
    const updated = () => publicationChanged()
    document.addEventListener('visibilitychange', becameVisible)
    window.addEventListener(PUBLICATION_UPDATED, updated)
    return () => {
      isOpen.current = false
      window.clearInterval(timer)
      document.removeEventListener('visibilitychange', becameVisible)
      window.removeEventListener(PUBLICATION_UPDATED, updated)
    }
  }, [])

  /** Somebody may have signed in elsewhere since: that outweighs how the sync ended. */
  const isOutdated = (id: ResultPlatform) =>
    atEnd !== undefined && JSON.stringify(atEnd[id]) !== JSON.stringify(state?.platforms[id])
  const isConnected = PLATFORM_IDS.some((id) => state?.platforms[id]?.connected)
  const said = error === CONNECT_FIRST && isConnected ? [] : error
  return {
    state,
    nowMs,
    error: said.map(({ german, values }) => t(german, values)).join(' '),
    notices: notices.filter(({ channel }) => !isOutdated(channel)),
    live: Object.fromEntries(Object.entries(live).filter(([id]) => !isOutdated(id as ResultPlatform))),
    syncing,
    read,
    sync,
  }
}
