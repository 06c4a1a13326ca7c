import './WeekCalendar.css'
import { ChevronLeft, ChevronRight } from 'lucide'
import { type JSX, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { DayColumn, type DayPlan } from './DayColumn.tsx'
import { dayAndMonth, shortWeekday } from './plan-dates.ts'
import { type DayColumn as Day, lastWeek, sameDay } from './week-model.ts'

/** Days with more posts than this show them without pictures. */
const ROOMY_POSTS = 6

interface WeekCalendarProps extends Omit<DayPlan, 'isDense' | 'limit'> {
  columns: readonly Day[]
  /** Weeks from this one on. */
  offset: number
  /** To the next week or the one before. */
  onTurn: (weeks: 1 | -1) => void
  /** The name of the post that is carried to its time. */
  carriedTitle: string
  onLetGo: () => void
}

/** Seven days of planned posts, and the times that are still free. */
export function WeekCalendar({
  columns,
  offset,
  onTurn,
  carriedTitle,
  onLetGo,
  ...day
}: WeekCalendarProps): JSX.Element {
  const { t } = useLocale()
  const isPhone = usePhoneLayout()
  const grid = useRef<HTMLOListElement>(null)
  /** On phones, days without posts take no room until somebody asks for one. */
  const [asked, setAsked] = useState(0)
  const approvalsOf = (column: Day) =>
    day.approvals.filter(({ slotAt }) => sameDay(new Date(slotAt), column.day))
  const isEmpty = columns.every(
    (column) => column.jobs.length + column.free.length + approvalsOf(column).length === 0,
  )
  const isDense = !isPhone && columns.some((column) => column.jobs.length > ROOMY_POSTS)
  const limit = useGrowingLimit(
    columns[0]!.day.getTime(),
    Math.max(...columns.map(({ jobs, free }) => jobs.length + free.length)),
  )
  const [monday, sunday] = [columns[0]!.day, columns[6]!.day]
  const turn = (weeks: 1 | -1) => {
    if (grid.current) keepInView(grid.current)
    onTurn(weeks)
  }
  return (
    <section className="plan-week" aria-label={t('Woche')}>
      <header>
        <h2>{offset === 0 ? t('Diese Woche') : `${dayAndMonth(monday)} – ${dayAndMonth(sunday)}`}</h2>
        {day.carried && (
          <p className="plan-carrying" role="status">
            {t('Wähle einen Termin für „{title}“.', { title: carriedTitle })}{' '}
            <Button look="plain" size="compact" onClick={onLetGo}>
              {t('Abbrechen')}
            </Button>
          </p>
        )}
        <span className="plan-week-turn">
          <IconButton
            icon={ChevronLeft}
            label={t('Vorherige Woche')}
            disabled={offset === 0}
            onClick={() => turn(-1)}
          />
          <IconButton
            icon={ChevronRight}
            label={t('Nächste Woche')}
            disabled={offset === lastWeek()}
            onClick={() => turn(1)}
          />
        </span>
      </header>
      {isEmpty && day.isLoaded && (
        <p className="plan-note">{t('In dieser Woche ist noch nichts geplant.')}</p>
      )}
      {isPhone && (
        <nav className="plan-strip" aria-label={t('Woche')}>
          {columns.map((column, index) => (
            <button
              key={column.day.getTime()}
              type="button"
              aria-current={column.today ? 'date' : undefined}
              data-busy={column.jobs.length + approvalsOf(column).length > 0 || undefined}
              onClick={() => {
                flushSync(() => setAsked(column.day.getTime()))
                grid.current?.children[index]?.scrollIntoView({ block: 'center' })
              }}
            >
              {shortWeekday(column.day)} <strong>{column.day.getDate()}</strong>
            </button>
          ))}
        </nav>
      )}
      <ol
        ref={grid}
        className="plan-days"
        data-carrying={day.carried ? '' : undefined}
        onKeyDown={moveAmongTimes}
      >
        {columns.map((column) => (
          <DayColumn
            key={column.day.getTime()}
            {...day}
            column={column}
            isAskedFor={isPhone && column.day.getTime() === asked}
            approvals={approvalsOf(column)}
            isDense={isDense}
            limit={limit}
          />
        ))}
      </ol>
    </section>
  )
}

/** Another week is often shorter, at least at first: the page must not move away from under the pointer. */
function keepInView(days: HTMLElement): void {
  const { scrollHeight } = document.documentElement
  const below = scrollHeight - window.scrollY - window.innerHeight
  days.style.setProperty('--plan-seen', `${Math.max(0, days.offsetHeight - below)}px`)
}

const POSTS_PER_FRAME = 2

/** How many posts a day shows: a full week takes a few frames, so that none of them is long. */
function useGrowingLimit(week: number, most: number): number {
  const [grown, setGrown] = useState({ week, limit: POSTS_PER_FRAME })
  // A week that was whole begins anew when somebody comes back to it.
  if (grown.week !== week) setGrown({ week, limit: POSTS_PER_FRAME })
  const limit = grown.week === week ? grown.limit : POSTS_PER_FRAME
  const isWhole = limit >= most
  useEffect(() => {
    if (isWhole) return
    const frame = requestAnimationFrame(() => setGrown({ week, limit: limit + POSTS_PER_FRAME }))
    return () => cancelAnimationFrame(frame)
  }, [week, limit, isWhole])
  return isWhole ? Number.POSITIVE_INFINITY : limit
}

const steps: Partial<Record<string, [days: number, times: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** The arrow keys lead from post to post across the days; with a post in hand, from free time to free time. */
function moveAmongTimes(event: KeyboardEvent<HTMLElement>): void {
  const step = steps[event.key]
  const from = event.target as HTMLElement
  if (!step || from.closest('form')) return
  const [days, times] = step
  const isCarrying = event.currentTarget.dataset.carrying !== undefined
  const wanted = isCarrying ? '.plan-free:enabled' : 'button:enabled:not([data-aside])'
  const columns = [...event.currentTarget.children]
  const targets = columns.map((column) => [...column.querySelectorAll<HTMLElement>(wanted)])
  const index = columns.findIndex((column) => column.contains(from))
  const row = targets[index]?.indexOf(from) ?? -1
  let next: HTMLElement | undefined = targets[index]?.[row + times]
  if (days !== 0) {
    const further = days > 0 ? targets.slice(index + 1) : targets.slice(0, index).reverse()
    const column = further.find(({ length }) => length > 0)
    next = column?.[Math.min(Math.max(row, 0), column.length - 1)]
  }
  if (!next) return
  event.preventDefault()
  next.focus()
}
