import { ChevronRight } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { activityDisplayTitle } from './activity-texts.ts'

/** On phones: what runs elsewhere, above the tab bar. */
export function RunningIndicator({ page }: { page: string }) {
  const { t } = useLocale()
  const activity = useActivityCenter()
  const elsewhere = activity?.running.filter(({ route }) => route !== page) ?? []
  const shown = elsewhere.find(({ status }) => status.state === 'running') ?? elsewhere[0]
  if (!activity || !shown) return null
  const names = new Set([t(shown.label), activityDisplayTitle(shown, t)])
  const text = [...names].join(' · ')
  return (
    <button
      type="button"
      className="running-indicator"
      aria-label={`${t('Läuft gerade')}: ${text}`}
      onClick={() => activity.open(shown)}
    >
      <Spinner size={16} />
      <span className="running-indicator-text">{text}</span>
      {elsewhere.length > 1 && <span>{t('+{count} weitere', { count: elsewhere.length - 1 })}</span>}
      <Icon icon={ChevronRight} size={16} />
      <StatusProgress status={shown.status} compact />
    </button>
  )
}
