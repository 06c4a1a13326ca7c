import { Check, X } from 'lucide'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ActivityCenterValue } from '../../features/activity/activity-context.ts'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import { ActivityRowItem } from './ActivityRowItem.tsx'

interface ActivityPanelProps {
  activity: ActivityCenterValue
  onClose: () => void
}

/** Everything that needs the user, runs, or has just ended. */
export default function ActivityPanel({ activity, onClose }: ActivityPanelProps) {
  const { t } = useLocale()
  const phone = usePhoneLayout()
  const [showHidden, setShowHidden] = useState(false)
  const { running, attention, recent, hidden, unread, loading, error, markRead } = activity
  const isEmpty = running.length + attention.length + recent.length === 0
  const summary = [
    running.length > 0 && t('{count} aktiv', { count: running.length }),
    attention.length > 0 && t('Braucht dich: {count}', { count: attention.length }),
  ]

  const news = unread.map(({ signature }) => signature).join('\n')
  const read = useEffectEvent(() => {
    if (unread.length > 0) markRead(unread)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is in sight counts as read
  useEffect(() => read(), [news])

  return (
    <div className="activity-panel">
      <header className="activity-head">
        {/* On phones the sheet has a head of its own. */}
        {!phone && <h2>{t('Aktivität')}</h2>}
        <p>{summary.filter(Boolean).join(' · ') || t('Alles ruhig')}</p>
        {!phone && <IconButton icon={X} label={t('Aktivität schließen')} onClick={onClose} />}
      </header>
      {error && (
        <p className="activity-error" role="alert">
          {t(error)}
        </p>
      )}
      {isEmpty && <Quiet loading={loading} />}
      <Section title={t('Braucht dich')} rows={attention}>
        {(row) => <ActivityRowItem row={row} activity={activity} notice="dismiss" />}
      </Section>
      <Section title={t('Läuft gerade')} rows={running}>
        {(row) => <ActivityRowItem row={row} activity={activity} />}
      </Section>
      <Section title={t('Zuletzt')} rows={recent}>
        {(row) => <ActivityRowItem row={row} activity={activity} />}
      </Section>
      {hidden.length > 0 && (
        <button
          type="button"
          className="activity-hidden"
          aria-expanded={showHidden}
          onClick={() => setShowHidden(!showHidden)}
        >
          {showHidden
            ? t('Ausgeblendete zuklappen')
            : t('Ausgeblendete Hinweise ({v0})', { v0: hidden.length })}
        </button>
      )}
      {showHidden && (
        <Section rows={hidden}>
          {(row) => <ActivityRowItem row={row} activity={activity} notice="restore" />}
        </Section>
      )}
    </div>
  )
}

function Section({
  title,
  rows,
  children,
}: {
  title?: string
  rows: ActivityRow[]
  children: (row: ActivityRow) => ReactNode
}) {
  if (rows.length === 0) return null
  return (
    <section className="activity-section">
      {title && <h3>{title}</h3>}
      <ul>
        {rows.map((row) => (
          <li key={row.key}>{children(row)}</li>
        ))}
      </ul>
    </section>
  )
}

function Quiet({ loading }: { loading: boolean }) {
  const { t } = useLocale()
  if (loading) return <p className="activity-quiet">{t('Wird geladen …')}</p>
  return (
    <div className="activity-quiet">
      <Icon icon={Check} size={18} />
      <p>{t('Nichts läuft gerade. Fertige Abläufe der letzten 24 Stunden erscheinen hier.')}</p>
    </div>
  )
}
