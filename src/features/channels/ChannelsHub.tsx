import './ChannelsHub.css'
import { RefreshCw } from 'lucide'
import { type JSX, useCallback, useEffect, useEffectEvent, useReducer, useRef, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  cancelMetricsFlow,
  connectMetrics,
  type MetricConnection,
  type MetricPlatform,
  metricsFlowStatus,
  readChannels,
} from '../../clients/results-client.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { youtubeAccountReady } from '../../clients/youtube-accounts-client.ts'
import { Button } from '../../kit/Button.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { ApiChannelList } from './ApiChannelList.tsx'
import {
  createGuidedConnectionQueue,
  GUIDED_CHANNEL_ORDER,
  guidedStepRetryable,
  reduceGuidedConnectionQueue,
} from './channel-connection-queue.ts'
import { GuidedConnection } from './GuidedConnection.tsx'
import { DisconnectResults, resultsExtras } from './results-connection.tsx'
import { type AccountsState, WorkspaceAccountsPanel } from './WorkspaceAccountsPanel.tsx'
import { waitForSignIn } from './wait-for-sign-in.ts'
import { YouTubeChannelConnection } from './YouTubeChannelConnection.tsx'

interface ChannelsHubProps {
  /** Read and checked only once it is shown. */
  active?: boolean
  /** A slideshow is being made. */
  busy?: boolean
  /** Inside the setup: no figures, and none of the further channels. */
  compact?: boolean
}

type Connections = Partial<Record<MetricPlatform, MetricConnection>>

/** Google's sign-in goes on in its row, which may lie below the edge. */
const showYouTube = (rows: HTMLElement | null) =>
  rows?.querySelector('[data-platform=youtube]')?.scrollIntoView({ block: 'nearest' })

