import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { mayKeepTime } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  isTimed,
  type PostState,
  type PostStep,
  postState,
  renewal,
} from '../../models/publishing/post-steps.ts'
import { channelsWithShort } from '../../models/publishing/publication-evidence.ts'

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
  again: 'Details ansehen',
  look: 'Auf Plattform prüfen',
  reconnect: 'Neu verbinden',
}

/** Only the platform shows whether it is out. */
const openEnds: readonly PostState[] = ['unknown', 'manual', 'checking', 'review']

function isCertain(post: ListedPublication): boolean {
  const channels = channelsWithShort(post)
  return channels.length > 0 && !channels.some(([channel]) => openEnds.includes(postState(post, channel)))
}

/** What a step is called on every page. German. */
export function stepLabel(step: PostStep, post: ListedPublication): string {
  // A corrected version may have taken over its time.
  const hasTime = Boolean(post.planned || post.scheduledAt)
  if (step === 'cancel' && (post.status === 'uncertain' || !hasTime)) return 'Prüfung beenden'
  if (step === 'look' && isCertain(post)) return 'Details ansehen'
  if (step === 'renew') return renewal(post).label
  // Signing in takes the computer; the post's page says so.
  if (step === 'reconnect' && runsOnPhone()) return 'Details ansehen'
  if (step === 'plan' && post.planned && mayKeepTime(post.planned, Date.now())) return 'Termin behalten'
  // One that goes out on time leaves that time at once, so its button says for which.
  const isLeft = post.planned ? post.planned.state !== 'scheduled' : isTimed(post)
  return step === 'plan' && isLeft ? 'Neu planen' : (labels[step] ?? '')
}
