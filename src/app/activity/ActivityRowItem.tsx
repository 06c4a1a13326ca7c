import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ActivityCenterValue } from '../../features/activity/activity-context.ts'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { recoveryWay } from '../../features/ai/recovery-ways.ts'
import { useOpenRecovery } from '../../features/ai/use-open-recovery.ts'
import { PostStepButtons } from '../../features/publications/PostStepButtons.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { StatusChip, statusIcons } from '../../kit/status/StatusChip.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import { needsAttention } from '../../models/status/status-states.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { activityDisplayTitle, headline, metaLine, openingLabel, statusLabel } from './activity-texts.ts'

interface ActivityRowItemProps {
  row: ActivityRow
  activity: ActivityCenterValue
  /** What the section offers for its notices. */
  notice?: 'dismiss' | 'restore'
}

export function ActivityRowItem({ row: stored, activity, notice }: ActivityRowItemProps) {
  const { t } = useLocale()
  const images = stored.kind === 'adaptation-job' || stored.kind === 'sticker-job'
  const recovery = useOpenRecovery(stored.status.recovery, { images }) ?? undefined
  // What it said helps has been done.
  const next = recovery === stored.status.recovery ? stored.status.next : 'Erneut versuchen'
  const row = { ...stored, status: { ...stored.status, recovery, next } }
  const { status, channels = [] } = row
  const title = activityDisplayTitle(row, t)
  const isRunning = status.state === 'running'
  const canAct = hasWayOn(row, activity)
  return (
    <article className="activity-row" data-state={status.state}>
      <span className="activity-mark">
        {isRunning ? <Spinner size={18} /> : <Icon icon={statusIcons[status.state]} size={18} />}
      </span>
      <div className="activity-body">
        <button
          type="button"
          className="activity-open"
          aria-label={`${t(row.label)}: ${title} · ${statusLabel(status, t)} · ${openingLabel(row, t)}`}
          onClick={() => activity.open(row)}
        >
          <strong>{headline(row, t)}</strong>
          <span>{title}</span>
        </button>
        {channels.length > 1 && (
          <div className="activity-channels">
            {channels.map(({ channel, status: state }) => (
              <span key={channel} className="activity-channel">
                {platformName(channel)} <StatusChip status={state} size="sm" hidePlatform />
              </span>
            ))}
          </div>
        )}
        <StatusProgress status={status} compact />
        <p className="activity-meta">{metaLine(row, activity.now, t)}</p>
        {status.next && !isRunning && status.state !== 'succeeded' && !canAct && (
          <p className="activity-meta">
            {t('Nächster Schritt:')} {t(status.next, status.values)}
          </p>
        )}
        {status.reason === 'browser' && !activity.canOpenBrowser(row) && (
          <p className="activity-meta">{t('Den Recherche-Browser öffnest du in Radarez auf deinem Mac.')}</p>
        )}
        <RowActions row={row} activity={activity} notice={notice} />
      </div>
    </article>
  )
}

const isPausedSearch = ({ reason }: StatusRecord) => reason === 'legacy-manual-resume'

/** Whether one of the row's own buttons settles it. */
const hasWayOn = (row: ActivityRow, activity: ActivityRowItemProps['activity']): boolean =>
  recoveryWay(row.status) !== null ||
  row.post !== undefined ||
  isPausedSearch(row.status) ||
  activity.canRestart(row) ||
  activity.canOpenBrowser(row)

function RowActions({ row, activity, notice }: ActivityRowItemProps) {
  const { t } = useLocale()
  const { status } = row
  const { stopping } = activity
  const isOver = activity.recent.some(({ key }) => key === row.key)
  const isRestarting = stopping === `${row.key}:restart`
  const isStopping = stopping === row.key
  // What its person has settled in the browser goes on where it was.
  const restartLabel = status.reason === 'browser' ? 'Suche fortsetzen' : 'Neu starten'
  const common = { size: 'compact', disabled: stopping !== '' } as const
  const actions = [
    status.recovery && recoveryWay(status) && (
      <RecoveryButton key="recovery" recovery={status.recovery} {...common} />
    ),
    row.post && needsAttention(status) && (
      <PostStepButtons
        key="post-steps"
        post={row.post}
        most={1}
        size="compact"
        quiet
        onOpen={() => activity.open(row)}
        onRenew={(wish) => activity.renew(wish)}
      />
    ),
    isPausedSearch(status) && (
      <Button key="resume" {...common} onClick={() => void activity.resume(row)}>
        {t('Suche fortsetzen')}
      </Button>
    ),
    activity.canOpenBrowser(row) && (
      <Button key="browser" {...common} onClick={() => void activity.openResearchBrowser()}>
        {t('Recherche-Browser öffnen')}
      </Button>
    ),
    // What a person stopped is over, and can go on all the same.
    (!isOver || row.steps) && activity.canRestart(row) && (
      <Button
        key="restart"
        {...common}
        look={status.stalled || status.state === 'failed' ? 'primary' : 'neutral'}
        onClick={() => isUnseen() || void activity.restart(row)}
      >
        {t(isRestarting ? 'Wird neu gestartet …' : row.steps ? 'Erstellung fortsetzen' : restartLabel)}
      </Button>
    ),
    !isOver && activity.canStop(row) && (
      <Button key="stop" {...common} onClick={() => isUnseen() || void activity.stop(row)}>
        {t(isStopping ? 'Wird abgebrochen …' : 'Abbrechen')}
      </Button>
    ),
    status.state === 'succeeded' && status.evidenceUrl && (
      <a key="post" className="activity-link" href={status.evidenceUrl} target="_blank" rel="noreferrer">
        {t('Beitrag ansehen')}
      </a>
    ),
    // What went wrong is settled where it was set up.
    needsAttention(status) && !hasWayOn(row, activity) && (
      <Button key="open" {...common} onClick={() => activity.open(row)}>
        {openingLabel(row, t)}
      </Button>
    ),
    notice && (notice === 'dismiss' || activity.isDismissed(row)) && (
      <Button
        key="notice"
        {...common}
        look="plain"
        onClick={unlessDoubled(() => (notice === 'dismiss' ? activity.dismiss(row) : activity.restore(row)))}
      >
        {t(notice === 'dismiss' ? 'Hinweis ausblenden' : 'Wiederherstellen')}
      </Button>
    ),
  ].filter(Boolean)
  return actions.length > 0 && <div className="activity-actions">{actions}</div>
}
