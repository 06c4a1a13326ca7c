import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { mayKeepTime } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isTimed, type PostStep, renewal } from '../../models/publishing/post-steps.ts'

/** German. */
const labels: Readonly<Partial<Record<PostStep, string>>> = {
  send: 'Jetzt senden',
  plan: 'Nächster freier Termin',
  cancel: 'Termin aufheben',
  stop: 'Abbrechen',
  restore: 'Wiederherstellen',
  trash: 'In den Papierkorb',
  // Its channels go on one by one, on the post's own page.
  continue: 'Details ansehen',
  look: 'Auf Plattform prüfen',
  reconnect: 'Neu verbinden',
}

/** What a step is called on every page. German. */
export function stepLabel(step: PostStep, post: ListedPublication): string {
  if (step === 'cancel' && post.status === 'uncertain') return 'Prüfung beenden'
  if (step === 'renew') return renewal(post).label
  // Signing in takes the computer; the post's page says so.
  if (step === 'reconnect' && runsOnPhone()) return 'Details ansehen'
  if (step === 'plan' && post.planned && mayKeepTime(post.planned, Date.now())) return 'Termin behalten'
  return step === 'plan' && (post.planned || isTimed(post)) ? 'Neu planen' : (labels[step] ?? '')
}
