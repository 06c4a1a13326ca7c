import './AdaptationProgress.css'
import { Check, CircleX, Clock, Image, Pencil, Plus, Square } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { recoveryWay } from '../../features/ai/recovery-ways.ts'
import { useOpenRecovery } from '../../features/ai/use-open-recovery.ts'
import { ImageLimitChooser } from '../../features/creation/ImageLimitChooser.tsx'
import { StickerProgressLine } from '../../features/creation/remix-pieces.tsx'
import type { AdaptationProgressProps } from '../../features/frame/screen-props.ts'
import { LazySlidePreview } from '../../features/slides/LazySlidePreview.tsx'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Fold } from '../../kit/Fold.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { useIsShown } from '../../kit/use-problem.ts'
import { firstSentence } from '../../models/core/sentence-ends.ts'
import { textForm } from '../../models/core/text.ts'
import { creationStatus, makeStatus } from '../../models/status/status.ts'
import { clockTime, type ProgressState, progressState, secondsBetween } from './progress-state.ts'
import { SourceArt } from './SourceArt.tsx'

const STEP_ICONS = { done: Check, failed: CircleX, idle: Clock, running: Clock }

function statusOf({ job, hasJob, isUnreachable, hasFailed }: ProgressState) {
  if (!hasJob) return hasFailed ? makeStatus('failed') : makeStatus('waiting', { label: 'Wartet' })
  return isUnreachable ? makeStatus('uncertain', { label: 'Verbindung wird geprüft' }) : creationStatus(job)
}

/** A slideshow on its way, until its draft can be opened. */
export default function AdaptationProgress(props: AdaptationProgressProps): JSX.Element {
  const { task, source, onRetry, onOpenDraft } = props
  const { t } = useLocale()
  const isShown = useIsShown()
  const state = progressState(task, source)
  const { job, reply, isLimitOpen, imageCount } = state
  const status = statusOf(state)
  const keepsImages = (state.hasFailed || state.isUnreachable || state.isStopped) && imageCount > 0

  return (
    <section className="creation" aria-label={t('Slideshow erstellen')}>
      <header className="creation-head">
        <p className="creation-topic">
          <StatusChip status={status} />
          <span className="creation-topic-text">{topicLine(state, t('Dein Entwurf'))}</span>
        </p>
        <h1 className="creation-title">{t(state.title)}</h1>
        <p className="creation-news" role="status">
          {state.sentences
            .map(({ text, values }) => t(text, values))
            .reduce((said, next) => (said ? `${said}${/[.!?…]$/.test(said) ? '' : ' ·'} ${next}` : next), '')}
        </p>
        {state.source && <SourceArt post={state.source} originals={state.originals} />}
      </header>
      {isLimitOpen ? (
        <ImageLimitChooser
          limit={job.imageLimit}
          draftId={reply.draft?.id ?? job.draftId}
          jobId={job.id}
          reason={job.errorDetail}
          recovery={job.recovery}
          onFilled={(draft) => isShown.current && onOpenDraft(draft)}
          onRetry={onRetry}
        />
      ) : (
        <Steps state={state} />
      )}
      <Originals state={state} active={task.active} />
      <Tiles state={state} active={task.active && !state.isUnreachable} />
      <StickerProgressLine job={job} active={task.active} />
      {(state.nextStep || keepsImages) && (
        <p className="creation-news">
          {state.nextStep && t(state.nextStep)}{' '}
          {keepsImages && t('{count} fertige Bilder bleiben erhalten.', { count: imageCount })}
        </p>
      )}
      <Actions {...props} state={state} />
      <Foot state={state} active={task.active} />
    </section>
  )
}

/** Whose slideshow it is, and what about. */
function topicLine({ job, source }: ProgressState, unnamed: string): string {
  if (!job.idea) return ''
  const who = job.brand || textForm(source?.title) || textForm(source?.handle) || unnamed
  return `${who} · ${firstSentence(job.idea)}`
}

