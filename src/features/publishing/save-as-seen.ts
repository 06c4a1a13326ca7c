import { AppError } from '../../models/core/app-error.ts'
import { draftSignature } from '../../models/drafts/draft-signature.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { PublishingPanelProps } from './PublishingPanel.tsx'

const TEXTS_FOLLOW = 'Texte für diese Slideshow entstehen gerade. Versuche es danach noch einmal.'

/** Of each draft, the state that its person was asked to look at before it goes out. */
const toLookAt = new Map<string, string>()

/** Names the slides that somebody sees, whether the service has put them into its own form or not. */
export const shownSlides = ({ slides, theme }: Pick<PublishingPanelProps, 'slides' | 'theme'>): string =>
  draftSignature({ slides, theme })

/** Saving brings in what another window or device has changed. Nobody has confirmed that, so nothing is sent yet. */
export async function saveAsSeen(panel: PublishingPanelProps): Promise<Draft> {
  // The post would go out without them or, if it is planned, stay at home once they are there.
  if (panel.awaitsTexts()) throw new AppError(TEXTS_FOLLOW)
  const shown = shownSlides(panel)
  const draft = await panel.saveDraft()
  const saved = shownSlides(draft)
  if (saved === shown || toLookAt.get(draft.id) === saved) return draft
  toLookAt.set(draft.id, saved)
  throw new AppError('Der Entwurf wurde nach der Textfreigabe geändert. Bitte erneut prüfen.')
}
