/*
 * Turns the loosely typed fields of stored jobs, phone commands and render progress into one
 * common status record with a state, texts and counters. Each kind of work has its own function
 * that switches on the job's status, picks the texts and hands them to `makeStatus`, which fills
 * the defaults and works out the share done. Nothing is kept between calls and no job is changed.
 * Failures that a person has to settle for the AI go through `aiNeedsPerson`, which has to be
 * asked before the plain failure, as its null means "carry on". Texts may hold placeholders such
 * as `{count}`, which stay unfilled here; their numbers travel beside them in `values`.
 */
import { RECOVERY_LABELS, recoveryIn } from '../ai/recovery.ts'
import { recordsOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { DRAWING_CUT_OFF } from '../creation/creation-job.ts'
import { researchFailure, WAITS_FOR_PROGRAM } from '../research/research-job.ts'
import { type CreationQueuePlace, creationQueueStatus } from './creation-queue.ts'
import { STATUS_META } from './status-states.ts'
import type { StatusRecord, StatusState } from './status-types.ts'

// Every long-running piece of work is shown in one vocabulary. A status only tells: what may be retried or sent
// again is settled elsewhere.

export interface StatusExtra extends Partial<Omit<StatusRecord, 'state' | 'count' | 'total' | 'progress'>> {
  /** Read as numbers; anything else counts as unknown. */
  count?: unknown
  total?: unknown
  /**
   * A share from 0 to 1. When it can be read as a number, it wins over the share worked out from
   * count and total.
   */
  progress?: unknown
}

/** A missing value is unknown; an empty one is a zero. */
function readCount(value: unknown): number | null {
  // `Number` makes NaN of undefined, so that is unknown, while null and an empty text become 0.
  // Negative and infinite numbers are unknown too: "12" gives 12, -1 gives null.
  const number = Number(value)
  return Number.isFinite(number) && number >= 0 ? number : null
}

const toShare = (value: number) => clamp(value, 0, 1)

function shareDone(progress: unknown, count: number | null, total: number | null): number | null {
  // Null has to be caught first, because `Number(null)` is 0 and an unknown progress would show as
  // a bar that stands at the start.
  const given = progress === null || progress === undefined ? Number.NaN : Number(progress)
  if (!Number.isNaN(given)) return toShare(given)
  // A total of 0 gives null, which avoids dividing by zero. 3 of 12 gives 0.25, and 8 of 6 is held
  // at 1.
  return count !== null && total ? toShare(count / total) : null
}

/** Makes a status record. A state that isn't known is unclear, never a success. */
export function makeStatus(state: StatusState, extra: StatusExtra = {}): StatusRecord {
  // `hasOwn` looks only at the table's own keys, so a stored text such as "toString" can't pass as
  // a state through the prototype.
  const known = Object.hasOwn(STATUS_META, state) ? state : 'uncertain'
  const { step = null, steps = null } = extra
  // A step counts only together with its total. With just one of the two, the running label stays
  // the plain one and neither gets into `values`, though the record still carries the one that was
  // given.
  const hasSteps = step !== null && steps !== null
  const count = readCount(extra.count)
  const total = readCount(extra.total)
  return {
    state: known,
    label:
      extra.label ||
      (known === 'running' && hasSteps ? 'Läuft · Schritt {step} von {steps}' : STATUS_META[known].label),
    values: { ...(hasSteps && { step, steps }), ...extra.values },
    detail: extra.detail ?? '',
    next: extra.next ?? '',
    reason: extra.reason ?? '',
    step,
    steps,
    count,
    total,
    progress: shareDone(extra.progress, count, total),
    evidenceUrl: extra.evidenceUrl ?? '',
    outline: Boolean(extra.outline),
    action: extra.action ?? '',
    ...(extra.recovery && { recovery: extra.recovery }),
  }
}

/**
 * Every falsy value becomes an empty text, 0 and false included, so callers can put their fallback
 * behind `||`.
 */
const textOf = (value: unknown) => String(value || '')

/** AI work that can only go on once somebody has done something about the AI; null for every other failure. */
function aiNeedsPerson(job: JobFields | null | undefined, keyRefused: string): StatusRecord | null {
  // A refused key is the one case where the caller's own sentence is shown. The other listed
  // recoveries show the job's stored text, the detailed one before the short one, and take their
  // next step from `RECOVERY_LABELS`. A recovery outside the list, such as "template", gives null,
  // and the caller has to deal with it.
  const recovery = recoveryIn(job)
  if (recovery === 'key') {
    return makeStatus('needs-you', { detail: keyRefused, next: 'KI-Key prüfen', recovery })
  }
  if (!recovery || !['signin', 'connect', 'settings', 'unlock', 'update'].includes(recovery)) return null
  const detail = textOf(job?.errorDetail || job?.error)
  return makeStatus('needs-you', { detail, next: RECOVERY_LABELS[recovery], recovery })
}

/** Counted from 1; 0 for a phase that isn't one of them. */
const stepOf = (phases: readonly unknown[], phase: unknown) => phases.indexOf(phase) + 1

/** The fields that a status reads of a job. Jobs are stored documents of any age, so nothing is taken for granted. */
export interface ResearchJobFields {
  status?: unknown
  phase?: unknown
  current?: unknown
  total?: unknown
  pauseReason?: unknown
  errorCode?: unknown
  /** Another search has the browser. */
  waitsForSearch?: unknown
  waitsForPost?: unknown
  measured?: unknown
  saved?: unknown
  found?: unknown
  /**
   * Only the text of the last one is read, and only while the job is pending.
   */
  events?: unknown
}

/**
 * The order sets the step number: "profiles" is at index 1 and shows as step 2 of 3. A phase added
 * here needs its text in the map below, or the general one is shown.
 */
const researchSteps = ['search', 'profiles', 'details']
const researchPhases = new Map<unknown, string>([
  ['search', 'Ideen werden gesucht'],
  ['profiles', 'Aufrufe werden geprüft'],
  ['details', 'Vorschauen werden geladen'],
])

/**
 * The reason "browser" is the same for a captcha, a login and an unknown pause; they differ only
 * in the detail.
 */
const openResearchBrowser = (detail: string) =>
  makeStatus('needs-you', { detail, next: 'Recherche-Browser öffnen', reason: 'browser' })

function pausedResearchStatus(pauseReason: unknown, said: string): StatusRecord {
  if (pauseReason === 'legacy-manual-resume')
    return makeStatus('needs-you', {
      detail: 'Die alte Vorlagen-Erfassung wurde angehalten. Deine gespeicherten Treffer bleiben erhalten.',
      next: 'Suche fortsetzen',
      reason: 'legacy-manual-resume',
    })
  if (pauseReason === 'captcha')
    return openResearchBrowser(
      'TikTok möchte eine kurze Sicherheitsprüfung. Erledige sie im Recherche-Browser, dann geht es weiter.',
    )
  if (pauseReason === 'login')
    return openResearchBrowser(
      'TikTok möchte eine Anmeldung. Melde dich im Recherche-Browser an, dann geht es weiter.',
    )
  // Any other pause reason, a missing one included, shows what the job itself said, and a general
  // request when that is empty.
  return openResearchBrowser(said || 'Prüf die TikTok-Seite im Recherche-Browser.')
}

function finishedResearchStatus({ measured, saved, found }: ResearchJobFields): StatusRecord {
  // The order is a ranking: the first counter that is present gives the number shown, even when it
  // is 0.
  const counters = [measured, saved, found].filter((value) => value !== undefined && value !== null)
  const count = readCount(counters[0])
  if (count) return makeStatus('succeeded', { label: 'Fertig · {count} Vorlagen', values: { count } })
  // Empty needs at least one counter, since `every` is true for an empty list, and each one has to
  // be zero. With measured 0 and saved 5 the label shows no number, but the text still says that
  // templates were saved.
  const isEmpty = counters.length > 0 && counters.every((value) => readCount(value) === 0)
  return makeStatus('succeeded', {
    detail: isEmpty ? 'Keine neuen Treffer für diese Suche.' : 'Vorlagen gespeichert.',
  })
}

export function researchStatus(job: ResearchJobFields | null | undefined): StatusRecord {
  // A missing job becomes an empty one, matches no case and ends as unclear.
  const { status, phase, current, total, pauseReason, errorCode } = job ?? {}
  switch (status) {
    case 'pending':
      return makeStatus('waiting', {
        detail:
          recordsOf(job?.events).at(-1)?.text === WAITS_FOR_PROGRAM ? WAITS_FOR_PROGRAM : 'Startet gleich.',
      })
    case 'priority-wait':
      // The post is asked first, so a job that waits for both a post and a search names the post.
      // Without either flag the wait is put down to a creation.
      if (job?.waitsForPost) {
        return makeStatus('waiting', { detail: 'Wartet, bis der Beitrag gesendet ist.', reason: 'post' })
      }
      return job?.waitsForSearch
        ? makeStatus('waiting', { detail: 'Wartet, bis die laufende Suche fertig ist.', reason: 'search' })
        : makeStatus('waiting', { detail: 'Wartet, bis die Erstellung fertig ist.', reason: 'creation' })
    case 'running': {
      // A phase that isn't listed gives 0. Then the step is left out altogether, so "Schritt 0 von
      // 3" can't appear.
      const step = stepOf(researchSteps, phase)
      return makeStatus('running', {
        ...(step > 0 && { step, steps: researchSteps.length }),
        detail: researchPhases.get(phase) ?? 'Suche läuft',
        // Until its first report, a search has nothing to count.
        ...(Number(total) > 0 && { count: current, total }),
      })
    }
    case 'paused':
      return pausedResearchStatus(pauseReason, researchFailure(job ?? {}))
    case 'cancelled':
      return makeStatus('cancelled', { detail: 'Gefundene Vorlagen bleiben gespeichert.' })
    case 'error':
    case 'blocked':
      // Only an error with this code can be taken up again. A blocked search with the same code
      // counts as failed, like the rest.
      return status === 'error' && errorCode === 'bridge-interrupted'
        ? makeStatus('needs-you', {
            detail: 'Verbindung unterbrochen. Deine Treffer sind gespeichert.',
            next: 'Suche fortsetzen',
          })
        : makeStatus('failed', {
            reason: researchFailure(job ?? {}) || 'Die Suche wurde unterbrochen.',
            next: 'Erneut suchen',
          })
    case 'done':
    case 'completed':
      return finishedResearchStatus(job ?? {})
    default:
      return makeStatus('uncertain', { detail: 'Status wird geprüft.' })
  }
}

export interface CreationJobFields {
  status?: unknown
  phase?: unknown
  imageCount?: unknown
  imageTotal?: unknown
  error?: unknown
  errorCode?: unknown
  errorDetail?: unknown
  /** What helps against it. */
  recovery?: unknown
  /** Its slideshow, from the first save on. */
  draftId?: unknown
  /** Slides of its draft that still need a photo; null while that can't be opened. */
  missingPhotos?: unknown
  /** Some were on their way when its person stopped it. */
  droppedPictures?: unknown
  queue?: CreationQueuePlace | null
}

export const DROPPED_PICTURES =
  'Bilder in Arbeit wurden abgebrochen. Setzt du fort, entstehen sie neu und werden vielleicht noch einmal berechnet.'

/**
 * As with the research steps, the position is the number shown, and `creationPhases` has to know
 * the same names.
 */
const creationSteps = ['reference', 'text', 'images', 'review']
const creationPhases = new Map<unknown, string>([
  ['reference', 'Vorlage verstehen'],
  ['text', 'Texte schreiben'],
  ['images', 'Bilder werden erstellt'],
  ['review', 'Entwurf vorbereiten'],
])

function runningCreationStatus({ phase, imageCount, imageTotal }: CreationJobFields): StatusRecord {
  // A job without a phase shows as the first step with that step's text. An unknown phase also
  // counts as step 1, but gets the general text.
  const shownPhase = phase || 'reference'
  // Zero and unknown both keep the counters out of the record below. Otherwise the count is held
  // at the total: 7 pictures of 5 show as 5, and an unknown count starts at 0.
  const total = readCount(imageTotal)
  return makeStatus('running', {
    step: stepOf(creationSteps, shownPhase) || 1,
    steps: creationSteps.length,
    detail: creationPhases.get(shownPhase) ?? 'Vorbereitung läuft',
    ...(shownPhase === 'images' && total && { count: Math.min(readCount(imageCount) ?? 0, total), total }),
  })
}

function stoppedCreationStatus(job: CreationJobFields): StatusRecord {
  const { phase, error, errorCode, status } = job
  // Either field may hold the code that is compared below; `errorCode` goes first.
  const code = errorCode || error
  // This has to stay ahead of the other checks: a drawing that was cut off may have finished, so
  // it is unclear and not a failure, whatever recovery the job names.
  if (status === 'blocked' && code === DRAWING_CUT_OFF)
    return makeStatus('uncertain', {
      label: 'Unklar · bitte prüfen',
      // It also knows what going on may cost.
      detail:
        textOf(job.errorDetail) ||
        'Ob die Bilder fertig wurden, ist unklar. Gespeicherte Bilder bleiben erhalten.',
      next: 'Erstellung öffnen',
    })
  // Comes before the phase is looked at, because starting again doesn't help until the person has
  // dealt with the AI.
  const ai = aiNeedsPerson(job, 'Der KI-Anbieter hat den Key abgelehnt.')
  if (ai) return ai
  // `aiNeedsPerson` passes "template" on as null, so it is caught here, together with the code
  // that means the same next step.
  if (code === 'original-capture-failed' || recoveryIn(job) === 'template')
    return makeStatus('needs-you', {
      detail: 'Die Vorlage ist noch nicht vollständig geladen.',
      next: 'Vorlage im Browser öffnen',
    })
  return phase === 'images'
    ? makeStatus('failed', { reason: 'Bilderstellung unterbrochen.', next: 'Bilder weiter erstellen' })
    : makeStatus('failed', { reason: 'Erstellung unterbrochen.', next: 'Erstellung fortsetzen' })
}

function stillMissing(count: number): { detail: string; values?: { count: number } } {
  // Written as a negation so that NaN, which comes from a job without the field, takes this way
  // too; `count <= 0` would let it through to the plural.
  if (!(count > 0)) return { detail: 'Der Entwurf ist gespeichert und bereit für deine Prüfung.' }
  return count === 1
    ? { detail: 'Text und alle anderen Bilder sind gespeichert. 1 Slide braucht noch ein Foto.' }
    : {
        detail: 'Text und fertige Bilder sind gespeichert. {count} Slides brauchen noch ein Foto.',
        values: { count },
      }
}

export function creationStatus(job: CreationJobFields | null | undefined): StatusRecord {
  // The place in the queue goes before the stored status: while there is one, none of the cases
  // below is reached.
  const waiting = creationQueueStatus(job?.queue)
  if (waiting)
    return makeStatus('waiting', {
      label: 'Wartet · Platz {position}',
      detail: waiting.text,
      values: waiting.values,
    })
  switch (job?.status) {
    case 'pending':
      return makeStatus('waiting', { detail: 'Startet gleich.' })
    case 'pendingNative':
      return makeStatus('waiting', { detail: 'Bild-Erstellung ist vorgemerkt.' })
    case 'preparing':
    case 'running':
      return runningCreationStatus(job)
    case 'cancelled':
      // Only a known 0 rules out the warning. When the number of missing photos is null or was
      // never set, dropped pictures are still mentioned, because going on may cost something.
      return makeStatus('cancelled', {
        detail:
          job.droppedPictures && job.missingPhotos !== 0
            ? DROPPED_PICTURES
            : 'Bereits gespeicherte Ergebnisse bleiben erhalten.',
      })
    case 'completed':
      // Null is compared strictly: it says that the draft can't be opened, while undefined only
      // says that nobody looked, and then the draft is offered as ready.
      return job.draftId && job.missingPhotos === null
        ? makeStatus('succeeded', { detail: 'Dieser Entwurf liegt im Papierkorb.' })
        : makeStatus('succeeded', { label: 'Fertig · Entwurf bereit', next: 'Entwurf öffnen' })
    case 'needsReview':
      return makeStatus('needs-you', {
        label: 'Bereit zur Prüfung',
        ...stillMissing(Number(job.missingPhotos)),
        next: 'Entwurf öffnen',
        // Its pictures are still to come.
        recovery: aiNeedsPerson(job, '')?.recovery,
      })
    case 'blocked':
    case 'error':
      return stoppedCreationStatus(job)
    default:
      return makeStatus('uncertain', { detail: 'Status wird geprüft.' })
  }
}

export interface IdeasJobFields {
  status?: unknown
  ideas?: unknown
  count?: unknown
  error?: unknown
  recovery?: unknown
}

/**
 * The label of a partial result has its 6 written into the text, so both have to change together.
 */
const IDEAS_PER_JOB = 6

export function ideasStatus(job: IdeasJobFields | null | undefined): StatusRecord {
  const { status, ideas } = job ?? {}
  // The list itself is trusted before the stored number, which is used only when there is no list.
  // With 3 ideas the running status shows 3 of 6, a share of 0.5.
  const count = Array.isArray(ideas) ? ideas.length : (readCount(job?.count) ?? 0)
  const values = { count }
  switch (status) {
    case 'idle':
      return makeStatus('waiting')
    case 'running':
      return makeStatus('running', {
        detail: count > 0 ? '{count} Ideen sind bereit · weitere folgen' : 'Passende Themen werden erstellt',
        values,
        count,
        total: IDEAS_PER_JOB,
      })
    case 'partial':
      // Those of an earlier search are kept; the new one still waits for its person.
      return (
        aiNeedsPerson(job, 'Der KI-Key wurde nicht akzeptiert.') ??
        makeStatus('succeeded', { label: 'Fertig · {count} von 6 Ideen', values })
      )
    case 'completed':
      return makeStatus('succeeded', count > 0 ? { label: 'Fertig · {count} Ideen', values } : {})
    case 'cancelled':
      return makeStatus('cancelled')
    // A missing or unknown status is a failure here, not unclear as for searches and creations.
    // The AI is asked about only when the status is exactly "failed".
    default:
      return (
        (status === 'failed' && aiNeedsPerson(job, 'Der KI-Key wurde nicht akzeptiert.')) ||
        makeStatus('failed', { reason: 'Ideen konnten nicht erstellt werden.', next: 'Erneut versuchen' })
      )
  }
}

export interface JobFields {
  status?: unknown
  error?: unknown
  errorCode?: unknown
  errorDetail?: unknown
  recovery?: unknown
}

export function copyStatus(job: JobFields | null | undefined): StatusRecord {
  switch (job?.status) {
    case 'running':
      return makeStatus('running', { detail: 'Titel und Beschreibungen werden vorbereitet' })
    case 'cancelled':
      return makeStatus('cancelled')
    case 'completed':
      return makeStatus('succeeded', { label: 'Fertig · Texte bereit' })
    // Every status that isn't named above comes here, a missing job included.
    default:
      return (
        aiNeedsPerson(job, 'Der KI-Key ist nicht verfügbar oder wurde abgelehnt.') ??
        makeStatus('failed', {
          reason: 'Die Texterstellung wurde unterbrochen.',
          next: 'Im Beitrag erneut starten',
        })
      )
  }
}

export function stickerStatus(job: JobFields | null | undefined): StatusRecord {
  switch (job?.status) {
    case 'pending':
      return makeStatus('waiting')
    case 'running':
      return makeStatus('running', { detail: 'Wird erstellt und auf Transparenz geprüft' })
    case 'completed':
      return makeStatus('succeeded', { label: 'Fertig · Sticker bereit' })
    case 'cancelled':
      return makeStatus('cancelled')
    default:
      // The AI's recovery goes first; the reason about the background is given only when nobody
      // has to act on the AI.
      return (
        aiNeedsPerson(job, 'Der KI-Key wurde nicht akzeptiert.') ??
        makeStatus('failed', {
          reason:
            job?.error === 'invalid-sticker-alpha'
              ? 'Der Hintergrund ließ sich nicht sauber entfernen.'
              : 'Der Sticker konnte nicht erstellt werden.',
          next: 'Erneut versuchen',
        })
      )
  }
}

// The publisher refuses in the language of the interface.
const warnsOfSecondPost =
  /(?:kein|nicht|bevor) (?:erneut|doppelt)|kanalergebnis|(?:sent|sending|post|post it) again|channel result/i

/** It was faster from elsewhere, such as from the computer's own window. What became of that post, its own row says. */
const isPostedAlready = /slides (?:wurden|were) .*(?:gesendet|sent)/i
/** It goes out right now, from there. */
const isOnItsWay = /läuft bereits ein neuer versuch|newer attempt is already running/i

/**
 * The state stays unclear on purpose: the post may be out, so the next step is to look on the Mac
 * and not to send again.
 */
const unclearCommand = (detail: string) => makeStatus('uncertain', { detail, next: 'Auf dem Mac prüfen' })

export interface MobileCommandFields extends JobFields {
  /** When the Mac took the command. */
  claimedAt?: unknown
}

export function mobileCommandStatus(command: MobileCommandFields | null | undefined): StatusRecord {
  // There is no default: any other status, a failed one or a missing command included, goes on to
  // the error text below, where the first match decides.
  switch (command?.status) {
    case 'preparing':
    case 'queued':
      return makeStatus('waiting', { detail: 'Wird an den Mac übergeben' })
    case 'cancelled':
      return makeStatus('cancelled')
    case 'running':
      return makeStatus('running')
    case 'completed':
      return makeStatus('succeeded')
  }
  const error = textOf(command?.error || command?.errorCode)
  // The Mac may have carried the command out and only failed to say so.
  const isLost = Boolean(command?.claimedAt) && /timeout|verbindung wurde getrennt/i.test(error)
  // A timeout counts as unclear only once the command was claimed. "timeout" with a `claimedAt`
  // gives "uncertain"; without one it falls through to the failure at the end, where sending again
  // is offered.
  if (isLost || /noch kein ergebnis|no result/i.test(error))
    return unclearCommand('Der Mac hat noch kein Ergebnis gemeldet. Es wird nicht automatisch wiederholt.')
  // This and the next check have to come before `warnsOfSecondPost`, whose wide pattern may match
  // the same message and would turn a settled outcome into an unclear one.
  if (isPostedAlready.test(error)) {
    return makeStatus('cancelled', {
      label: 'Slides schon gepostet',
      detail: 'Einer der Kanäle hat diese Slides schon.',
    })
  }
  if (isOnItsWay.test(error)) {
    return makeStatus('cancelled', {
      label: 'Übersprungen',
      detail: 'Für diese Veröffentlichung läuft bereits ein neuer Versuch. Öffne den gespeicherten Versuch.',
    })
  }
  if (warnsOfSecondPost.test(error))
    return unclearCommand('Vielleicht gesendet. Prüfe zuerst dein Konto, bevor du es erneut versuchst.')
  // What is left had no sign of a post that went out. An error that isn't about time is shown in
  // its own words.
  return makeStatus('failed', {
    reason: /expired|abgelaufen|timeout/i.test(error)
      ? 'Der Mac hat nicht rechtzeitig geantwortet.'
      : error || 'Der Auftrag vom Handy wurde nicht ausgeführt.',
    next: 'Erneut senden',
  })
}

export interface VideoRenderFields {
  status?: unknown
  error?: unknown
  done?: unknown
  phase?: unknown
  completed?: unknown
  total?: unknown
}

export function videoRenderStatus(progress: VideoRenderFields | null | undefined): StatusRecord {
  const { status, error, done, phase, completed, total } = progress ?? {}
  // An error wins over `done`, so a render that reports both is shown as failed.
  if (status === 'failed' || error)
    return makeStatus('failed', {
      reason: 'Das Video konnte nicht erstellt werden.',
      next: 'Erneut versuchen',
    })
  if (status === 'rendered' || done) return makeStatus('succeeded', { label: 'Fertig · Video bereit' })
  // Anything else counts as running, even without any progress yet; the counters are then unknown
  // and the share is null.
  return makeStatus('running', {
    detail: phase === 'music' ? 'Musik wird hinzugefügt' : 'Video wird erstellt',
    count: completed,
    total,
  })
}
