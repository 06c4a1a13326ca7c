import type { PostChoices } from '../../clients/page-wishes.ts'

interface KeptChoices extends PostChoices {
  /** The time of the planned post whose new version this was chosen for; null for any other. */
  chosenAt: string | null
}

const kept = new Map<string, Partial<KeptChoices>>()

/** What was chosen for a slideshow's next post: its person may look at something else before they send it. */
export const keptChoices = (draftId: string | null): Partial<KeptChoices> => kept.get(draftId ?? '') ?? {}

export function keepChoices(draftId: string | null, choices: Partial<KeptChoices>): void {
  if (draftId) kept.set(draftId, { ...keptChoices(draftId), ...choices })
}

/** The post has them. */
export const forgetChoices = (draftId: string | null): void => void kept.delete(draftId ?? '')

/** Which planned post the one at hand is the new version of, if any. */
export interface Renewed {
  /** Its time; that of the post at hand where none is renewed. */
  planAt: string | null
  /** The channels that it goes to. */
  renewed: readonly string[]
}

/**
 * What was chosen for the post at hand. A planned one's new version goes where that one does, and as what, whatever was
 * chosen for another post of its slideshow.
 */
export function choicesFor(
  { chosenAt, ...choices }: Partial<KeptChoices>,
  { planAt, renewed }: Renewed,
): Partial<PostChoices> {
  if (chosenAt === planAt) return choices
  const { accounts = {}, instagramMediaType } = choices
  const others = Object.entries(accounts).filter(([channel]) => !renewed.includes(channel))
  return {
    accounts: Object.fromEntries(others),
    ...(instagramMediaType && !renewed.includes('instagram') && { instagramMediaType }),
  }
}
