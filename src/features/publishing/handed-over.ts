import { endOfWork } from '../../clients/follow-work.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { readPublicationHistory } from '../../clients/publication-history-client.ts'
import { type Unsent, whileUnsent } from '../../clients/unsent-posts.ts'
import { untilAnswered } from '../../clients/until-answered.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { isUnreachable } from '../../models/core/unreachable.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postSteps } from '../../models/publishing/post-steps.ts'

/** One that had stopped may be prepared anew, and is another one then. */
const nameOf = ({ id, createdAt }: ListedPublication) => `${id}@${createdAt}`
const entryOf = (post: ListedPublication) => `${nameOf(post)} ${post.status}`

/** Each post of a slideshow with its state, to see later whether anything became of another one. */
export function standing(list: readonly ListedPublication[], draftId: unknown): string[] {
  return list.filter((post) => post.draftId === draftId).map(entryOf)
}

/** What had left the phone completely is taken in by then. */
const ARRIVING_MS = 1500
const LOOKS = 3
const MAY_GO_OUT =
  'Dein Mac ist gerade nicht erreichbar. Hat er den verworfenen Beitrag schon, wird dieser vielleicht noch gesendet.'

const readActivity = async (workspaceId: string) =>
  (
    await apiRequest<{ items: ActivityFeedItem[] }>('activity', undefined, {
      workspaceId,
      fetchImpl: lastingFetch,
    })
  ).items

const isWaitingCommand = ({ kind, unified }: ActivityFeedItem) =>
  kind === 'mobile-command' && unified?.state === 'waiting'

const isOpenCommand = ({ kind, unified }: ActivityFeedItem) =>
  kind === 'mobile-command' && (unified?.state === 'waiting' || unified?.state === 'running')

/** Prepared, and nobody has begun to send it. */
export const waitsForPress = (post: ListedPublication): boolean =>
  !post.startedAt && postSteps(post).includes('send')

/**
 * Its person has discarded it: what the computer has got of it already is not sent, unless that has begun. The next
 * window goes on with it should this one go first.
 */
export async function callOff(workspaceId: string, post: Unsent): Promise<void> {
  const notice = `called-off-${post.calledOff}`
  let isTold = false
  const tellAway = (error: unknown) => {
    if (!isTold && isUnreachable(error)) {
      const duration = Number.POSITIVE_INFINITY
      showToast({ id: notice, name: post.title, message: MAY_GO_OUT, tone: 'warn', duration })
      isTold = true
    }
    throw error
  }
  const look = async () => {
    const items = await readActivity(workspaceId).catch(tellAway)
    closeToast(notice)
    const own = items.find((item) => isWaitingCommand(item) && item.requestId === post.calledOff)
    if (!own) return
    const stop = { kind: 'mobile-command', id: own.objectId }
    await apiRequest('activity/stop', stop, { workspaceId, fetchImpl: lastingFetch })
  }
  const lookSeveralTimes = async () => {
    for (let looks = 0; looks < LOOKS; looks++) {
      await untilAnswered(look, Number.POSITIVE_INFINITY)
      await new Promise((resolve) => setTimeout(resolve, ARRIVING_MS))
    }
  }
  // It may have begun right then: the list of posts tells of it.
  await whileUnsent(workspaceId, post, lookSeveralTimes).catch(() => {})
}

interface HandedOver {
  workspaceId: string
  draftId: unknown
  /** How its slideshow's posts stood before. */
  before: readonly string[]
  /** Where it was to go: what somebody else sends to other channels meanwhile says nothing of it. */
  channels?: readonly string[]
  isWaiting?: () => boolean
  /** With each question: whether the computer could be asked. */
  onAsked?: (error?: unknown) => void
}

/**
 * What became of a post that a phone sent its computer without hearing of it again. Only the list says so, once there is
 * a connection and no command is open any more. Null while nobody knows.
 */
export async function outcomeOf(
  post: HandedOver,
): Promise<{ taken?: ListedPublication; isUndone: boolean } | null> {
  const { workspaceId, draftId, before, channels = [], isWaiting = () => true, onAsked } = post
  const isAlike = (one: ListedPublication) => channels.every((channel) => one.channels?.[channel])
  // One that only waited to be sent may be the very one that goes out now.
  const known = new Set(before.filter((one) => !one.endsWith(' ready')).map((one) => one.split(' ')[0]))
  const isEarlier = (one: ListedPublication) => known.has(nameOf(one)) || before.includes(entryOf(one))
  const takenIn = (list: readonly ListedPublication[]) =>
    list.find((one) => one.draftId === draftId && !isEarlier(one) && isAlike(one))
  const answer = await endOfWork({
    read: async () => {
      const isOpen = (await readActivity(workspaceId)).some(isOpenCommand)
      const list = await readPublicationHistory({ workspaceId, force: true })
      onAsked?.()
      return { isOpen, list }
    },
    lost: onAsked,
    take({ isOpen, list }) {
      const taken = takenIn(list)
      return !isOpen || (taken !== undefined && !waitsForPress(taken))
    },
    everyMs: 3000,
    isWaiting,
  })
  if (!answer) return null
  const isUndone = standing(answer.list.filter(isAlike), draftId).every((one) => before.includes(one))
  return { taken: takenIn(answer.list), isUndone }
}