function Steps({ state }: { state: ProgressState }): JSX.Element {
  const { t } = useLocale()
  return (
    <ol className="creation-steps" aria-label={t('Erstellungsfortschritt')}>
      {state.stages.map((step) => {
        const part = step.state === 'done' ? 1 : step.state === 'idle' ? 0 : (step.part ?? 0.08)
        const isRunning = step.state === 'running'
        return (
          <li key={step.text} data-state={step.state} aria-current={isRunning ? 'step' : undefined}>
            <span
              className="creation-step-line"
              {...(isRunning && {
                role: 'progressbar',
                'aria-label': t(step.text),
                'aria-valuemin': 0,
                'aria-valuemax': 100,
                'aria-valuenow': step.part === null ? undefined : Math.round(step.part * 100),
              })}
            >
              <span style={{ width: `${Math.max(part > 0 ? 3 : 0, Math.min(100, part * 100))}%` }} />
            </span>
            {isRunning ? <Spinner /> : <Icon icon={STEP_ICONS[step.state]} />}
            {t(step.text)}
            {step.detail && <small>{t(step.detail.text, step.detail.values)}</small>}
          </li>
        )
      })}
    </ol>
  )
}

/** The slides of the captured post while they are read. */
function Originals({ state, active }: { state: ProgressState; active: boolean }): JSX.Element | null {
  const { t } = useLocale()
  const { phase, originals, job } = state
  if (phase !== 'reference' || originals.length < 2 || state.isFinished) return null
  const done = job.analysisDone ?? []
  const label = t('Original-Slides: {count} von {total} gelesen', {
    count: done.length,
    total: originals.length,
  })
  return (
    <ol className="creation-tiles" data-many="" aria-label={label}>
      {originals.map(({ url, index }, position) => (
        <li key={index}>
          <ThumbnailImage src={url} sizes="96px" alt={t('Original {v0}', { v0: position + 1 })} />
          {done.includes(position) ? (
            <Chip size="sm" onPicture tone="success" icon={Check}>
              {t('Gelesen')}
            </Chip>
          ) : (
            active && (
              <Chip size="sm" onPicture tone="running" spinning>
                {t('Wird gelesen')}
              </Chip>
            )
          )}
        </li>
      ))}
    </ol>
  )
}

/** Every slide as far as it is made. */
function Tiles({ state, active }: { state: ProgressState; active: boolean }): JSX.Element | null {
  const { t } = useLocale()
  const { slides, phase, imageTotal, imagesRunning, job } = state
  const count = slides.length || (phase === 'images' ? imageTotal : 0)
  if (count === 0) return null
  const missing = slides.flatMap(({ image, design }, index) =>
    image || design?.imagePlacement === 'none' ? [] : [index],
  )
  const inWork = new Set(active && phase === 'images' ? missing.slice(0, imagesRunning) : [])
  return (
    <ol
      className="creation-tiles"
      data-many={count > 8 || state.isLimitOpen || undefined}
      aria-label={t('Gespeicherte Bildvorschauen')}
    >
      {Array.from({ length: count }, (_, index) => {
        const slide = slides[index]
        return (
          <li key={index}>
            {slide ? (
              <LazySlidePreview slide={slide} index={index} total={count} language={job.language} />
            ) : (
              active && <Skeleton />
            )}
            {inWork.has(index) && (
              <Chip size="sm" onPicture tone="running" spinning>
                {t('Läuft')}
              </Chip>
            )}
            {missing.includes(index) && !inWork.has(index) && (
              <Chip size="sm" onPicture icon={Image}>
                {t('Bild folgt')}
              </Chip>
            )}
          </li>
        )
      })}
    </ol>
  )
}

