import { ArrowUpRight } from 'lucide'
import { type JSX, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup } from '../../clients/setup-marks.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { Button, type ButtonLook } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { ownPostsPage } from '../../models/publishing/channel-pages.ts'
import { channelSteps, isServed, showsEarlier } from '../../models/publishing/post-steps.ts'
import { makeStatus } from '../../models/status/status.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'
import { ACCOUNT_IS_OPEN, OPENING_ACCOUNT, openPostAccount } from '../channels/open-account-page.ts'
import { accountOf, formatOf, livePostAddress, type ResultRow } from './channel-rows.ts'
import type { PublicationResultCardProps } from './PublicationResultCard.tsx'
import { LinkPostAction } from './recovery/LinkPostAction.tsx'
import { ReportAction } from './recovery/ReportAction.tsx'
import { ShortAgainAction } from './recovery/ShortAgainAction.tsx'
import { YoutubeOnlyStartAction } from './recovery/YoutubeOnlyStartAction.tsx'
import { SHORT_MAY_BE_OUT } from './unclear-outcome.ts'
import { useCorrected } from './use-corrected.ts'

const notInAttempt = makeStatus('waiting', { label: 'Nicht in diesem Versuch' })

/** Nobody but the user can settle the channel. */
export const needsLook = ({ status }: ResultRow): boolean =>
  ['needs-you', 'uncertain', 'failed'].includes(status?.state ?? '')

interface Step {
  label: string
  look?: ButtonLook
  name?: string
  run: () => void
}

