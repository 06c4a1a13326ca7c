import { STOPS_LATER, STOPS_ONCE_STORED } from '../../clients/local-jobs.ts'
import type { LocalJobTask } from '../../clients/use-local-job.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { imageLimitTitle } from '../../kit/help-tips.ts'
import { recoveryIn } from '../../models/ai/recovery.ts'
import { recordOf } from '../../models/core/json.ts'
import type { CreationProgress } from '../../models/creation/creation-progress.ts'
import { type CreationStep, creationSteps } from '../../models/creation/creation-steps.ts'
import { CHANNEL_CAPABILITIES } from '../../models/publishing/channel-capabilities.ts'
import { previewFiles } from '../../models/references/reference-media.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { creationQueueStatus, type TranslatableText } from '../../models/status/creation-queue.ts'
import { DROPPED_PICTURES } from '../../models/status/status.ts'

const PHASES = ['reference', 'text', 'images', 'review'] as const
const PHASE_TITLES = {
  reference: 'Vorlage verstehen',
  text: 'Deine Texte schreiben',
  images: 'Deine Bilder entstehen',
  review: 'Entwurf öffnen',
}
const MOST_IMAGES = CHANNEL_CAPABILITIES.tiktok.images.max

const line = (text: string, values: TranslatableText['values'] = {}): TranslatableText => ({ text, values })

export interface ProgressStep extends TranslatableText {
  state: 'done' | 'running' | 'failed' | 'idle'
  /** Of the running step, from 0 to 1; null while nobody knows. */
  part: number | null
  detail: TranslatableText | null
}

type Task = Pick<LocalJobTask, 'job' | 'result' | 'error' | 'submitting' | 'active'>

