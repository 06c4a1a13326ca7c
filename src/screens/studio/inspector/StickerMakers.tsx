/*
 * Offers two ways to a new sticker, from a typed idea or by cutting out a photo, and reports what
 * became of the idea's job. The idea and the job control belong to the caller and are passed down.
 * A cut-out's progress or error is kept per slide outside the components, so it is still there
 * when they mount again. Its result goes to the taker that the caller supplies.
 */
import { ImageUp, Scissors, Sparkles, X } from 'lucide'
import { type JSX, useEffect, useRef, useState } from 'react'
import { askOnce } from '../../../clients/ask-once.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { readAsDataUrl } from '../../../clients/read-as-data-url.ts'
import { lastingFetch } from '../../../clients/workspace-scope.ts'
import { useActivityCenter } from '../../../features/activity/activity-context.ts'
import { RecoveryButton } from '../../../features/ai/RecoveryButton.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { FieldError } from '../../../kit/FieldError.tsx'
import { FileDrop } from '../../../kit/FileDrop.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import type { ActivityRow } from '../../../kit/status/activity-rows.ts'
import { StatusProgress } from '../../../kit/status/StatusProgress.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { messageOf } from '../../../models/core/app-error.ts'
import { stickerStatus } from '../../../models/status/status.ts'
import { useEditor } from '../editor-state.ts'
import { createLastingState, useLastingState } from '../lasting-state.ts'
import type { StickerAsset, StickerJobControl, TakeSticker } from './use-sticker-job.ts'

const LONGEST_IDEA = 800
/**
 * Compared with the file's size in bytes: exactly 12,000,000 passes, one byte more is refused.
 */
const LARGEST_PHOTO = 12_000_000
const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/webp']
/**
 * Matches a file directly under /media/ with one of these endings. "/media/photo-1.jpg" passes; a
 * path with a further folder, a query string or a full address does not.
 */
const OWN_PHOTO = /^\/media\/[\w.-]+\.(png|jpe?g|webp)$/i
const CUTOUT_FAILURE = 'Freistellen hat nicht geklappt.'

/** The photo that a slide has on its way, or why there is no sticker of it. */
const cutOuts = createLastingState<{ source: 'file' | 'slide' } | { error: string }>()

/** Two ways to a new sticker; one is open at a time. */
export function StickerMakers({
  jobs,
  idea,
  onIdea,
  prepareCutOut,
}: {
  jobs: StickerJobControl
  idea: string
  onIdea: (idea: string) => void
  /** Answers who takes the sticker that is cut out now. */
  prepareCutOut: () => TakeSticker
}): JSX.Element {
  const { t } = useLocale()
  const { props, slideKey } = useEditor()
  const { cloud, editor } = props
  // Decided once, on mounting. A slide with a cut-out under way or failed opens that maker, so its
  // state is in view; otherwise a typed idea opens the AI maker, and with neither both stay
  // closed.
  const [open, setOpen] = useState<'ai' | 'cut' | null>(() =>
    cutOuts.get(editor.slideKeys, slideKey) ? 'cut' : idea ? 'ai' : null,
  )
  const cards = [
    { id: 'ai', icon: Sparkles, label: 'KI-Sticker', hint: 'Idee eintippen' },
    { id: 'cut', icon: Scissors, label: 'Freistellen', hint: 'Foto zum Sticker' },
  ] as const
  return (
    <>
      <div className="sticker-makers" role="group" aria-label={t('Sticker erstellen')}>
        {cards.map(({ id, icon, label, hint }) => (
          <button
            key={id}
            type="button"
            aria-expanded={open === id}
            disabled={cloud}
            onClick={() => setOpen(open === id ? null : id)}
          >
            <Icon icon={icon} size={16} />
            <b>{t(label)}</b>
            <small>{t(hint)}</small>
          </button>
        ))}
      </div>
      {open === 'ai' && <IdeaMaker jobs={jobs} idea={idea} onIdea={onIdea} />}
      {open === 'cut' && (
        <CutOutMaker
          prepare={prepareCutOut}
          // By then, the next idea may be typed there: its letters would go on as keys of the editor.
          onDone={() => setOpen((now) => (now === 'cut' ? null : now))}
        />
      )}
      <JobNews jobs={jobs} idea={idea} />
    </>
  )
}

