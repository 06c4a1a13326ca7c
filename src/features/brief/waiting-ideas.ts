import { apiRequest } from '../../clients/json-request.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { isSameIdea } from '../../models/creator/same-idea.ts'
import type { WaitingIdea } from '../../models/creator/waiting-idea.ts'

export interface IdeasAnswer {
  ideas: WaitingIdea[]
}

/**
 * An idea from the phone waits until its slideshow is made. Other words may correct it, or be the next of a series: only
 * their writer knows, and removes it.
 */
export async function endWaiting(topic: string, workspaceId: string): Promise<void> {
  const road = { workspaceId, fetchImpl: lastingFetch }
  try {
    const { ideas } = await apiRequest<IdeasAnswer>('waiting-ideas', undefined, road)
    const made = ideas.find((idea) => isSameIdea(idea.topic, topic))
    if (made) await apiRequest('waiting-ideas', { taken: made.id }, road)
  } catch {
    // It waits on, and can be removed by hand.
  }
}
