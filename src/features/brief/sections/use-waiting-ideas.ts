import { useEffect, useEffectEvent, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { useChangesOf } from '../../../clients/use-changes.ts'
import { type BrandRoad, roadToBrand } from '../../../clients/workspace-scope.ts'
import { showToast } from '../../../kit/toast-stack.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { clipAtSentence } from '../../../models/core/clip-at-sentence.ts'
import { randomUuid } from '../../../models/core/random-uuid.ts'
import { isCorrectedIdea, isSameIdea } from '../../../models/creator/same-idea.ts'
import type { WaitingIdea } from '../../../models/creator/waiting-idea.ts'

interface IdeasAnswer {
  ideas: WaitingIdea[]
}

/** The brand's ideas that were written down on a phone and wait for the computer. */
export function useWaitingIdeas(isNeeded: boolean) {
  const [ideas, setIdeas] = useState<WaitingIdea[]>([])
  const [isSending, setIsSending] = useState(false)
  const [error, setError] = useState('')

  const ask = async (body?: object, road?: BrandRoad): Promise<boolean> => {
    try {
      const answer = await apiRequest<IdeasAnswer>('waiting-ideas', body, road)
      setIdeas(answer.ideas)
      setError('')
      return true
    } catch (reason) {
      // Nobody has asked for a mere look.
      if (body) setError(messageOf(reason))
      return false
    }
  }
  const look = useEffectEvent(() => void ask())
  useEffect(() => {
    if (isNeeded) look()
  }, [isNeeded])
  useChangesOf(['waiting-idea'], () => void ask(), isNeeded)

  /** Nobody else may have its words. */
  const remove = async (idea: WaitingIdea): Promise<void> => {
    const road = roadToBrand()
    if (!(await ask({ taken: idea.id }))) return
    showToast({
      message: 'Idee „{topic}“ entfernt.',
      values: { topic: clipAtSentence(idea.topic, 60) },
      action: { label: 'Rückgängig', onClick: () => void ask({ idea }, road) },
    })
  }

  return {
    ideas,
    isSending,
    error,
    async send(idea: Omit<WaitingIdea, 'id'>): Promise<boolean> {
      setIsSending(true)
      const isDone = await ask({ idea: { ...idea, id: randomUuid() } })
      setIsSending(false)
      return isDone
    },
    /**
     * Whoever begins a slideshow goes on with the idea there, also with one that they took from the list and corrected.
     * Whether its first words were to be made as well, only they know: they can take that back.
     */
    async begin(topic: string, taken = ''): Promise<void> {
      const begun = ideas.find((idea) => isSameIdea(idea.topic, topic))
      if (begun) return void (await ask({ taken: begun.id }))
      const corrected = ideas.find((idea) => idea.topic === taken && isCorrectedIdea(taken, topic))
      if (corrected) await remove(corrected)
    },
    remove,
  }
}
