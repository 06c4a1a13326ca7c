import { Clock, Hand, RotateCcw, X } from 'lucide'
import { useLayoutEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { ActivityPopover } from './ActivityCenter.tsx'
import { activityDisplayTitle, statusDetail, statusLabel } from './activity-texts.ts'

const MOST_TICKETS = 4

/**
 * Running work in the rail: as much as it has room for, and how much more there is. The editor has no top bar, so all of
 * it opens here.
 */
export function RunTickets({ collapsed, editor = false }: { collapsed: boolean; editor?: boolean }) {
  const { t } = useLocale()
  const activity = useActivityCenter()
  const box = useRef<HTMLDivElement>(null)
  const more = useRef<HTMLButtonElement>(null)
  const [room, setRoom] = useState(MOST_TICKETS)
  const count = activity?.tickets.length ?? 0

  useLayoutEffect(() => {
    const { current } = box
    if (!current || count === 0) return
    const measure = () => setRoom(ticketsWithRoom(current, count))
    measure()
    const observer = new ResizeObserver(measure)
    for (const element of [current, ...current.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [count])

  if (!activity || count === 0) return null
  const order = ({ status }: ActivityRow) =>
    status.state === 'running' ? 0 : status.state === 'needs-you' ? 1 : 2
  const tickets = activity.tickets.toSorted((a, b) => order(a) - order(b)).slice(0, MOST_TICKETS)
  const shown = Math.min(room, tickets.length)
  const { running, attention } = activity
  // As the list says it, which opens here.
  const inAll =
    running.length > 0
      ? t('{count} aktiv', { count: running.length })
      : t('Braucht dich: {count}', { count: attention.length })
  return (
    <div ref={box} className="run-tickets">
      {tickets.map((row, index) => (
        <RunTicket key={row.key} row={row} collapsed={collapsed} hasRoom={index < shown} />
      ))}
      <button
        ref={more}
        type="button"
        className="run-tickets-more"
        data-no-room={shown === count || undefined}
        onClick={() => activity.setPanelOpen(true)}
      >
        {shown === 0 ? inAll : t('+{count} weitere', { count: count - shown })}
      </button>
      {editor && <ActivityPopover anchor={more} open={activity.panelOpen} side="right" />}
    </div>
  )
}

/** What has no room stays in the box, unseen, so that it can be measured. */
function ticketsWithRoom(box: HTMLElement, count: number): number {
  const gap = Number.parseFloat(getComputedStyle(box).rowGap)
  const heights = Array.from(box.children, (child) => (child as HTMLElement).offsetHeight + gap)
  const more = heights.pop() ?? 0
  const free = box.clientHeight + gap
  const needed = (tickets: number) => heights.slice(0, tickets).reduce((sum, height) => sum + height, 0)
  let room = heights.length
  while (room > 0 && needed(room) + (room < count ? more : 0) > free) room--
  return room
}

function RunTicket({ row, collapsed, hasRoom }: { row: ActivityRow; collapsed: boolean; hasRoom: boolean }) {
  const { t } = useLocale()
  const activity = useActivityCenter()
  if (!activity) return null
  const { status } = row
  const title = activityDisplayTitle(row, t)
  const isRunning = status.state === 'running'
  const needsYou = status.state === 'needs-you'
  const state = status.stalled ? 'Hängt' : needsYou ? 'Braucht dich' : isRunning ? 'Läuft' : 'Wartet'
  // Work without words of the user's is called by its kind alone.
  const isNamed = row.title !== row.label
  const button = (
    <button
      type="button"
      className="run-ticket-open"
      aria-current={activity.isShown(row) ? 'page' : undefined}
      onClick={() => activity.open(row)}
    >
      <span className="run-ticket-head">
        <span className="visually-hidden">{t(state)}: </span>
        {isRunning ? <Spinner size={14} /> : <Icon icon={needsYou ? Hand : Clock} size={14} />}
        <strong>{t(row.label)}</strong>
      </span>
      {isNamed && (
        <span className="run-ticket-title">
          <span className="visually-hidden">· </span>
          {title}
        </span>
      )}
      <span className="run-ticket-line">{ticketLine(row, t)}</span>
    </button>
  )
  return (
    <article className="run-ticket" data-state={status.state} data-no-room={!hasRoom || undefined}>
      {/* It also names a button of which only the icon shows; else its own words do. */}
      {collapsed ? (
        <Tooltip label={`${t(state)}: ${t(row.label)}${isNamed ? ` · ${title}` : ''}`} side="right">
          {button}
        </Tooltip>
      ) : (
        button
      )}
      <span className="run-ticket-actions">
        {status.stalled && activity.canRestart(row) && (
          <IconButton
            size="compact"
            icon={RotateCcw}
            label={`${t('Neu starten')}: ${title}`}
            disabled={activity.stopping !== ''}
            onClick={() => isUnseen() || void activity.restart(row)}
          />
        )}
        {activity.canStop(row) && (
          <IconButton
            size="compact"
            icon={X}
            label={`${t('Abbrechen')}: ${title}`}
            disabled={activity.stopping !== ''}
            onClick={() => isUnseen() || void activity.stop(row)}
          />
        )}
      </span>
      <StatusProgress status={status} compact />
    </article>
  )
}

function ticketLine({ status }: ActivityRow, t: ReturnType<typeof useLocale>['t']): string {
  const { state, stalled, count, total } = status
  const detail = statusDetail(status, t)
  if (stalled) return t('Hängt – neu starten?')
  if (state === 'needs-you') return t(status.next, status.values as TextValues)
  if (state === 'waiting') return detail ? t('Wartet · {what}', { what: detail }) : statusLabel(status, t)
  const progress = count !== null && total !== null && t('{count} von {total}', { count, total })
  return [detail || statusLabel(status, t), progress].filter(Boolean).join(' · ')
}
