import './PostAgain.css'
import { Check, ChevronDown, RotateCw, X } from 'lucide'
import { type JSX, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { usePublicationHistory } from '../../clients/publication-history-client.ts'
import {
  brandOf,
  isLiveElsewhere,
  mayBeLiveUnseen,
  preselectedRepublishChannels,
  republishAvailability,
  republishChannels,
} from '../../clients/publication-recovery.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { DismissScopeContext, useDismissScope } from '../../kit/floating/dismiss-scope.ts'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postState, showsEarlier } from '../../models/publishing/post-steps.ts'
import type { ResultRow } from './channel-rows.ts'
import { RepublishAction } from './RepublishAction.tsx'
import { ChannelRecreatePanel, canRecreateChannel } from './recovery/ChannelRecreatePanel.tsx'
import { canRecreateYoutube, YoutubeRecreatePanel } from './recovery/YoutubeRecreatePanel.tsx'

interface PostAgainProps {
  job: ListedPublication
  rows: readonly ResultRow[]
  disabled: boolean
  /** Its draft was deleted for good. */
  lacksDraft?: boolean
  onResult?: (publication: ListedPublication) => void
}

/** The same post once more, or on a channel that it has not been on; nothing where neither can be done. */
export function PostAgain({
  job,
  rows,
  disabled,
  lacksDraft = false,
  onResult,
}: PostAgainProps): JSX.Element | null {
  const { t } = useLocale()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // The panel's content outlives its popover: a preparation in it goes on when somebody presses beside it.
  const [host] = useState(() => document.createElement('div'))
  const hostRef = useRef(host)
  const scope = useDismissScope(hostRef)
  const close = () => setOpen(false)
  const label = t('Erneut senden / auf weiterem Kanal')
  const isOffered =
    republishAvailability(job, undefined, brandOf(job)).visible ||
    rows.some(({ channel }) => canRecreate(job, channel))
  if (!isOffered) return null
  return (
    <>
      <Button
        ref={button}
        look="plain"
        icon={RotateCw}
        trailing={ChevronDown}
        disabled={disabled}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {label}
      </Button>
      <Popover
        open={open}
        anchor={button}
        side="top"
        align="start"
        width={460}
        label={label}
        sheetOnPhone
        sheetTitle={label}
        onClose={close}
      >
        <Placed host={host} scope={scope} />
      </Popover>
      {createPortal(
        <DismissScopeContext value={scope}>
          <div className="post-again">
            <Choice
              key={job.id}
              job={job}
              rows={rows}
              lacksDraft={lacksDraft}
              onClose={close}
              onResult={(publication) => {
                close()
                onResult?.(publication)
              }}
            />
          </div>
        </DismissScopeContext>,
        host,
      )}
    </>
  )
}

/** Shows an element that somebody else fills. */
function Placed({ host, scope }: { host: HTMLElement; scope: ReturnType<typeof useDismissScope> }) {
  const place = useRef<HTMLDivElement>(null)
  const around = useContext(DismissScopeContext)
  useLayoutEffect(() => {
    place.current?.append(host)
    return () => host.remove()
  }, [host])
  useEffect(() => around?.adopt(scope), [around, scope])
  return <div ref={place} />
}

const canRecreate = (job: ListedPublication, channel: string): boolean =>
  channel === 'youtube' ? canRecreateYoutube(job) : canRecreateChannel(job, channel)

function Choice({
  job,
  rows,
  lacksDraft,
  onClose,
  onResult,
}: Required<Omit<PostAgainProps, 'disabled'>> & { onClose: () => void }) {
  const { t } = useLocale()
  const { visible, disabled } = republishAvailability(job, undefined, brandOf(job))
  const offered = republishChannels(job)
  const { publications } = usePublicationHistory({ workspaceId: brandOf(job) })
  /** Each of the two ways has a choice of its own, and an attempt can change from one to the other. */
  const [choice, setChoice] = useState<{ isAnew: boolean; channels: readonly string[] }>()
  const picked =
    choice?.isAnew === visible
      ? choice.channels
      : visible
        ? preselectedRepublishChannels(job, publications)
        : []
  const [looked, setLooked] = useState(false)
  const chosen = offered.filter((channel) => picked.includes(channel))
  const unseen = chosen.filter((channel) => mayBeLiveUnseen(job, channel, publications))
  const [single] = picked
  const isEarlier = job.isEarlierVersion || picked.some((channel) => showsEarlier(job, channel))

  function pick(channel: string): void {
    const isPicked = picked.includes(channel)
    setLooked(false)
    const others = visible ? picked.filter((other) => other !== channel) : []
    setChoice({ isAnew: visible, channels: isPicked ? others : [...others, channel] })
  }
  const canPick = (channel: string) =>
    visible ? offered.includes(channel) && !disabled : canRecreate(job, channel)
  const nameOf = (channel: string) => rows.find((row) => row.channel === channel)?.name ?? channel
  /** Another post went there in its place, or is on its way: nobody reads that nothing was sent. */
  const servedAs = (channel: string, status: ResultRow['status']) =>
    postState(job, channel) === 'posted' ? status?.label : undefined

  return (
    <>
      <header>
        <p>
          {visible
            ? t(
                'Wähle die Kanäle. Es entsteht ein neuer Beitrag, die bisherigen Ergebnisse bleiben im Verlauf.',
              )
            : t('Wähle den Kanal, dessen Beitrag du gelöscht hast. Die anderen Kanäle bleiben unverändert.')}
        </p>
        <IconButton icon={X} size="compact" label={t('Schließen')} keys={['Esc']} onClick={onClose} />
      </header>
      <ul aria-label={t('Kanäle für den neuen Versuch')}>
        {rows.map(({ channel, name, status, projection }) => (
          <li key={channel}>
            <button
              type="button"
              aria-pressed={picked.includes(channel)}
              disabled={!canPick(channel)}
              onClick={() => pick(channel)}
            >
              <ChannelLogo id={channel} small />
              <b>{name}</b>
              <span>
                {t(
                  servedAs(channel, status) ??
                    (isLiveElsewhere(job, channel, publications) ? 'Bestätigt' : projection.status),
                )}
              </span>
              {picked.includes(channel) && <Icon icon={Check} size={16} />}
            </button>
          </li>
        ))}
      </ul>
      {disabled && (
        <p className="post-again-note">
          {t(
            'Für die ursprüngliche Veröffentlichung läuft noch ein YouTube-Auftrag. Warte auf seinen Abschluss.',
          )}
        </p>
      )}
      {isEarlier && <p className="post-again-note">{t('Dieser Beitrag zeigt noch die frühere Version.')}</p>}
      {job.hasEarlierTexts && (
        <p className="post-again-note">{t('Diesem Beitrag fehlt deine letzte Textänderung.')}</p>
      )}
      {visible && unseen.length > 0 && (
        <ErrorBanner
          tone="warning"
          title={t('Der bisherige Beitrag kann schon online sein: {channels}', {
            channels: unseen.map(nameOf).join(', '),
          })}
        >
          <Checkbox checked={looked} onChange={setLooked}>
            {t('Ich habe im Konto nachgesehen und will trotzdem einen neuen Beitrag.')}
          </Checkbox>
        </ErrorBanner>
      )}
      {visible && (
        <RepublishAction
          job={job}
          channels={chosen}
          blocked={unseen.length > 0 && !looked}
          onLeave={onClose}
          onResult={onResult}
        />
      )}
      {visible && !lacksDraft && (
        <p className="post-again-note">
          {t('Auf andere Kanäle kommt er mit einem neuen Beitrag aus dem Entwurf.')}
        </p>
      )}
      {!visible &&
        (['tiktok', 'instagram'] as const).map((channel) => (
          <div key={channel} hidden={single !== channel}>
            <ChannelRecreatePanel job={job} channel={channel} onOpen={onResult} />
          </div>
        ))}
      {!visible && (
        <div hidden={single !== 'youtube'}>
          <YoutubeRecreatePanel
            key={`${job.youtube?.publicationId}:${job.youtube?.providerVideoId}`}
            job={job}
          />
        </div>
      )}
      {!visible && !single && <p>{t('Wähle oben einen Kanal.')}</p>}
    </>
  )
}
