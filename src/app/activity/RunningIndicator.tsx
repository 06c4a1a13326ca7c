import { ChevronRight, Clock } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { activityDisplayTitle, statusLabel } from './activity-texts.ts'

/** On phones: what runs elsewhere, above the tab bar. */
export function RunningIndicator({ page }: { page: string }) {
  const { t } = useLocale()
  const activity = useActivityCenter()
  const elsewhere = activity?.running.filter((row) => row.route !== page && !activity.isShown(row)) ?? []
  const shown = elsewhere.find(({ status }) => status.state === 'running') ?? elsewhere[0]
  if (!activity || !shown) return null
  const isRunning = shown.status.state === 'running'
  // One that is planned for another day would seem to go out now.
  const isWaitingPost = shown.kind === 'publication' && !isRunning
  const what = isWaitingPost ? statusLabel(shown.status, t) : t(shown.label)
  const text = [...new Set([what, activityDisplayTitle(shown, t)])].join(' · ')
  return (
    <button
      type="button"
      className="running-indicator"
      aria-label={`${t(isRunning ? 'Läuft gerade' : 'Wartet')}: ${text}`}
      onClick={() => activity.open(shown)}
    >
      {isRunning ? <Spinner size={16} /> : <Icon icon={Clock} size={16} />}
      <span className="running-indicator-text">{text}</span>
      {elsewhere.length > 1 && <span>{t('+{count} weitere', { count: elsewhere.length - 1 })}</span>}
      <Icon icon={ChevronRight} size={16} />
      <StatusProgress status={shown.status} compact />
    </button>
  )
}
