import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import {
  independentSocialReadiness,
  mayRender,
  type Readiness,
  socialAttemptStarted,
  socialReadiness,
  waitingStartReadiness,
  youtubeOnlyStartReadiness,
} from './release-gates.ts'
import { isApproved, type WorkRecord } from './workflow-records.ts'

/** `approved`: the person released the Short by itself. */
export type Rule = 'approved' | 'after-attempts' | 'after-proofs'

export function ruleOf(record: WorkRecord, publication: StoredPublication): Rule {
  if (isApproved(record, publication)) return 'approved'
  return record.youtubeStartPolicy === 'after-social-attempts' ? 'after-attempts' : 'after-proofs'
}

export const isYoutubeOnly = ({ youtubeOnlyRepublish, youtubeOnlyPreparation }: StoredPublication) =>
  youtubeOnlyRepublish === true || youtubeOnlyPreparation === true

const rulesWhenAsked: Record<Rule, (publication: StoredPublication) => Readiness> = {
  approved: waitingStartReadiness,
  'after-attempts': independentSocialReadiness,
  'after-proofs': socialReadiness,
}

/** Whether a publication lets its Short go on, when the publication itself has changed. */
export const isReleased = (rule: Rule, publication: StoredPublication): boolean =>
  rulesWhenAsked[rule](publication).ready

/** The same at the Short's own turn: an approval then yields to whatever is being sent. */
export const isReleasedNow = (rule: Rule, publication: StoredPublication): boolean =>
  rule === 'approved' ? youtubeOnlyStartReadiness(publication).ready : isReleased(rule, publication)

/** Whether the video may be made before the Short itself is released. */
export const mayRenderEarly = (rule: Rule, publication: StoredPublication): boolean =>
  rule === 'after-attempts' && mayRender(publication)

export const stoppedReason = 'Von dir abgebrochen. Nichts wurde gesendet.'
export const renderedReason = 'Lokales Video vorbereitet · wartet auf den Abschluss aller Social-Versuche.'

export function waitingReason(rule: Rule, publication: StoredPublication): string {
  if (rule === 'approved') {
    return 'Wartet auf abgeschlossene Social-Versuche nach der YouTube-only-Freigabe.'
  }
  if (isYoutubeOnly(publication)) return 'Wartet auf die ausdrückliche YouTube-only-Freigabe.'
  if (publication.cancelledAt) return stoppedReason
  if (rule === 'after-proofs') return 'Wartet auf bestätigte TikTok-/Instagram-Belege.'
  return socialAttemptStarted(publication)
    ? 'Wartet auf abgeschlossene Social-Versuche; YouTube startet danach unabhängig von fehlenden Belegen.'
    : 'Wartet auf den Start der freigegebenen Desktop-Veröffentlichung.'
}
