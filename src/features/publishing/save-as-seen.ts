import { AppError } from '../../models/core/app-error.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { drawnContentHash } from '../../models/drafts/drawn-content.ts'
import type { PublishingPanelProps } from './PublishingPanel.tsx'

/** Of each draft, the state that its person was asked to look at before it goes out. */
const toLookAt = new Map<string, string>()

/** Names the slides that the dialog shows. */
export const shownSlides = ({ slides, theme, brand, image, language }: PublishingPanelProps): string =>
  drawnContentHash({ slides, theme, brand, image, language })

/** Saving brings in what another window or device has changed. Nobody has confirmed that, so nothing is sent yet. */
export async function saveAsSeen(panel: PublishingPanelProps): Promise<Draft> {
  const shown = shownSlides(panel)
  const draft = await panel.saveDraft()
  const saved = drawnContentHash(draft)
  if (saved === shown || toLookAt.get(draft.id) === saved) return draft
  toLookAt.set(draft.id, saved)
  throw new AppError('Der Entwurf wurde nach der Textfreigabe geändert. Bitte erneut prüfen.')
}
