import { useEffect, useEffectEvent, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { untilAnswered } from '../../../clients/until-answered.ts'
import { useChangesOf } from '../../../clients/use-changes.ts'
import { roadToBrand } from '../../../clients/workspace-scope.ts'
import { offerUndo } from '../../../kit/offer-undo.ts'
import { showToast } from '../../../kit/toast-stack.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { clipAtSentence } from '../../../models/core/clip-at-sentence.ts'
import { randomUuid } from '../../../models/core/random-uuid.ts'
import type { WaitingIdea } from '../../../models/creator/waiting-idea.ts'
import type { IdeasAnswer } from '../waiting-ideas.ts'

/** The brand's ideas that were written down on a phone and wait for the computer. */
export function useWaitingIdeas(isNeeded: boolean) {
  const [ideas, setIdeas] = useState<WaitingIdea[]>([])
  const [isSending, setIsSending] = useState(false)
  const [error, setError] = useState('')

  const ask = async (body?: object): Promise<boolean> => {
    try {
      const answer = await apiRequest<IdeasAnswer>('waiting-ideas', body)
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
    /** Whoever sends it on the way may have left page and brand before it arrives. Sent again, it still waits once. */
    async send(written: Omit<WaitingIdea, 'id'>): Promise<boolean> {
      const idea = { ...written, id: randomUuid() }
      const road = roadToBrand()
      setIsSending(true)
      try {
        await untilAnswered(() => apiRequest('waiting-ideas', { idea }, road))
        void ask()
        return true
      } catch (reason) {
        showToast({ title: 'Idee nicht gesendet', message: messageOf(reason), tone: 'error' })
        return false
      } finally {
        setIsSending(false)
      }
    },
    /** Nobody else may have its words. */
    async remove(idea: WaitingIdea): Promise<void> {
      const road = roadToBrand()
      if (!(await ask({ taken: idea.id }))) return
      offerUndo('Idee „{topic}“ entfernt.', clipAtSentence(idea.topic, 60), () =>
        apiRequest('waiting-ideas', { idea }, road),
      )
    },
  }
}
