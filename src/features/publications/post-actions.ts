import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { currentVisit } from '../../clients/page-history.ts'
import { brandOf, sendRequest } from '../../clients/publication-recovery.ts'
import { cancelJob, LATER_IN_COPY, liftTime, planNextFree } from '../../clients/schedule-client.ts'
import { startPublication } from '../../clients/start-publication.ts'
import { stopSending } from '../../clients/stop-sending.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { AppError } from '../../models/core/app-error.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { PostStep } from '../../models/publishing/post-steps.ts'
import { startedPublication } from './publication-events.ts'

// The steps that act on a post as a whole. Each is a request; only its answer changes what is stored.

const NOT_DONE = 'Die Aktion konnte nicht ausgeführt werden.'
const pathOf = ({ id }: ListedPublication, action: string) =>
  `publications/${encodeURIComponent(id)}/${action}`

async function send(post: ListedPublication): Promise<void> {
  const workspaceId = brandOf(post)
  if (Object.keys(post.channels ?? {}).length === 0) {
    const wish = { fingerprint: post.fingerprint, confirm: CONFIRMATIONS.startYoutube }
    return void (await apiRequest(pathOf(post, 'youtube-start'), wish, { workspaceId }))
  }
  const publish = desktopBridge()?.publishPublication
  if (!publish) throw new AppError('Öffne Radarez auf deinem Mac, um den gespeicherten Versuch zu starten.')
  const clickedOn = currentVisit()
  await startPublication(publish, sendRequest(post, workspaceId))
  startedPublication(post.id, clickedOn)
}

async function plan(post: ListedPublication): Promise<void> {
  const { id: publicationId, planned, reviewToken = null } = post
  const wish = { publicationId, reviewToken, job: planned, workspaceId: brandOf(post) }
  const { job } = await planNextFree(wish)
  // Nobody chose the time, and few of the places with this button show it.
  const when = slotTime(job.slotAt)
  showToast(job.retryAt ? { message: LATER_IN_COPY } : { message: 'Geplant für {when}.', values: { when } })
}

/** Takes back its time, or ends the search for posts whose sending ended unclearly. */
async function cancel(post: ListedPublication): Promise<void> {
  const { planned, status, channels, fingerprint } = post
  // Handed over to be sent, it can be taken back while its accounts are checked.
  const isHandedOver = planned?.state === 'sending' && status === 'ready'
  if (isHandedOver || (!planned && status === 'scheduled')) {
    const road = { workspaceId: brandOf(post), fetchImpl: lastingFetch }
    const lift = (headers: Readonly<Record<string, string>>) =>
      apiRequest(pathOf(post, 'cancel'), {}, { ...road, headers })
    return void (await liftTime(lift))
  }
  if (planned) return void (await cancelJob(planned.id, brandOf(post)))
  for (const [platform, state] of Object.entries(channels ?? {})) {
    if (state?.status !== 'uncertain' || state.autoConfirm?.status !== 'checking') continue
    await apiRequest(
      pathOf(post, 'auto-confirm'),
      { workspaceId: brandOf(post), platform, fingerprint, status: 'stopped' },
      { workspaceId: brandOf(post), failure: 'Die Prüfung konnte nicht beendet werden.' },
    )
  }
}

async function move(post: ListedPublication, trashed: boolean): Promise<void> {
  const workspaceId = brandOf(post)
  await apiRequest('publications/trash', { ids: [post.id], trashed }, { workspaceId, failure: NOT_DONE })
}

/** The steps that a button alone can do, in the order of a row of buttons. */
const actions = {
  send,
  plan,
  cancel,
  stop: stopSending,
  restore: (post) => move(post, false),
  trash: (post) => move(post, true),
} satisfies Partial<Record<PostStep, (post: ListedPublication) => Promise<void>>>

export type PostAction = keyof typeof actions

export const isPostAction = (step: PostStep): step is PostAction => Object.hasOwn(actions, step)

export const actOnPost = (post: ListedPublication, action: PostAction): Promise<void> => actions[action](post)
