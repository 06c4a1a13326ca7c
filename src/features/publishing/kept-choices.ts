import { useState } from 'react'
import type { PostChoices } from '../../clients/page-wishes.ts'
import type { PostAtHand } from './post-at-hand.ts'

interface KeptChoices extends PostChoices {
  /** Whether it was for an earlier post's new version, and of which. */
  purpose: string | null
}

const kept = new Map<string, Partial<KeptChoices>>()

/**
 * What was chosen for the post at hand. A planned one's new version goes where that one does, and as what, whatever was
 * chosen for another post of its slideshow.
 */
export function choicesFor(
  { purpose: chosenFor = null, ...choices }: Partial<KeptChoices>,
  { purpose, renewed }: Pick<PostAtHand, 'purpose' | 'renewed'>,
): Partial<PostChoices> {
  if (chosenFor === purpose) return choices
  const { accounts = {}, instagramMediaType } = choices
  const others = Object.entries(accounts).filter(([channel]) => !renewed.includes(channel))
  return {
    accounts: Object.fromEntries(others),
    ...(instagramMediaType && !renewed.includes('instagram') && { instagramMediaType }),
  }
}

/** What is chosen for a slideshow's next post: its person may look at something else before they send it. */
export function usePostChoices(draftId: string | null, atHand: Pick<PostAtHand, 'purpose' | 'renewed'>) {
  const id = draftId ?? ''
  const [last, setLast] = useState<Partial<KeptChoices>>(() => kept.get(id) ?? {})
  return {
    picked: choicesFor(last, atHand),
    pick(chosen: Partial<PostChoices>): void {
      const withChosen = (earlier: Partial<KeptChoices>) => {
        const before = choicesFor(earlier, atHand)
        const accounts = { ...before.accounts, ...chosen.accounts }
        return { ...before, ...chosen, accounts, purpose: atHand.purpose }
      }
      if (draftId) kept.set(id, withChosen(kept.get(id) ?? {}))
      setLast(withChosen)
    },
    /** The post has them. The one that was at hand may still wait for its own. */
    forget(): void {
      kept.delete(id)
      setLast({})
    },
  }
}
