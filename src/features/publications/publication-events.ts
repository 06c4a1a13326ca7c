/** A publication is on its way; the frame leaves the editor and shows how it goes. */
export const PUBLICATION_STARTED = 'radarez:publication-started'
/** A publication came to its end, or was linked to its post. */
export const PUBLICATION_UPDATED = 'radarez:publication-updated'

const tell = (event: string) => (publicationId: string) =>
  void window.dispatchEvent(new CustomEvent(event, { detail: { publicationId } }))

export const startedPublication = tell(PUBLICATION_STARTED)
export const updatedPublication = tell(PUBLICATION_UPDATED)
