/*
 * Checks and stores measurements typed in by hand, keeps one plan per workspace for the next
 * change to try, and hands out a recurring review to one claimant at a time. A plan must cite
 * stored measurements, so measuring comes before recommending. A review is claimed first and
 * finished with the token from that claim. Everything lives in the document store, and times come
 * from the now function passed in.
 */
import { randomUUID } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { isoTime } from './result-records.ts'

// Numbers that somebody read off a platform's page by hand, and the one change that they suggest to try next.

const METRICS = ['views', 'likes', 'comments', 'shares', 'saves', 'linkClicks'] as const
/**
 * Typed as unknown so that includes can take unchecked input.
 */
const DIMENSIONS: readonly unknown[] = ['image', 'hook', 'body', 'caption', 'format']
const CADENCE_DAYS = 3
const DAY_MS = 86_400_000
const PLAN_MS = 7 * DAY_MS
/**
 * Two hours. After that an unfinished review no longer blocks the next claim.
 */
const REVIEW_MS = 7_200_000
const HOUR_MS = 3_600_000
/**
 * Claiming and finishing both work on this single record, whichever workspace asks.
 */
const CONFIG_ID = 'main'
const POLICY =
  'Vergleich nur je Plattform bei ähnlichem Beitragsalter. Eine Gewinner-Hypothese gibt es erst ab fünf vergleichbaren Beiträgen je Variante. Aufrufe sind keine Link-Klicks.'

type MeasuredMetrics = Record<(typeof METRICS)[number], number | null>

interface HandMeasurement {
  id: string
  workspaceId: string
  publicationId: string
  title: string
  channel: string
  postUrl: string | null
  sourceUrl: string
  evidence: string
  observedAt: string
  /**
   * Hours between publication and observation, to one decimal.
   */
  ageHours: number
  metrics: MeasuredMetrics
  provenance: 'operator-observed'
  variant: string
}

interface NextTest {
  /**
   * The workspace's id, which is why a new plan replaces the earlier one.
   */
  id: string
  dimension: string
  instruction: string
  reason: string
  observationIds: string[]
  platform: string
  interpretation: 'hypothesis'
  status: 'active'
  createdAt: string
  expiresAt: string
}

interface Review {
  id: string
  /**
   * Goes only to the claimant, who needs it to finish. It is taken out of the state and of the
   * finished record.
   */
  token: string
  startedAt: string
  expiresAt: string
}

interface ReviewConfig {
  id: string
  enabled?: boolean
  nextReviewAt?: string
  review?: Review | null
  lastReview?: unknown
}

const trimmed = (value: unknown): string => textForm(value).trim()

/**
 * Measures the length after trimming, with both limits allowed, so blanks can't fill up a text
 * that is too short.
 */
function textOfLength(value: unknown, min: number, max: number, problem: string): string {
  const text = trimmed(value)
  if (text.length < min || text.length > max) throw new AppError(problem)
  return text
}

/**
 * Any channel other than instagram is held to the TikTok host.
 */
function sourceAddress(value: unknown, channel: string): string {
  const url = parseWebAddress(value)
  if (!url) throw new AppError('Nachprüfbare Plattform-Quelle erforderlich.')
  const host = channel === 'instagram' ? 'www.instagram.com' : 'www.tiktok.com'
  if (url.origin !== `https://${host}` || url.username || url.password) {
    throw new AppError('Quelle muss zur gemessenen Plattform gehören.')
  }
  return url.href
}

/**
 * Keeps the known keys and drops others. A missing one becomes null, which means not observed,
 * while 0 is a real reading.
 */
function observedMetrics(value: unknown): MeasuredMetrics {
  const given = recordOf(value)
  const metrics = Object.fromEntries(METRICS.map((key) => [key, given[key] ?? null]))
  const numbers = Object.values(metrics).filter((number) => number !== null)
  // Refuses -1, 1.5 and also the text "1200", as isSafeInteger converts nothing. An empty list
  // passes, which is why the next check is needed.
  if (!numbers.every((number) => Number.isSafeInteger(number) && Number(number) >= 0)) {
    throw new AppError('Kennzahlen müssen nichtnegative Ganzzahlen oder null sein.')
  }
  if (numbers.length === 0) {
    throw new AppError('Mindestens eine tatsächlich beobachtete Kennzahl erforderlich.')
  }
  return metrics as MeasuredMetrics
}

export type Performance = ReturnType<typeof createPerformance>