function IdeaMaker({
  jobs,
  idea,
  onIdea,
}: {
  jobs: StickerJobControl
  idea: string
  onIdea: (idea: string) => void
}): JSX.Element {
  const { t } = useLocale()
  const { job, isWorking, isBusy } = jobs
  const field = useRef<HTMLInputElement>(null)
  // The empty dependency list moves the focus into the field once, when the maker opens.
  useEffect(() => field.current?.focus(), [])
  // Needs more than blanks in the idea, and neither a request under way nor a job at work.
  const canStart = idea.trim() !== '' && !isBusy && !isWorking
  return (
    <form
      className="sticker-idea"
      onSubmit={(event) => {
        // Keeps the browser from sending the form itself and loading the page anew.
        event.preventDefault()
        // The button is not disabled while a request is under way, so a submit can still arrive
        // then; canStart turns it away.
        if (canStart && !isUnseen()) void jobs.start(idea)
      }}
    >
      <TextField
        ref={field}
        label={t('Sticker beschreiben')}
        labelHidden
        placeholder={t('Zum Beispiel: ein zarter Olivenzweig in Aquarell')}
        maxLength={LONGEST_IDEA}
        disabled={isWorking}
        value={isWorking ? job?.prompt || idea : idea}
        onChange={onIdea}
      />
      <Button type="submit" disabled={!canStart && !isBusy} busy={isBusy && !isWorking}>
        {t('Erstellen')}
      </Button>
    </form>
  )
}

/** What became of the last wish. */
function JobNews({ jobs, idea }: { jobs: StickerJobControl; idea: string }): JSX.Element | null {
  const { t } = useLocale()
  const { cloud } = useEditor().props
  const { job, isWorking, isBusy, error } = jobs
  const activity = useActivityCenter()
  // Ties a row of the activity center to this job by its key.
  const isNotice = ({ key }: ActivityRow) => key === `sticker-job:${job?.id}`
  // A job at work comes first: no earlier error is shown beside it.
  if (isWorking)
    return (
      <div className="sticker-job" role="status">
        <b>{t(job?.waitsForCreation ? 'Wartet' : 'Sticker wird erstellt')}</b>
        <small>
          {t(
            job?.waitsForCreation
              ? 'Wartet, bis die Erstellung fertig ist.'
              : 'Hintergrund wird freigestellt',
          )}
        </small>
        <StatusProgress compact status={stickerStatus({ ...job })} />
        <Button size="compact" disabled={isBusy} onClick={() => isUnseen() || void jobs.stop()}>
          {t('Stoppen')}
        </Button>
        {jobs.refusal && <FieldError>{t(jobs.refusal)}</FieldError>}
      </div>
    )
  const notice = activity?.attention.find(isNotice)
  // Once its row is hidden in the activity center, a failed job counts as dealt with and its
  // banner stays away.
  const hasFailed = job?.status === 'failed' && !activity?.hidden.some(isNotice)
  if (!error && !hasFailed)
    return job?.status === 'cancelled' ? (
      <p className="inspector-note">{t('Gestoppt. Deine vorhandenen Sticker bleiben erhalten.')}</p>
    ) : null

  // A retry repeats the prompt of the failed job. If that is empty, or if only an error is at
  // hand, it takes the idea typed now; with a blank wish there is no retry button.
  const wish = (hasFailed && job.prompt) || idea
  const status = stickerStatus({ ...job })
  // The most specific text wins: the error of the job control, then the status's reason, then its
  // detail, then the fixed sentence.
  const reason = error || status.reason || status.detail || 'Der Sticker konnte nicht erstellt werden.'
  // The title speaks of a sticker not created after a failed job or a refusal, and of loading
  // trouble otherwise. Recovery and hiding relate to the job, so both are left out while an error
  // is shown.
  return (
    <ErrorBanner
      title={t(hasFailed || jobs.refusal ? 'Sticker nicht erstellt' : 'Sticker konnte nicht geladen werden.')}
      details={job?.errorDetail && t(job.errorDetail)}
      detailsLabel={t('Technische Details')}
      action={
        <>
          {!error && <RecoveryButton recovery={status.recovery} size="compact" />}
          {wish.trim() && (
            <Button size="compact" disabled={isBusy || cloud} onClick={() => void jobs.start(wish)}>
              {t('Erneut versuchen')}
            </Button>
          )}
          {!error && notice && (
            <IconButton
              icon={X}
              size="compact"
              label={t('Ausblenden')}
              onClick={() => activity?.dismiss(notice)}
            />
          )}
        </>
      }
    >
      {t(reason)}
    </ErrorBanner>
  )
}

