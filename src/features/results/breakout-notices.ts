import { useEffect } from 'react'
import { activeWorkspaceId, workspaceFetch } from '../../clients/workspace-scope.ts'
import { getCurrentLocale, translate } from '../../locales/translate.ts'
import { isRecord, listOf, recordOf } from '../../models/core/json.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { PLATFORM_NAMES } from '../../models/results/result-types.ts'
import type { Breakout } from '../../models/results/results-state.ts'
import { formatTimes } from './results-format.ts'

// A post of one's own that suddenly does well is worth a word from the computer: silent, and at most once a day
// for each account.

const SWITCH_KEY = 'radarez:breakout-notify'
const NOTIFIED_KEY = 'radarez:breakout-notified'
const CHANGED_EVENT = 'radarez:breakout-notify-changed'
const RECENT_MS = 172_800_000
const GAP_MS = 86_400_000
const POLL_MS = 900_000
const REQUEST_LIMIT_MS = 15_000

type LastNotified = Record<string, number>

function readStored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

function store(key: string, value: unknown): boolean {
  try {
    localStorage.setItem(key, JSON.stringify(value))
    return true
  } catch {
    return false
  }
}

export const breakoutNotifyEnabled = (): boolean => readStored(SWITCH_KEY) === true

export function setBreakoutNotify(on: boolean): void {
  store(SWITCH_KEY, on)
  window.dispatchEvent(new Event(CHANGED_EVENT))
}

const isBreakout = (value: unknown): value is Breakout =>
  isRecord(value) && !Number.isNaN(Date.parse(String(value.at)))

/** Newest first, and of those found together the strongest. */
export function recentBreakouts(breakouts: unknown, nowMs: number): Breakout[] {
  return listOf(breakouts)
    .filter(isBreakout)
    .filter(({ at }) => nowMs - Date.parse(at) <= RECENT_MS)
    .sort((a, b) => Date.parse(b.at) - Date.parse(a.at) || b.score - a.score)
}

const accountKey = ({ channel, accountId }: Breakout): string => `${channel}:${accountId || channel}`

/** What is new since each account's last notice, the strongest post first. */
export function breakoutNotices(
  breakouts: unknown,
  lastNotified: LastNotified,
  nowMs: number,
): { notify: { account: string; items: Breakout[] }[]; last: LastNotified } {
  const fresh = new Map<string, Breakout[]>()
  for (const breakout of listOf(breakouts).filter(isBreakout)) {
    const account = accountKey(breakout)
    const known = lastNotified[account]
    const last = isFiniteNumber(known) ? known : 0
    if (Date.parse(breakout.at) <= last || nowMs - last < GAP_MS) continue
    fresh.set(account, [...(fresh.get(account) ?? []), breakout])
  }
  const notify = [...fresh].map(([account, items]) => ({
    account,
    items: items.sort((a, b) => b.score - a.score),
  }))
  const times = Object.fromEntries(notify.map(({ account }) => [account, nowMs]))
  return { notify, last: { ...lastNotified, ...times } }
}

function show(items: readonly Breakout[]): void {
  const t = (text: string, values?: Record<string, string | number>) =>
    translate(getCurrentLocale(), text, values)
  const [first] = items
  if (!first) return
  const more = items.length - 1
  const body = t('„{title}“ liegt bei {x} typisch.', {
    title: first.title || t('Beitrag'),
    x: formatTimes(first.score),
  })
  try {
    new Notification(t('{platform}: neuer Ausreißer', { platform: PLATFORM_NAMES[first.channel] ?? '' }), {
      body: more > 0 ? `${body} ${t('+{n} weitere', { n: more })}` : body,
      silent: true,
    })
  } catch {
    // Phones know the name, but make none.
  }
}

async function poll(isCurrent: () => boolean): Promise<void> {
  if (!isCurrent() || !breakoutNotifyEnabled() || Notification.permission === 'denied') return
  const response = await workspaceFetch('/api/results/breakouts', {
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  })
  const { breakouts } = response.ok ? recordOf(await response.json()) : {}
  if (!isCurrent()) return
  const stored = recordOf(readStored(NOTIFIED_KEY)) as LastNotified
  const { notify, last } = breakoutNotices(breakouts, stored, Date.now())
  // Written first: better no notice than the same one twice.
  if (notify.length === 0 || !store(NOTIFIED_KEY, last)) return
  if (Notification.permission !== 'granted' && (await Notification.requestPermission()) !== 'granted') return
  for (const { items } of notify) show(items)
}

/** Asks for new ones every quarter of an hour, inside the desktop program only. */
export function useBreakoutNotifications({
  enabled = false,
  workspaceId = activeWorkspaceId(),
}: {
  enabled?: boolean
  workspaceId?: string
}): void {
  useEffect(() => {
    if (!enabled || !('Notification' in window)) return
    let isStopped = false
    const isCurrent = () => !isStopped && activeWorkspaceId() === workspaceId
    const ask = () => void poll(isCurrent).catch(() => {})
    ask()
    const timer = window.setInterval(ask, POLL_MS)
    window.addEventListener(CHANGED_EVENT, ask)
    return () => {
      isStopped = true
      window.clearInterval(timer)
      window.removeEventListener(CHANGED_EVENT, ask)
    }
  }, [enabled, workspaceId])
}
