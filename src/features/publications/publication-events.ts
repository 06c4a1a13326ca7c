import { currentVisit } from '../../clients/page-history.ts'

/** A publication is on its way; the frame leaves the editor and shows how it goes. */
export const PUBLICATION_STARTED = 'radarez:publication-started'
/** A publication came to its end, or was linked to its post. */
export const PUBLICATION_UPDATED = 'radarez:publication-updated'

const tell = (event: string) => (publicationId: string) =>
  void window.dispatchEvent(new CustomEvent(event, { detail: { publicationId } }))

/** Whoever has gone on to another page or brand since the click isn't called away from there. */
export function startedPublication(publicationId: string, clickedOn = currentVisit()): void {
  if (clickedOn === currentVisit()) tell(PUBLICATION_STARTED)(publicationId)
}
export const updatedPublication = tell(PUBLICATION_UPDATED)