function CutOutMaker({ prepare, onDone }: { prepare: () => TakeSticker; onDone: () => void }): JSX.Element {
  const { t } = useLocale()
  const { props, slide, slideKey } = useEditor()
  const { slideKeys } = props.editor
  const chooser = useRef<HTMLInputElement>(null)
  // Holds either a source, while a photo is under way, or an error, never both; setting one
  // replaces the other.
  const state = useLastingState(cutOuts, slideKeys, slideKey)
  const source = state && 'source' in state ? state.source : null
  const error = state && 'error' in state ? state.error : ''
  // Writes under the slide key of the render that began the work, so a late failure is recorded
  // for the slide it belongs to, even if another is open by then.
  const setError = (reason: string) => cutOuts.set(slideKeys, slideKey, { error: reason })

  // The photo comes as a function, so it is read only after the slide is marked as occupied, and a
  // failed read ends in the same catch as a failed request.
  const cutOut = async (from: 'file' | 'slide', photo: () => Promise<object>) => {
    // One cut-out per slide at a time.
    if (source) return
    cutOuts.set(slideKeys, slideKey, { source: from })
    // Asked before the first await, so the taker is settled at the start and not by whatever is
    // selected when the answer arrives.
    const take = prepare()
    try {
      const body = await photo()
      const { asset } = await askOnce<{ asset?: StickerAsset }>('stickers/cutout', body, {
        failure: CUTOUT_FAILURE,
        fetchImpl: lastingFetch,
      })
      // An answer without a sticker address counts as a failure, so no empty asset reaches the
      // taker.
      if (!asset?.url) throw new Error(CUTOUT_FAILURE)
      take(asset)
      cutOuts.set(slideKeys, slideKey, null)
      onDone()
    } catch (failure) {
      // The taker is told that nothing comes, so it is not left waiting.
      take(null)
      setError(messageOf(failure) || CUTOUT_FAILURE)
    }
  }
  const cutOutFile = (file: File | undefined) => {
    if (!file) return
    // A GIF, or a JPEG of 13 MB, is refused here without a request. Dropped files pass this test
    // too, since the chooser's accept list does not cover them.
    if (!PHOTO_TYPES.includes(file.type) || file.size > LARGEST_PHOTO)
      setError('Wähle ein PNG, JPEG oder WebP bis 12 MB.')
    else void cutOut('file', async () => ({ data: await readAsDataUrl(file), name: file.name }))
  }
  return (
    <div className="sticker-cutout">
      <input
        ref={chooser}
        type="file"
        hidden
        accept={PHOTO_TYPES.join()}
        onChange={({ target }) => {
          cutOutFile(target.files?.[0])
          // Without clearing the value, choosing the same file again would bring no change event,
          // so a retry after a failure would do nothing.
          target.value = ''
        }}
      />
      <FileDrop
        className="sticker-drop"
        disabled={source !== null}
        chooser={chooser}
        onFiles={([file]) => cutOutFile(file)}
      >
        {source === 'file' ? <Spinner size={16} /> : <Icon icon={ImageUp} size={16} />}
        {t(source === 'file' ? 'Wird freigestellt …' : 'Bild hierher ziehen')}
        <small>{t('oder auswählen · PNG, JPEG, WebP')}</small>
      </FileDrop>
      {OWN_PHOTO.test(slide.image) && (
        <Button
          size="compact"
          icon={Scissors}
          busy={source === 'slide'}
          disabled={source === 'file'}
          onClick={() => void cutOut('slide', async () => ({ mediaUrl: slide.image, name: t('Slide-Foto') }))}
        >
          {t(source === 'slide' ? 'Wird freigestellt …' : 'Slide-Foto freistellen')}
        </Button>
      )}
      {error && (
        <p role="alert" className="hook-lab-error">
          {t(error)}
        </p>
      )}
    </div>
  )
}