/** Everything that the screen says of a creation. German; nothing here asks or waits. */
export function progressState(task: Task, pageSource: ReferencePost | null) {
  // The route answers with this type; an older service left some of it out.
  const reply = recordOf(task.result) as Partial<CreationProgress>
  const job = recordOf(task.job) as Partial<CreationProgress['job']>
  const status = String(job.status ?? '')
  const hasJob = task.job !== null
  const isStopped = status === 'cancelled'
  const isFinished = status === 'completed' || status === 'needsReview'
  const isBlocked = status === 'blocked' || status === 'error'
  const isUnreachable = task.error !== '' && !isBlocked && !isStopped && !isFinished
  const hasFailed = isBlocked || (task.error !== '' && !hasJob)
  const isStopping = task.active && task.submitting
  const phase = PHASES.find((known) => known === job.phase) ?? 'reference'
  const phaseIndex = PHASES.indexOf(phase)
  const source = reply.source ?? pageSource
  const errorDetail = job.errorDetail || task.error
  const recovery = recoveryIn(job)
  const needsSignIn = recovery === 'signin' || recovery === 'key'
  const needsBrowser = recovery === 'template'
  const missingPhotos = job.missingPhotos ?? null
  const steps = creationSteps(job, missingPhotos)
  const isLimitOpen = steps.includes('choose-photos')
  const isTrashed = (isFinished || isStopped) && Boolean(job.draftId) && job.missingPhotos === null

  const imageCount = Math.min(job.imageCount ?? 0, MOST_IMAGES)
  const imagesRunning = job.imagesRunning ?? 0
  const captured = Array.isArray(pageSource?.slides) ? pageSource.slides.length : 0
  const totals = [
    job.imageTotal,
    job.slideCount,
    pageSource?.slideCount,
    source?.slideCount,
    captured,
    job.analysisTotal,
    imageCount,
  ]
  const imageTotal = Math.min(Number(totals.find((total) => Number(total) > 0) ?? 0), MOST_IMAGES)
  const analysisTotal = job.analysisTotal ?? 0
  const analysisCount = Math.min(job.analysisCount ?? 0, analysisTotal)

  const slides: readonly Slide[] = reply.draft?.slides ?? reply.slides ?? []
  const originals = reply.originals?.length ? reply.originals : previewFiles(source)
  const savedLine = line(
    phaseIndex >= 2 ? 'Deine Texte bleiben erhalten.' : 'Bisherige Ergebnisse sind gespeichert.',
  )

  function title(): string {
    if (isLimitOpen) return imageLimitTitle(job.imageLimit)
    if (hasJob && task.error === STOPS_ONCE_STORED) return 'Erstellung wird gestoppt'
    if (isUnreachable && hasJob) return 'Verbindung wird geprüft'
    if (isStopped) return 'Erstellung gestoppt'
    if (status === 'needsReview') return 'Dein Entwurf ist bereit'
    if (hasFailed && needsBrowser) return 'Vorlage noch nicht vollständig geladen'
    if (hasFailed && needsSignIn) {
      return phase === 'images' ? 'Bilder konnten nicht erstellt werden' : 'KI-Anmeldung nötig'
    }
    if (hasFailed) return 'Erstellung unterbrochen'
    if (status === 'pendingNative') {
      const isPlanned =
        job.nativeImageStatus === 'pending' || imageCount > 0 || job.preparationStage === 'complete'
      return isPlanned ? 'Bilderstellung ist eingeplant' : 'Bilderstellung startet'
    }
    if (status === 'completed') return 'Deine Version ist bereit'
    return !source && phase === 'reference' ? 'Thema vorbereiten' : PHASE_TITLES[phase]
  }

  function failure(): string {
    if (recovery === 'key') return 'Dein KI-Anbieter akzeptiert deinen Key gerade nicht.'
    if (needsBrowser) return 'Vorlage noch nicht vollständig geladen.'
    // Whoever knows what helps has also said what happened.
    if (recovery) return errorDetail
    if (phase === 'images') return 'Die Bilderstellung wurde unterbrochen.'
    return phase === 'review'
      ? 'Die Prüfung konnte nicht abgeschlossen werden.'
      : 'Die Vorbereitung wurde unterbrochen.'
  }

  function progress(): TranslatableText {
    if (phase === 'reference' && analysisTotal > 0) {
      const values = { count: analysisCount, total: analysisTotal }
      return line('{count} von {total} Originalen analysiert.', values)
    }
    if (phase === 'images') {
      if (!imageTotal) return line('Bilder werden vorbereitet.')
      const values = { count: Math.min(imageCount, imageTotal), total: imageTotal, running: imagesRunning }
      return imagesRunning > 0 && imageCount < imageTotal
        ? line('{count} von {total} Bildern sind fertig, {running} in Arbeit.', values)
        : line('{count} von {total} Bildern sind fertig.', values)
    }
    if (phase === 'text') return line('Texte und Bildideen werden aufeinander abgestimmt.')
    if (phase === 'review') return line('Der Entwurf wird zum Ansehen vorbereitet.')
    return line(source ? 'Die Vorlage wird vorbereitet.' : 'Dein Thema und die Marke werden vorbereitet.')
  }

  function news(): TranslatableText | null {
    if (isUnreachable) {
      // Without a job there is no status: what the service said is all there is to know.
      const isKnown = hasJob && task.error !== STOPS_LATER && task.error !== STOPS_ONCE_STORED
      return line(isKnown ? 'Der Status ist gerade nicht abrufbar.' : task.error)
    }
    if (isTrashed) return line('Dieser Entwurf liegt im Papierkorb. Stelle ihn wieder her, um ihn zu öffnen.')
    if (isStopped) {
      return job.partialDraftId ? line('Dein Zwischenstand ist unter Beiträge gespeichert.') : savedLine
    }
    const waiting = creationQueueStatus(job.queue)
    if (waiting) return waiting
    if (hasFailed) return line(failure())
    if (status === 'needsReview') return isLimitOpen ? null : line('Dein Entwurf ist bereit zum Ansehen.')
    if (status === 'completed') return line('Dein Entwurf ist fertig.')
    return task.submitting && !isStopping ? line('Auftrag wird gespeichert …') : progress()
  }

  function stepState(index: number): ProgressStep['state'] {
    if (index === phaseIndex && (hasFailed || isUnreachable)) return 'failed'
    if (index === phaseIndex && isStopped) return 'idle'
    if (isFinished || index < phaseIndex) return 'done'
    return index === phaseIndex && task.active ? 'running' : 'idle'
  }

  const ofTotal = (count: number, total: number) => line('{count} von {total}', { count, total })
  const details: (TranslatableText | null)[] = [
    phase === 'reference' && analysisTotal > 0 ? ofTotal(analysisCount, analysisTotal) : null,
    phaseIndex > 1 && imageTotal ? line('{count} Slides', { count: imageTotal }) : null,
    phase === 'images' && imageTotal
      ? hasFailed || isUnreachable
        ? line('gestoppt bei {count} von {total}', { count: imageCount, total: imageTotal })
        : ofTotal(imageCount, imageTotal)
      : null,
    null,
  ]
  const parts = [
    analysisTotal > 0 ? analysisCount / analysisTotal : null,
    null,
    imageTotal > 0 ? Math.min(1, imageCount / imageTotal) : null,
    null,
  ]
  const stages = [
    source ? 'Vorlage verstehen' : 'Deine Idee lesen',
    'Slide-Texte schreiben',
    'Bilder erstellen',
    'Letzte Prüfung',
  ].map(
    (text, index): ProgressStep => ({
      ...line(text),
      state: stepState(index),
      part: index === phaseIndex ? (parts[index] ?? null) : null,
      detail: details[index] ?? null,
    }),
  )

  function nextStep(): string {
    if (task.active || isLimitOpen || isStopped || isTrashed) return ''
    if (hasFailed || isUnreachable) {
      if (needsBrowser) return 'Öffne die Vorlage im Recherche-Browser und prüfe, ob alle Bilder laden.'
      if (needsSignIn) return 'KI-Anmeldung erneuern und danach fortsetzen.'
      // Whoever knows what helps has said so.
      return hasJob && !recovery ? 'Du kannst die Erstellung fortsetzen.' : ''
    }
    if (status === 'needsReview') return 'Als Nächstes: Entwurf öffnen.'
    return status === 'completed' ? 'Als Nächstes: Entwurf öffnen und bei Bedarf bearbeiten.' : ''
  }

  function continueLabel(): string {
    if (task.submitting) return 'Wird fortgesetzt …'
    if (isStopped || isTrashed) return 'Erstellung fortsetzen'
    if (needsBrowser || !hasJob) return 'Erneut versuchen'
    if (needsSignIn) return 'Nach der Anmeldung fortsetzen'
    if (phase === 'images') return 'Bilder weiter erstellen'
    return phase === 'review' ? 'Prüfung fortsetzen' : 'Erstellung fortsetzen'
  }

  return {
    job,
    reply,
    hasJob,
    isStopped,
    isFinished,
    isUnreachable,
    hasFailed,
    recovery,
    needsBrowser,
    isLimitOpen,
    phase,
    imageCount,
    imagesRunning,
    imageTotal,
    source,
    slides,
    originals,
    errorDetail,
    title: title(),
    sentences: [
      news(),
      hasJob && (hasFailed || isUnreachable) ? savedLine : null,
      isStopped && job.droppedPictures && steps.includes('continue') ? line(DROPPED_PICTURES) : null,
      task.active && !isUnreachable && !isStopping
        ? line('Läuft weiter, auch wenn du die Seite verlässt.')
        : null,
    ].filter((sentence) => sentence !== null),
    /** What can be done now. */
    can: (step: CreationStep) => steps.includes(step),
    stages,
    nextStep: nextStep(),
    continueLabel: continueLabel(),
  }
}

export type ProgressState = ReturnType<typeof progressState>

/** Whole seconds from one moment to another; null when one of them is none. */
export function secondsBetween(from: string | null | undefined, to: string | number): number | null {
  const start = Date.parse(from ?? '')
  if (Number.isNaN(start)) return null
  const end = typeof to === 'number' ? to : Date.parse(to)
  return Math.max(0, Math.floor((end - start) / 1000)) || 0
}

export function clockTime(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