/** Where one channel stands, and what can safely be done about it. */
export function ChannelResultRow({
  job,
  row,
  onCheckAccount,
  onEdit,
  onResumeChannel,
  onRepublishResult,
  notResumed,
  isStarting,
  isNext,
}: PublicationResultCardProps & {
  row: ResultRow
  /** The row whose step matters most: a view has one main action. */
  isNext: boolean
}): JSX.Element {
  const { t } = useLocale()
  const { channel, name, status, projection } = row
  const format = formatOf(job, row)
  const { profileId, handle } = accountOf(job, row)
  const isSocial = channel !== 'youtube'
  const shorts = useYouTubeAccounts(job.workspaceId ?? activeWorkspaceId(), !isSocial).known
  const shortsChannel = isSocial
    ? undefined
    : shorts?.accounts.find(({ channelId }) => channelId === job.youtubeChannelId)
  const address = livePostAddress(row)
  const onPhone = runsOnPhone()
  const state = status?.state
  /** What became of opening the account, as long as the post stands as it did: on a phone, nothing else shows it. */
  const [opening, setOpening] = useState({ state, news: '', problem: '' })
  const { news, problem: notOpened } = opening.state === state ? opening : { news: '', problem: '' }
  // Another device may have sent it meanwhile, or its owner by hand. One that has a time goes on by itself.
  const hasGoneOn = job.status === 'scheduled' || ['running', 'succeeded', 'uncertain'].includes(state ?? '')
  const problem = notOpened || (notResumed?.channel === channel && !hasGoneOn && notResumed.why)
  const openAccount = async (open: NonNullable<typeof onCheckAccount>) => {
    setOpening({ state, news: onPhone ? OPENING_ACCOUNT : '', problem: '' })
    try {
      await open(channel, profileId)
      setOpening({ state, news: onPhone ? ACCOUNT_IS_OPEN : '', problem: '' })
    } catch (error) {
      const problem = setupErrorMessage(error, 'Das Konto konnte nicht geöffnet werden.')
      setOpening({ state, news: '', problem })
    }
  }
  const checkAccount = profileId && onCheckAccount ? () => void openAccount(onCheckAccount) : null
  const offered = channelSteps(job, channel)
  const platform = name.replace(' Short', '')

  const isUnclear = projection.status === 'Versand ungeklärt' || projection.status === 'Prüfung beendet'
  const ownPosts = isSocial ? '' : ownPostsPage(channel, { accountId: job.youtubeChannelId })

  /** Nothing of it reached YouTube, and the same may well get there the next time. */
  const isShortUnsent =
    !isSocial &&
    projection.kind === 'blocked' &&
    row.state.issue?.kind === 'retry-safe' &&
    offered.includes('again') &&
    !isServed(job, channel) &&
    !isStarting

  const startsShort = !isSocial && offered.includes('send')
  const isEarlier = showsEarlier(job, channel)
  const mayContinue = offered.includes('continue')
  const isCorrected = useCorrected(job).includes(channel)

  const steps: Step[] = []
  // Whoever has left the platform's window finds back to it.
  if (checkAccount && row.state.attention === 'music') {
    steps.push({ label: t('Sound wählen'), look: 'primary', run: checkAccount })
  }
  if (offered.includes('reconnect')) {
    const isThere = isSocial && row.state.issue?.code !== 'account-missing'
    const opensAccount = isThere && checkAccount
    if (!onPhone) {
      // Another try says why its page can't be opened.
      const orElse = (!job.signedOut?.includes(channel) && opensAccount) || (() => openSetup('channels'))
      const signIn = async () => (await openPostAccount(job, channel)) || orElse()
      steps.push({ label: t('Neu verbinden'), look: 'primary', run: () => void signIn() })
    } else if (opensAccount) {
      steps.push({ label: t('Auf deinem Mac neu verbinden'), look: 'primary', run: opensAccount })
    }
  } else if (checkAccount && offered.includes('look')) {
    const lacksLink = projection.status === 'Bestätigt' && !address
    if (projection.kind === 'blocked') {
      const isGone = row.state.issue?.code === 'account-replaced'
      if (!isGone) steps.push({ label: t('Konto öffnen'), run: checkAccount })
    } else if (isUnclear || lacksLink) {
      steps.push({
        label: t('Auf {platform} prüfen', { platform }),
        look: isUnclear ? 'primary' : 'neutral',
        name: t('Beitrag im Konto prüfen'),
        run: checkAccount,
      })
    }
  } else if (ownPosts && projection.kind === 'unknown' && offered.includes('look')) {
    steps.push({
      label: t('Auf {platform} prüfen', { platform }),
      look: 'primary',
      run: () => void window.open(ownPosts, '_blank', 'noopener,noreferrer'),
    })
  }
  if (mayContinue && onResumeChannel && !isCorrected) {
    const resume: Step = {
      label: t('Auf {v0} fortsetzen', { v0: name }),
      look: isEarlier ? 'neutral' : 'primary',
      // By keyboard, the focus comes here by itself from what stopped it.
      run: () => isUnseen() || onResumeChannel(channel),
    }
    // Without its sign-in, the channel would only stop again.
    if (offered.includes('reconnect')) steps.push({ ...resume, look: 'neutral' })
    else steps.unshift(resume)
  } else if (
    isSocial &&
    projection.status === 'Noch nicht gestartet' &&
    job.status !== 'scheduled' &&
    offered.includes('send') &&
    onEdit
  ) {
    steps.push({ label: t('Im Entwurf prüfen'), run: onEdit })
  }

  const told = (status?.state === 'failed' && status.reason) || status?.detail
  const wasSentBefore = row.state.uploadedBefore && projection.kind === 'unknown'
  const text = wasSentBefore
    ? t(SHORT_MAY_BE_OUT)
    : told
      ? t(told, status?.values as TextValues)
      : t(projection.next)
  const needsYou = needsLook(row)
  const linksPost = status?.action === 'link' && offered.includes('link')
  const hasOwnLine = needsYou || linksPost
  const buttons = steps.map(({ label, look, name: tip, run }) => (
    <Button
      key={label}
      size={hasOwnLine ? undefined : 'compact'}
      look={isNext ? look : 'neutral'}
      title={tip}
      onClick={run}
    >
      {label}
    </Button>
  ))
  const report = !isStarting && <ReportAction job={job} channel={channel} />
  return (
    <li aria-label={`${name}: ${t(projection.status)}`}>
      <ChannelLogo id={channel} />
      <div className="result-row-name">
        <b>{name}</b>{' '}
        <small>
          {t(format.name)} · {format.aspect}
        </small>
        <span>{handle || shortsChannel?.title || t('Gespeichertes Konto')}</span>
        <StatusProgress status={status} />
      </div>
      <StatusChip status={status ?? notInAttempt} hidePlatform />
      {address && (
        <a className="button button-neutral button-compact" href={address} target="_blank" rel="noreferrer">
          {t('Beitrag öffnen')}
          <Icon icon={ArrowUpRight} size={14} />
        </a>
      )}
      {!hasOwnLine && buttons}
      {!hasOwnLine && report}
      {hasOwnLine && (
        <div className="result-row-steps">
          <p>
            {text}
            {onPhone && steps.length === 0 && offered.includes('reconnect') && (
              <> {t('Neu verbinden geht in Radarez auf deinem Mac.')}</>
            )}
          </p>
          {(steps.length > 0 || linksPost) && (
            <div>
              {buttons}
              {linksPost && <LinkPostAction job={job} channel={channel} />}
              {report}
            </div>
          )}
        </div>
      )}
      {isEarlier && (mayContinue || offered.includes('send') || isShortUnsent) && (
        <p className="result-row-news">
          {t(
            isCorrected
              ? 'Eine neuere Version hat seinen Platz eingenommen.'
              : 'Dieser Beitrag zeigt noch die frühere Version.',
          )}
        </p>
      )}
      {row.state.uploadedBefore && status?.state === 'succeeded' && (
        <p className="result-row-news">
          {t('YouTube hatte dieses Video schon. Es wurde nicht noch einmal hochgeladen.')}
        </p>
      )}
      {(problem || news) && (
        <p className="result-row-news" role={problem ? 'alert' : 'status'}>
          {t(problem || news)}
        </p>
      )}
      {isShortUnsent && (
        <ShortAgainAction
          job={job}
          look={isNext && !isEarlier ? 'primary' : 'neutral'}
          onResult={onRepublishResult}
        />
      )}
      {startsShort && !isCorrected && (
        <YoutubeOnlyStartAction key={job.id} job={job} look={isEarlier ? 'neutral' : 'primary'} />
      )}
    </li>
  )
}