/** Where a brand's channels are connected: for publishing, and for reading their results. */
export function ChannelsHub({ active = true, busy = false, compact = false }: ChannelsHubProps): JSX.Element {
  const { t } = useLocale()
  const workspaceId = activeWorkspaceId()
  const [wasShown, setWasShown] = useState(active)
  if (active && !wasShown) setWasShown(true)
  const [connections, setConnections] = useState<Connections | null>(null)
  const [accounts, setAccounts] = useState<AccountsState>({})
  const youtube = useYouTubeAccounts(workspaceId, active).known
  const [queue, dispatch] = useReducer(reduceGuidedConnectionQueue, undefined, createGuidedConnectionQueue)
  /** Whether its person opened or closed the guide; until then it shows while a channel is missing. */
  const [guideOpen, setGuideOpen] = useState<boolean>()
  /** Rises when the user asks for the current step's sign-in again. */
  const [guidedTurn, setGuidedTurn] = useState(0)
  const [refreshing, setRefreshing] = useState(false)
  /** The channel whose results are being connected. */
  const [working, setWorking] = useState<MetricPlatform | null>(null)
  const [error, setError] = useState('')
  /** Why the results connections could not be read; the next reading decides anew. */
  const [readError, setReadError] = useState('')
  const [permissionsOf, setPermissionsOf] = useState<MetricPlatform | null>(null)
  const [leaving, setLeaving] = useState<MetricPlatform | null>(null)
  const flowId = useRef('')

  const refresh = useCallback(async () => {
    setRefreshing(true)
    try {
      setConnections(await readChannels())
      setReadError('')
    } catch (reason) {
      // Without the results part, nothing is set up for them.
      if (reason instanceof AppError && reason.status === 404) setConnections({})
      else setReadError(messageOf(reason))
    }
    setRefreshing(false)
  }, [])
  useEffect(() => {
    if (active) void refresh()
  }, [active, refresh])

  // A sync may have found a sign-in gone, and another window have brought it back.
  useChangesOf(['metric-connection', 'metric-studio'], () => void refresh(), active)

  const endFlow = () => {
    const id = flowId.current
    flowId.current = ''
    if (id) cancelMetricsFlow(id).catch(() => {})
  }
  const leave = useEffectEvent(endFlow)
  useEffect(() => () => leave(), [])

  const connectResults = async (platform: MetricPlatform) => {
    if (working) return
    setWorking(platform)
    setError('')
    dispatch({ type: 'start', platform })
    try {
      const begun = await connectMetrics(platform)
      flowId.current = begun.id
      window.open(begun.authorizationUrl, '_blank', 'noopener,noreferrer')
      const flow = await waitForSignIn(
        () => metricsFlowStatus(begun.id),
        () => flowId.current === begun.id,
      )
      if (flow?.status === 'connected') dispatch({ type: 'connected', platform })
      else if (!flow || flow.status === 'cancelled') {
        endFlow()
        dispatch({ type: 'cancelled', platform })
      } else {
        setError(
          flow.error === 'scopes'
            ? 'Erlaube alle angefragten Berechtigungen.'
            : 'Anmeldung nicht abgeschlossen.',
        )
        dispatch({ type: 'failed', platform, error: flow.error ?? '' })
      }
      await refresh()
    } catch (reason) {
      setError(messageOf(reason))
      dispatch({ type: 'failed', platform, error: messageOf(reason) })
    }
    flowId.current = ''
    setWorking(null)
  }

  const isPublishingReady = (platform: MetricPlatform) =>
    platform === 'youtube'
      ? (youtube?.accounts.some(youtubeAccountReady) ?? false)
      : (accounts[platform]?.isReady ?? false)
  /** Where results can't be connected here, publishing is all there is to connect. */
  const isComplete = (platform: MetricPlatform) => {
    const results = connections?.[platform]
    const hasResults = results?.metrics?.status === 'connected' || !results?.configured
    return connections !== null && isPublishingReady(platform) && (platform === 'youtube' || hasResults)
  }
  const complete = GUIDED_CHANNEL_ORDER.filter(isComplete).join()
  const step = queue.steps.find(({ platform }) => platform === queue.current)
  const isPending = queue.active && step?.status === 'pending'
  const current = queue.active ? queue.current : null
  const needsPublishing = current !== null && current !== 'youtube' && !isPublishingReady(current)

  const wasComplete = useRef('')
  const followAccounts = useEffectEvent(() => {
    for (const { platform, status } of queue.steps) {
      const isConnected = status === 'connected'
      if (!isConnected && isComplete(platform)) dispatch({ type: 'connected', platform })
      const isLost = wasComplete.current.includes(platform) && !isPublishingReady(platform)
      if (isConnected && isLost) dispatch({ type: 'due', platform })
    }
    wasComplete.current = complete
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each account that comes or goes counts
  useEffect(() => followAccounts(), [complete])
  const goOn = useEffectEvent((platform: MetricPlatform) => {
    if (platform !== 'youtube' && !isComplete(platform)) void connectResults(platform)
  })
  useEffect(() => {
    if (current && isPending && !needsPublishing && connections && !busy && !working) goOn(current)
  }, [current, isPending, needsPublishing, connections, busy, working])

  const rows = useRef<HTMLElement>(null)
  useEffect(() => {
    if (current === 'youtube') showYouTube(rows.current)
  }, [current])
  const takeStep = (platform: MetricPlatform) => {
    if (platform === 'youtube') showYouTube(rows.current)
    else if (needsPublishing) setGuidedTurn(guidedTurn + 1)
    else void connectResults(platform)
  }

  const allReady = GUIDED_CHANNEL_ORDER.every(isPublishingReady)
  // A phone signs in to nothing.
  const showsGuide = !runsOnPhone() && (compact || queue.active || (guideOpen ?? !allReady))
  const reopenGuide = () => {
    for (const { platform, status } of queue.steps) {
      if (status === 'skipped') dispatch({ type: 'due', platform })
    }
    setGuideOpen(true)
  }
  const extrasOf = (platform: MetricPlatform) =>
    resultsExtras({
      t,
      platform,
      connection: connections?.[platform],
      publishesAs: (platform === 'youtube' ? youtube?.selectedChannelId : accounts[platform]?.name) ?? '',
      working,
      disabled: working !== null || busy,
      showsPermissions: permissionsOf === platform,
      onConnect: () => void connectResults(platform),
      onStop: endFlow,
      onDisconnect: () => setLeaving(platform),
      onPermissions: () => setPermissionsOf(permissionsOf === platform ? null : platform),
    })
  const checkStatus = (
    <Button
      look={compact ? 'plain' : 'neutral'}
      icon={RefreshCw}
      busy={refreshing}
      disabled={busy}
      onClick={() => void refresh()}
    >
      {t('Status prüfen')}
    </Button>
  )

  return (
    <div className="channels-hub">
      {!compact && (
        <header className="settings-head">
          <div>
            <h2>{t('Kanäle')}</h2>
            <p>
              {t(
                runsOnPhone()
                  ? 'Konten verbindest du am Mac. Ohne deinen Klick wird nichts veröffentlicht.'
                  : 'Verbinde deine Konten. Ohne deinen Klick wird nichts veröffentlicht.',
              )}
            </p>
          </div>
          <div className="settings-head-actions">
            {!showsGuide && !runsOnPhone() && (
              <LinkButton onClick={reopenGuide}>{t('Einrichtung erneut starten')}</LinkButton>
            )}
            {checkStatus}
          </div>
        </header>
      )}
      {showsGuide && (
        <GuidedConnection
          queue={queue}
          compact={compact}
          needsPublishing={needsPublishing}
          disabled={working !== null || busy}
          working={working !== null && working === current}
          onStart={() => dispatch({ type: 'start' })}
          onStep={takeStep}
          onCancel={() => {
            endFlow()
            dispatch({ type: 'cancel' })
          }}
          onSkip={(platform) => dispatch({ type: 'skip', platform })}
          onClose={() => setGuideOpen(false)}
        />
      )}
      {busy && <p role="status">{t('Während deine Slideshow erstellt wird, pausiert die Kontoprüfung.')}</p>}
      <section ref={rows} aria-label={t('Social-Konten')} className="channels-accounts">
        <WorkspaceAccountsPanel
          key={workspaceId}
          open={wasShown}
          busy={busy}
          extras={compact ? undefined : extrasOf}
          guidedPlatform={needsPublishing ? current : null}
          guidedTurn={guidedTurn}
          onState={setAccounts}
        />
        <YouTubeChannelConnection
          knownProblem={readError}
          open={wasShown}
          busy={busy}
          extras={compact ? undefined : extrasOf('youtube')}
          guidedStart={current === 'youtube' && step !== undefined && !guidedStepRetryable(step)}
          onGuidedOutcome={(outcome) =>
            dispatch(
              outcome.status === 'failed'
                ? { type: 'failed', platform: 'youtube', error: outcome.error }
                : { type: outcome.status, platform: 'youtube' },
            )
          }
          onChange={() => void refresh()}
        />
      </section>
      {(error || readError) && <FieldError>{t(error || readError)}</FieldError>}
      {!compact && <ApiChannelList active={active} knownProblem={readError} />}
      {compact && (
        <footer className="channels-foot">
          <p className="field-hint">{t('Ohne deinen Klick wird nichts veröffentlicht.')}</p>
          {checkStatus}
        </footer>
      )}
      {leaving && (
        <DisconnectResults
          platform={leaving}
          onClose={() => setLeaving(null)}
          onDone={() => refresh().then(() => setLeaving(null))}
        />
      )}
    </div>
  )
}