function Actions({
  task,
  state,
  onBack,
  onRetry,
  onNewSlideshow,
  onOpenDraft,
}: AdaptationProgressProps & { state: ProgressState }): JSX.Element {
  const { t } = useLocale()
  const { job, reply, hasJob, hasFailed, isStopped, can } = state
  const { submitting } = task
  const recovery = useOpenRecovery(state.recovery)
  const way = { recovery, address: textForm(state.source?.url) }
  const hasWay = hasFailed && recoveryWay(way) !== null
  const draft = can('open-draft') ? reply.draft : null
  const partial = !draft && can('continue') ? job.partialDraftId : null
  const hasOtherMain = hasWay || Boolean(partial ?? draft)
  // The panel for missing photos goes on by itself.
  const canGoOn = hasJob ? can('continue') && !can('choose-photos') : hasFailed
  return (
    <div className="creation-actions">
      {hasWay && <RecoveryButton {...way} look="primary" disabled={submitting} />}
      {partial && (
        <Button look="primary" onClick={() => onOpenDraft({ id: partial })}>
          {t('Zwischenstand öffnen')}
        </Button>
      )}
      {draft && !task.active && (
        <Button look={state.isLimitOpen ? 'neutral' : 'primary'} onClick={() => onOpenDraft(draft)}>
          {t('Entwurf ansehen')}
        </Button>
      )}
      {canGoOn && (
        <Button
          look={hasOtherMain ? 'neutral' : 'primary'}
          disabled={submitting}
          onClick={() => isUnseen() || onRetry()}
        >
          {t(state.continueLabel)}
        </Button>
      )}
      {state.isUnreachable && (
        <Button onClick={state.hasJob ? task.retry : onRetry}>{t('Status erneut laden')}</Button>
      )}
      {can('stop') && (
        <Button icon={Square} disabled={submitting} onClick={() => void task.cancel()}>
          {t(submitting ? 'Wird gestoppt …' : 'Stoppen')}
        </Button>
      )}
      {(isStopped || hasFailed) && (
        <Button icon={Plus} onClick={onNewSlideshow}>
          {t('Neue Slideshow')}
        </Button>
      )}
      {draft && task.active && (
        <Button look="plain" icon={Pencil} onClick={() => onOpenDraft(draft)}>
          {t('Text jetzt bearbeiten')}
        </Button>
      )}
      <Button look="plain" onClick={onBack}>
        {t('Zur Übersicht')}
      </Button>
    </div>
  )
}

function Foot({ state, active }: { state: ProgressState; active: boolean }): JSX.Element {
  const { t } = useLocale()
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [active])

  const { job, reply } = state
  // A creation that goes on has started anew.
  const elapsed = secondsBetween(job.startedAt ?? job.createdAt, active ? now : (job.updatedAt ?? now))
  const savedAge = secondsBetween(job.updatedAt, now)
  const estimate = reply.estimateSeconds ? Math.max(1, Math.round(reply.estimateSeconds / 60)) : 0
  const timing = [
    `${t('Seit')} ${clockTime(elapsed ?? 0)}`,
    estimate > 0 && t('Bisher meist etwa {minutes} Min. insgesamt', { minutes: estimate }),
    savedAge !== null &&
      (savedAge < 60
        ? t('Fortschritt gerade gespeichert')
        : t('Zuletzt gespeichert vor {minutes} Min.', { minutes: Math.floor(savedAge / 60) })),
  ]
  return (
    <footer className="creation-foot">
      <Fold title={t('Technische Details')}>
        <dl>
          <dd>{[t('Lokale Erstellung'), job.id].filter(Boolean).join(' · ')}</dd>
          {state.errorDetail && <dd>{t(state.errorDetail)}</dd>}
          {state.source && Boolean(job.analysisTotal) && (
            <dd>
              {t('Vorlage analysiert:')} {job.analysisCount}/{job.analysisTotal}
            </dd>
          )}
          {estimate > 0 && <dd>{t('Dauert meist etwa {minutes} Min.', { minutes: estimate })}</dd>}
          {!active && elapsed !== null && (
            <dd>
              {t('Dauer:')} {clockTime(elapsed)}
            </dd>
          )}
        </dl>
      </Fold>
      {active && elapsed !== null && (
        <p>
          <Icon icon={Clock} size={14} />
          {timing.filter(Boolean).join(' · ')}
        </p>
      )}
    </footer>
  )
}
