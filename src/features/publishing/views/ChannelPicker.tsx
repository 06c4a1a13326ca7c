import './ChannelPicker.css'
import type { JSX, RefObject } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ChannelLogo } from '../../../kit/brand-marks.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { Select } from '../../../kit/Select.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { StatusChip } from '../../../kit/status/StatusChip.tsx'
import type { InstagramMediaType } from '../../../models/publishing/preview-targets.ts'
import { makeStatus } from '../../../models/status/status.ts'
import type { AccountProjection } from '../publish-blockers.ts'

export interface ChannelPickerRow {
  channel: string
  name: string
  selected: boolean
  account?: AccountProjection
  /** The accounts to choose from. */
  profiles: readonly { id: string; label: string }[]
  profileId: string
  /** Under the name, where there is nothing to choose from. */
  handle: string
  detail?: string
}

interface ChannelPickerProps {
  rows: readonly ChannelPickerRow[]
  busy: boolean
  instagramMediaType: InstagramMediaType
  /** Missing while no videos can be made. */
  onInstagramMediaType?: (type: InstagramMediaType) => void
  onToggle: (channel: string, on: boolean) => void
  onAccountAction: (channel: string, account: AccountProjection) => void
  onSelectProfile: (channel: string, profileId: string) => void
  onManage: () => void
  list: RefObject<HTMLUListElement | null>
}

/** Where the post goes, and with which account. */
export function ChannelPicker({ rows, list, onManage, ...actions }: ChannelPickerProps): JSX.Element {
  const { t } = useLocale()
  return (
    <section className="publish-section">
      <header className="publish-section-head">
        <h3>{t('Kanäle')}</h3>
        <button type="button" className="publish-link" onClick={onManage}>
          {t('Konten verwalten')}
        </button>
      </header>
      <ul ref={list} className="publish-channels" aria-label={t('Kanäle auswählen')}>
        {rows.map((row) => (
          <Row key={row.channel} row={row} {...actions} />
        ))}
      </ul>
    </section>
  )
}

function Row({
  row,
  busy,
  instagramMediaType,
  onInstagramMediaType,
  onToggle,
  onAccountAction,
  onSelectProfile,
}: Omit<ChannelPickerProps, 'rows' | 'list' | 'onManage'> & { row: ChannelPickerRow }) {
  const { t } = useLocale()
  const { channel, name, selected, account, profiles, profileId, handle, detail } = row
  const picksProfile = selected && profiles.length > 1
  return (
    <li data-channel={channel}>
      <Switch
        checked={selected}
        disabled={busy}
        label={
          channel === 'youtube' ? t('YouTube Short veröffentlichen') : t('{v0} veröffentlichen', { v0: name })
        }
        onChange={(on) => onToggle(channel, on)}
      />
      <ChannelLogo id={channel} />
      <div className="publish-channel-name">
        <b>{name}</b>
        {picksProfile ? (
          <Select
            compact
            label={t('{platform}-Konto', { platform: name })}
            labelHidden
            disabled={busy}
            value={profileId}
            options={[
              ...(profiles.some(({ id }) => id === profileId)
                ? []
                : [{ value: '', label: t('Konto auswählen') }]),
              ...profiles.map(({ id, label }) => ({ value: id, label })),
            ]}
            onChange={(id) => onSelectProfile(channel, id)}
          />
        ) : (
          <span>{handle}</span>
        )}
      </div>
      <div className="publish-channel-end">
        {channel === 'instagram' && selected && onInstagramMediaType ? (
          <>
            <Segmented
              compact
              onPanel
              label={t('Instagram-Format')}
              value={instagramMediaType}
              options={[
                { value: 'carousel', label: t('Karussell'), disabled: busy },
                { value: 'reel', label: t('Reel'), disabled: busy },
              ]}
              onChange={onInstagramMediaType}
            />
            <InfoTip id="publish.instagramFormat" />
          </>
        ) : (
          detail && <span className="publish-channel-detail">{detail}</span>
        )}
        {selected && account?.chip && (
          <StatusChip status={makeStatus(account.chip.state, { label: account.chip.label })} />
        )}
        {selected && account?.action && (
          <Button size="compact" disabled={busy} onClick={() => onAccountAction(channel, account)}>
            {account.action === 'signin' ? t('Anmelden') : t('Verbinden')}
          </Button>
        )}
      </div>
    </li>
  )
}
