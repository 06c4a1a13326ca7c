import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { CLOCK_TIME, getFormattingLocale, type TextValues } from '../../locales/translate.ts'
import { calendarDays } from '../../models/core/calendar-days.ts'
import { STATUS_META } from '../../models/status/status-states.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

type Translate = (german: string, values?: TextValues) => string

/** Names the one toast that tells when work has ended. */
export const FINISH_TOAST = 'activity'

const PLACEHOLDER_TITLES = ['Gespeicherter Beitrag', 'Deine Slideshow']

/** Whether the product gave the title, which is German then. */
export const isPlaceholder = ({ title, label }: ActivityRow): boolean =>
  title === label || PLACEHOLDER_TITLES.includes(title)

/** The user's own words stay as they are; a title that the product gave is translated. */
export const activityDisplayTitle = (row: ActivityRow, t: Translate): string =>
  isPlaceholder(row) ? t(row.title) : row.title

export function statusLabel(status: StatusRecord, t: Translate): string {
  return t(status.label || STATUS_META[status.state].label, status.values as TextValues)
}

export function statusDetail(status: StatusRecord, t: Translate): string {
  return status.detail && t(status.detail, status.values as TextValues)
}

/** What is going on, in one line: the step that runs, else the state. */
export function headline({ status, label }: ActivityRow, t: Translate): string {
  if (status.state === 'running') return statusDetail(status, t) || t(label)
  // The section above says so already.
  return status.label === STATUS_META['needs-you'].label ? t(label) : statusLabel(status, t)
}

/** The small line under a row: how far it is or why it stopped, and when that was. */
export function metaLine(row: ActivityRow, now: number, t: Translate): string {
  const { state, step, steps, count, total, reason } = row.status
  const why = state === 'failed' && reason ? t(reason) : statusDetail(row.status, t)
  const parts =
    state === 'running'
      ? [
          step !== null && steps !== null && t('Schritt {step} von {steps}', { step, steps }),
          count !== null && total !== null && t('{count} von {total}', { count, total }),
        ]
      : [row.troubled && why ? `${row.troubled}: ${why}` : why]
  // The age stays in one piece where the line breaks.
  const age = ageText(row.updatedAt, now, t).replaceAll(' ', '\u00a0')
  return [...parts, age].filter(Boolean).join('\u00a0· ')
}

function ageText(at: number, now: number, t: Translate): string {
  if (!at) return ''
  const minutes = Math.round((now - at) / 60_000)
  if (minutes <= 0) return t('gerade eben')
  if (minutes < 60) return t('vor {count} Min.', { count: minutes })
  const date = calendarDays(at, now) > 0 && ({ day: 'numeric', month: 'short' } as const)
  return new Intl.DateTimeFormat(getFormattingLocale(), { ...date, ...CLOCK_TIME }).format(at)
}

export function openingLabel(
  { kind, creationId, publicationId, postId, route, draftId }: ActivityRow,
  t: Translate,
): string {
  if (creationId) return t('Erstellung öffnen')
  if (publicationId || postId || kind === 'channel-post') return t('Beitrag öffnen')
  if (route === 'discover') return t('Vorlagen öffnen')
  return t(draftId && route !== 'plan' ? 'Entwurf öffnen' : 'Öffnen')
}
