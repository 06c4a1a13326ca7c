import type { PostChoices } from '../../clients/page-wishes.ts'
import type { PostAtHand } from './post-at-hand.ts'

interface KeptChoices extends PostChoices {
  /** Whether it was for an earlier post's new version, and of which. */
  purpose: string | null
}

const kept = new Map<string, Partial<KeptChoices>>()

/** What was chosen for a slideshow's next post: its person may look at something else before they send it. */
export const keptChoices = (draftId: string | null): Partial<KeptChoices> => kept.get(draftId ?? '') ?? {}

export function keepChoices(draftId: string | null, choices: Partial<KeptChoices>): void {
  if (draftId) kept.set(draftId, { ...keptChoices(draftId), ...choices })
}

/** The post has them. */
export const forgetChoices = (draftId: string | null): void => void kept.delete(draftId ?? '')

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
