import './RemixCompare.css'
import { ArrowRight, Lock, LockOpen, Sparkles, Square, TriangleAlert } from 'lucide'
import type { JSX } from 'react'
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { ImageLimitChooser } from '../../features/creation/ImageLimitChooser.tsx'
import {
  RemixCard,
  RemixChips,
  RemixStages,
  StickerProgressLine,
} from '../../features/creation/remix-pieces.tsx'
import type { RemixCompareProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { imageLimitTitle } from '../../kit/help-tips.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { useIsShown } from '../../kit/use-problem.ts'
import { textForm } from '../../models/core/text.ts'
import { creationSteps } from '../../models/creation/creation-steps.ts'
import { hasPendingImages } from '../../models/drafts/pending-images.ts'
import type { RemixStage } from '../../models/remix/remix-details.ts'
import { closeTexts, REMIX_MODE_COPY, ROLE_LABELS } from '../../models/remix/remix-labels.ts'
import { creationQueueStatus } from '../../models/status/creation-queue.ts'
import { useComparison } from './compare-state.ts'

const STAGE_TITLES: Readonly<Record<RemixStage, string>> = {
  read: 'Original wird gelesen',
  write: 'Deine Texte entstehen',
  build: 'Deine Slides entstehen',
  check: 'Letzte Prüfung',
  done: 'Deine Version ist bereit',
}

/** A remix beside the post it was made from, while it is made and afterwards. */
export default function RemixCompare(props: RemixCompareProps): JSX.Element {
  const { task, onBack, onOpenDraft, onRetry } = props
  const { t } = useLocale()
  const setup = useAiSetup()
  const isShown = useIsShown()
  const comparison = useComparison(props)
  const { job, reply, remix, draft, isFinished, isRunning, selected, chosen, flags } = comparison
  const { busy, canEdit, unlocked, positions } = comparison
  const mode = remix?.mode ?? 'format'
  const stage = isFinished ? 'done' : (remix?.stage ?? 'read')
  const isLimitOpen = creationSteps(job, job.missingPhotos ?? null).includes('choose-photos')
  const handle = textForm((reply.source ?? props.source)?.handle).replace(/^@/, '')
  const waiting = creationQueueStatus(job.queue)
  const hasTwo = remix?.variantCount === 2

  const rewriteLabel = () => {
    if (unlocked.length === 0) return t('Alle Slides gesperrt')
    return t(unlocked.length === 1 ? '1 Slide neu schreiben' : '{n} Slides neu schreiben', {
      n: unlocked.length,
    })
  }
  return (
    <section className="compare" aria-label={t('Original und deine Version')}>
      <p className="visually-hidden" role="status">
        {isFinished && !isLimitOpen && t('Deine neue Version ist fertig. Vergleiche sie mit dem Original.')}
      </p>
      <header className="compare-head">
        <h1>{t(isLimitOpen ? imageLimitTitle(job.imageLimit) : STAGE_TITLES[stage])}</h1>
        <div className="compare-eyebrow">
          <span>
            {t(REMIX_MODE_COPY[mode].label)} · {handle ? `@${handle}` : t('Original')}
          </span>
          <RemixChips mode={mode} keepHook={remix?.keepHook !== false} />
        </div>
        <div className="compare-actions">
          {isRunning && (
            <Button icon={Square} disabled={task.submitting} onClick={() => void task.cancel()}>
              {t('Stoppen')}
            </Button>
          )}
          <Button look="plain" onClick={onBack}>
            {t('Zur Übersicht')}
          </Button>
          <Button
            look="primary"
            trailing={ArrowRight}
            disabled={!draft || busy !== ''}
            onClick={() => draft && onOpenDraft(draft)}
          >
            {t('Im Editor öffnen')}
          </Button>
        </div>
      </header>
      {!isFinished && (
        <div className="compare-news">
          <RemixStages
            stage={stage}
            count={job.imageCount ?? 0}
            total={job.imageTotal || positions.length}
            active={isRunning}
          />
          <StickerProgressLine job={job} active={isRunning} />
          {isRunning && draft && hasPendingImages(draft.slides) && (
            <p role="status">
              <Spinner size={14} /> {t('Bilder werden noch erstellt …')}
            </p>
          )}
          {waiting && <p role="status">{t(waiting.text, waiting.values)}</p>}
          {task.error && <p role="status">{t(task.error)}</p>}
        </div>
      )}
      {isLimitOpen && (
        <ImageLimitChooser
          limit={job.imageLimit}
          draftId={draft?.id ?? job.draftId}
          jobId={job.id}
          reason={job.errorDetail}
          recovery={job.recovery}
          onFilled={(draft) => isShown.current && onOpenDraft(draft)}
          onRetry={onRetry}
        />
      )}
      {(hasTwo || canEdit || flags.size > 0) && (
        <div className="compare-tools">
          {hasTwo && (
            <Segmented
              label={t('Varianten')}
              options={[0, 1].map((variant) => ({
                value: String(variant),
                label: `${t('Variante {n}', { n: variant + 1 })}${isFinished && variant === chosen ? ' ✓' : ''}`,
              }))}
              value={String(selected)}
              onChange={(variant) => comparison.select(Number(variant))}
            />
          )}
          {flags.size > 0 && (
            <p className="compare-notice" role="status">
              <Icon icon={TriangleAlert} />
              {closeTexts([...flags.keys()], t, comparison.hasRetried)}{' '}
              {t('Schreib sie neu oder ändere den Text im Editor.')}
            </p>
          )}
          {canEdit && hasTwo && selected !== chosen && (
            <Button
              busy={busy === 'variant'}
              disabled={busy === 'rewrite'}
              onClick={() => void comparison.chooseVariant()}
            >
              {t('Diese Variante übernehmen')}
            </Button>
          )}
          {canEdit && (
            <Button
              icon={Sparkles}
              title={t('Gesperrte Slides bleiben, wie sie sind.')}
              busy={busy === 'rewrite'}
              disabled={unlocked.length === 0 || busy === 'variant'}
              onClick={() => void comparison.rewrite()}
            >
              {rewriteLabel()}
            </Button>
          )}
        </div>
      )}
      {comparison.problem && (
        <ErrorBanner
          className="banner-in-sight"
          title={t(comparison.problem.errorDetail)}
          action={<RecoveryButton recovery={comparison.problem.recovery} size="compact" />}
        />
      )}
      <ol className="compare-list">
        {positions.map((index) => (
          <Pair key={index} index={index} comparison={comparison} />
        ))}
      </ol>
      {canEdit && (
        <p className="compare-foot">
          {t(
            aiBilling(setup) === 'subscription'
              ? 'Neuschreiben läuft über dein ChatGPT-Abo · Texte bleiben im Editor bearbeitbar'
              : '1 KI-Aufruf pro Neuschreiben · Texte bleiben im Editor bearbeitbar',
          )}
        </p>
      )}
    </section>
  )
}

function Pair({
  index,
  comparison,
}: {
  index: number
  comparison: ReturnType<typeof useComparison>
}): JSX.Element {
  const { t } = useLocale()
  const { originalOf, roles, written, draft, locked, flags, canEdit, isFinished } = comparison
  const n = index + 1
  const original = originalOf(index)
  const role = roles[index]
  const isLocked = locked.has(index)
  return (
    <li>
      <div className="compare-pair">
        <small>{t('Original')}</small>
        <small>{t('Deine Version')}</small>
        <div className="compare-original">
          {original.file && (
            <ThumbnailImage
              src={original.file.url}
              sizes="240px"
              alt={t('Original-Slide {n}', { n: original.n })}
            />
          )}
        </div>
        <RemixCard
          index={index}
          total={comparison.positions.length}
          text={written[index]}
          frame={comparison.frameAt(index)}
          brand={draft?.brand ?? ''}
          language={draft?.language ?? 'de'}
          flag={flags.get(index)}
          regenerating={comparison.regenerating.has(index)}
          onRegenerate={isFinished && draft ? () => void comparison.regenerate(index) : undefined}
        />
      </div>
      <div className="compare-row">
        <span>
          {n} · {t(ROLE_LABELS[role ?? 'value'])}
        </span>
        {canEdit && written[index] && (
          <IconButton
            icon={isLocked ? Lock : LockOpen}
            size="compact"
            aria-pressed={isLocked}
            label={t(isLocked ? 'Slide {n} ist gesperrt' : 'Slide {n} wird neu geschrieben', { n })}
            onClick={() => comparison.toggleLock(index)}
          />
        )}
      </div>
    </li>
  )
}
