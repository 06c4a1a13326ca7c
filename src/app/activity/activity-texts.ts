import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { getFormattingLocale, type TextValues, t } from '../../locales/translate.ts'
import { STATUS_META } from '../../models/status/status.ts'

const PLACEHOLDER_TITLES = ['Gespeicherter Beitrag', 'Deine Slideshow']

/** The user's own words stay as they are; a title that the product gave is translated. */
export function activityDisplayTitle({ title, label }: Pick<ActivityRow, 'title' | 'label'>): string {
  return title === label || PLACEHOLDER_TITLES.includes(title) ? t(title) : title
}

export function statusLabel({ status }: ActivityRow): string {
  return t(status.label || STATUS_META[status.state].label, status.values as TextValues)
}

export function statusDetail({ status }: ActivityRow): string {
  return status.detail && t(status.detail, status.values as TextValues)
}

/** What is going on, in one line: the step that runs, else the state. */
export function headline(row: ActivityRow): string {
  if (row.status.state !== 'running') return statusLabel(row)
  return statusDetail(row) || t(row.label)
}

/** The small line under a row: how far it is or why it stopped, and when that was. */
export function metaLine(row: ActivityRow, now: number): string {
  const { state, step, steps, count, total, reason } = row.status
  const parts =
    state === 'running'
      ? [
          step !== null && steps !== null && t('Schritt {step} von {steps}', { step, steps }),
          count !== null && total !== null && t('{count} von {total}', { count, total }),
        ]
      : [state === 'failed' && reason ? t(reason) : statusDetail(row)]
  return [...parts, ageText(row.updatedAt, now)].filter(Boolean).join(' · ')
}

function ageText(at: number, now: number): string {
  if (!at) return ''
  const minutes = Math.round((now - at) / 60_000)
  if (minutes <= 0) return t('gerade eben')
  if (minutes < 60) return t('vor {count} Min.', { count: minutes })
  return new Intl.DateTimeFormat(getFormattingLocale(), { hour: '2-digit', minute: '2-digit' }).format(at)
}

export function openingLabel({ creationId, publicationId, route, draftId }: ActivityRow): string {
  if (creationId) return t('Erstellung öffnen')
  if (publicationId) return t('Beitrag öffnen')
  if (route === 'discover') return t('Vorlagen öffnen')
  return t(draftId ? 'Entwurf öffnen' : 'Öffnen')
}
