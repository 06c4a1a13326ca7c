import { apiRequest } from '../../clients/json-request.ts'
import { type BrandRoad, lastingFetch } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { clipAtSentence } from '../../models/core/clip-at-sentence.ts'
import { isCorrectedIdea, isSameIdea } from '../../models/creator/same-idea.ts'
import type { WaitingIdea } from '../../models/creator/waiting-idea.ts'

export interface IdeasAnswer {
  ideas: WaitingIdea[]
}

/** By the words that a slideshow was begun with, the idea that had been taken before they were written. */
const takenFor = new Map<string, string>()

export const beginWith = (topic: string, taken = ''): void => void takenFor.set(topic.trim(), taken)

/** Nobody else may have its words. */
export function offerBack(idea: WaitingIdea, road: BrandRoad): void {
  const putBack = () =>
    apiRequest('waiting-ideas', { idea }, road).catch((error) =>
      showToast({ message: messageOf(error), tone: 'error' }),
    )
  showToast({
    message: 'Idee „{topic}“ entfernt.',
    values: { topic: clipAtSentence(idea.topic, 60) },
    action: { label: 'Rückgängig', onClick: () => void putBack() },
  })
}

/**
 * An idea from the phone waits until its slideshow is made, also one that was taken from the list and corrected.
 * Whether its first words were to be made as well, only their writer knows: they can take that back.
 */
export async function endWaiting(topic: string, workspaceId: string): Promise<void> {
  const taken = takenFor.get(topic.trim()) ?? ''
  takenFor.delete(topic.trim())
  const road = { workspaceId, fetchImpl: lastingFetch }
  try {
    const { ideas } = await apiRequest<IdeasAnswer>('waiting-ideas', undefined, road)
    const same = ideas.find((idea) => isSameIdea(idea.topic, topic))
    const made = same ?? ideas.find((idea) => idea.topic === taken && isCorrectedIdea(taken, topic))
    if (!made) return
    await apiRequest('waiting-ideas', { taken: made.id }, road)
    if (!same) offerBack(made, road)
  } catch {
    // It waits on, and can be removed by hand.
  }
}