export function createPerformance({ store, now }: { store: DocumentStore; now: () => number }) {
  const publications = () => store.cachedList<StoredPublication>('publication')
  // One published channel is enough.
  const isPublished = ({ channels }: StoredPublication) =>
    Object.values(channels ?? {}).some(({ status }) => status === 'published')
  const config = (id: string) => store.get<ReviewConfig>('performance-config', id)

  function nextTest(workspaceId: string): NextTest | null {
    const plan = store.get<NextTest>('performance-plan', workspaceId)
    // An expired plan stays stored but is treated as absent, from the exact moment of expiry on.
    return plan && Date.parse(plan.expiresAt) > now() ? plan : null
  }

  return {
    nextTest,

    /** Stores a measurement. The same one sent again is answered as it was stored. */
    measure(input: JsonRecord & { workspaceId: string }): HandMeasurement {
      const { workspaceId } = input
      const publication = store.get<StoredPublication>('publication', textForm(input.publicationId))
      if (!publication || !belongsToWorkspace(publication, workspaceId)) {
        throw new AppError('Veröffentlichung nicht gefunden.')
      }
      const channel = textForm(input.channel)
      // Searches the entries instead of indexing with the input, so a name such as "constructor"
      // finds nothing inherited.
      const state = Object.entries(publication.channels ?? {}).find(([id]) => id === channel)?.[1]
      if (state?.status !== 'published') {
        throw new AppError('Nur bestätigte Veröffentlichungen können gemessen werden.')
      }
      const observedAt = isoTime(input.observedAt)
      // The channel's own time goes first. If neither time is there, the empty text parses to NaN.
      const completed = Date.parse(state.completedAt || publication.completedAt || '')
      const observed = Date.parse(observedAt ?? '')
      // Written as a negated comparison so that a NaN publication time is refused as well;
      // observed < completed would let it through. The 60,000 ms allow for a clock that runs up to
      // a minute ahead.
      if (!observedAt || !(observed >= completed) || observed > now() + 60_000) {
        throw new AppError('Messzeit muss nach der Veröffentlichung und darf nicht in der Zukunft liegen.')
      }
      const sourceUrl = sourceAddress(input.sourceUrl, channel)
      const evidence = textOfLength(
        input.evidence,
        20,
        2000,
        'Beschreibe die tatsächlich sichtbaren Kennzahlen und ihre Zuordnung zum Beitrag.',
      )
      const metrics = observedMetrics(input.metrics)
      // Workspace, publication, channel and observation time together identify a measurement;
      // source and evidence don't count.
      const known = store
        .list<HandMeasurement>('performance')
        .find(
          (each) =>
            each.workspaceId === workspaceId &&
            each.publicationId === publication.id &&
            each.channel === channel &&
            each.observedAt === observedAt,
        )
      if (known) {
        // Equal numbers make it a repeat, and the stored record is returned even if the evidence
        // now reads differently. Other numbers for the same moment are a conflict and never
        // overwrite it.
        if (METRICS.every((key) => known.metrics[key] === metrics[key])) return known
        throw new AppError(
          'Diese Messung existiert bereits mit anderen Werten. Neue Beobachtungszeit verwenden.',
        )
      }
      // For the age, 360,000 ms are a tenth of an hour: 84 minutes are 5,040,000 ms, which gives
      // 14 and then 1.4.
      return store.put<HandMeasurement>('performance', {
        id: randomUUID(),
        workspaceId,
        publicationId: publication.id,
        title: publication.title,
        channel,
        postUrl: state.url || null,
        sourceUrl,
        evidence,
        observedAt,
        ageHours: Math.round((observed - completed) / 360_000) / 10,
        metrics,
        provenance: 'operator-observed',
        variant: publication.manifest?.format || 'nicht zugeordnet',
      })
    },

    /** Stores what to change next, in place of the brand's earlier plan. */
    recommend(input: JsonRecord & { workspaceId: string }): NextTest {
      const { workspaceId, dimension } = input
      if (!DIMENSIONS.includes(dimension)) {
        throw new AppError('Genau eine Änderung wählen: Bild, Hook, Text, Beschreibung oder Format.')
      }
      // Removes repeats before counting, so the same measurement sent twice counts as one.
      const observationIds = [...new Set(listOf(input.observationIds).map(textForm))]
      const isCount = observationIds.length >= 1 && observationIds.length <= 100
      // Nothing is looked up when the count is out of range; the empty list then leads to the
      // error about missing measurements.
      const found = isCount ? observationIds.map((id) => store.get<HandMeasurement>('performance', id)) : []
      if (found.some((each) => each && each.workspaceId !== workspaceId)) {
        throw new AppError('Die Messung gehört zu einer anderen Marke.')
      }
      // Collects the distinct channels: two TikTok measurements give one platform and no others. A
      // measurement that wasn't found adds undefined here, so it must be reported before the check
      // on others, which would blame mixed platforms.
      const [platform, ...others] = new Set(found.map((each) => each?.channel))
      if (!isCount || found.includes(null) || !platform) {
        throw new AppError('Empfehlung benötigt vorhandene Messungen.')
      }
      if (others.length > 0) throw new AppError('Plattformen getrennt vergleichen.')
      const problem = 'Konkrete nächste Änderung und nachvollziehbare Begründung erforderlich.'
      // Read once, so that the expiry is exactly seven days after the creation.
      const createdAt = now()
      return store.put<NextTest>('performance-plan', {
        id: workspaceId,
        dimension: String(dimension),
        instruction: textOfLength(input.instruction, 15, 800, problem),
        reason: textOfLength(input.reason, 20, 1500, problem),
        observationIds,
        platform,
        interpretation: 'hypothesis',
        status: 'active',
        createdAt: new Date(createdAt).toISOString(),
        expiresAt: new Date(createdAt + PLAN_MS).toISOString(),
      })
    },

    // Gathers what one workspace sees. The automation part is read under the workspace's own id
    // and stays empty where no such record exists.
    state(workspaceId: string): JsonRecord {
      const automation = config(workspaceId)
      // Separates the token so that reading the state doesn't enable anyone to finish the running
      // review.
      const { token: _token, ...review } = automation?.review ?? ({} as Review)
      return {
        cadenceDays: CADENCE_DAYS,
        observations: store
          .list<HandMeasurement>('performance')
          .filter((each) => each.workspaceId === workspaceId)
          .sort((a, b) => (a.observedAt < b.observedAt ? 1 : -1)),
        plan: nextTest(workspaceId),
        publishedPosts: publications().filter(
          (each) => belongsToWorkspace(each, workspaceId) && isPublished(each),
        ).length,
        policy: POLICY,
        automation: automation && { ...automation, ...(automation.review ? { review } : {}) },
      }
    },

    /** Hands the next review to whoever asks first, or says why there is none. */
    claimReview(): { review: Review } | { review: null; reason: string } {
      const current = config(CONFIG_ID)
      const none = (reason: string) => ({ review: null, reason })
      if (!current?.enabled) return none('paused')
      if (!publications().some(isPublished)) return none('no-published-posts')
      const at = now()
      // A missing time parses to NaN, and NaN > at is false, so the first review is due at once.
      if (Date.parse(current.nextReviewAt ?? '') > at) return none('not-due')
      // A review past its two hours falls through and is replaced. The new token then makes the
      // old claimant's finish fail.
      if (Date.parse(current.review?.expiresAt ?? '') > at) return none('already-running')
      const review: Review = {
        id: randomUUID(),
        token: randomUUID(),
        startedAt: new Date(at).toISOString(),
        expiresAt: new Date(at + REVIEW_MS).toISOString(),
      }
      // Spreads the current record to keep its enabled flag, next time and last review.
      store.put<ReviewConfig>('performance-config', { ...current, review })
      return { review }
    },

    finishReview({ token, status, summary }: JsonRecord): JsonRecord {
      const current = config(CONFIG_ID)
      const running = current?.review
      // The expiry isn't checked here: a late finish still counts as long as no newer claim has
      // replaced the token.
      if (
        !current ||
        !running ||
        token !== running.token ||
        (status !== 'completed' && status !== 'blocked')
      ) {
        throw new AppError('Performance-Prüfung nicht autorisiert.')
      }
      const { token: _token, ...known } = running
      const completedAt = new Date(now()).toISOString()
      const review = { ...known, status, summary: textForm(summary).slice(0, 2000), completedAt }
      // Counts from the start, not the finish, and rounds down to the full hour: a start at 10:37
      // makes the next review due three days later at 10:00. Neither a long review nor a claim
      // some minutes past the hour pushes the schedule back.
      const startHour = Math.floor(Date.parse(running.startedAt) / HOUR_MS) * HOUR_MS
      // Groups both writes, since the finished record, the cleared claim and the next time belong
      // together. Setting review to null ends the claim.
      store.transaction(() => {
        store.put('performance-review', review)
        store.put<ReviewConfig>('performance-config', {
          ...current,
          review: null,
          lastReview: review,
          nextReviewAt: new Date(startHour + CADENCE_DAYS * DAY_MS).toISOString(),
        })
      })
      return review
    },
  }
}
