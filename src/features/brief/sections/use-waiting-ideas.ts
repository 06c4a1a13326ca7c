import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { runsOnPhone } from '../../../clients/desktop-bridge.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useChangesOf } from '../../../clients/use-changes.ts'
import { type BrandRoad, roadToBrand } from '../../../clients/workspace-scope.ts'
import { showToast } from '../../../kit/toast-stack.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { clipAtSentence } from '../../../models/core/clip-at-sentence.ts'
import { randomUuid } from '../../../models/core/random-uuid.ts'
import { isSameIdea } from '../../../models/creator/same-idea.ts'
import type { WaitingIdea } from '../../../models/creator/waiting-idea.ts'

interface IdeasAnswer {
  ideas: WaitingIdea[]
}

/** The brand's ideas that were written down on a phone and wait for the computer. */
export function useWaitingIdeas(isNeeded: boolean) {
  const [ideas, setIdeas] = useState<WaitingIdea[]>([])
  const [isSending, setIsSending] = useState(false)
  const [error, setError] = useState('')
  /** What is sent once more after a lost answer is the same idea. */
  const sent = useRef({ key: '', id: '' })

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

  return {
    ideas,
    isSending,
    error,
    async send(idea: Omit<WaitingIdea, 'id'>): Promise<boolean> {
      const key = JSON.stringify(idea)
      if (sent.current.key !== key) sent.current = { key, id: randomUuid() }
      setIsSending(true)
      const { id } = sent.current
      // Other words may correct one that waits, or be the next of a series: only their writer knows, and removes it.
      const earlier = ideas.find((it) => it.id !== id && isSameIdea(it.topic, idea.topic))
      const isDone = await ask({ idea: { ...idea, id } })
      if (isDone && earlier) await ask({ taken: earlier.id })
      setIsSending(false)
      if (isDone) sent.current = { key: '', id: '' }
      return isDone
    },
    /** A phone can't make it: until it is sent from there again, others still wait for it. */
    async take({ id }: WaitingIdea): Promise<void> {
      if (!runsOnPhone()) await ask({ taken: id })
    },
    /** Nobody else may have its words. */
    async remove(idea: WaitingIdea): Promise<void> {
      const road = roadToBrand()
      if (!(await ask({ taken: idea.id }))) return
      showToast({
        message: 'Idee „{topic}“ entfernt.',
        values: { topic: clipAtSentence(idea.topic, 60) },
        action: { label: 'Rückgängig', onClick: () => void ask({ idea }, road) },
      })
    },
  }
}
