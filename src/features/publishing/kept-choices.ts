import type { PostChoices } from '../../clients/page-wishes.ts'

const kept = new Map<string, Partial<PostChoices>>()

/** What was chosen for a slideshow's next post: its person may look at something else before they send it. */
export const keptChoices = (draftId: string | null): Partial<PostChoices> => kept.get(draftId ?? '') ?? {}

export function keepChoices(draftId: string | null, choices: Partial<PostChoices>): void {
  if (draftId) kept.set(draftId, { ...keptChoices(draftId), ...choices })
}

/** The post has them. */
export const forgetChoices = (draftId: string | null): void => void kept.delete(draftId ?? '')
