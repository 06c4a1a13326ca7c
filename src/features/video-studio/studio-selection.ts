/** What is chosen in the timeline; `open` asks the phone for its inspector, too. */
export type StudioSelection =
  { shotId: string; open?: boolean } | { captionId: string; open?: boolean } | null

export const selectedShotId = (selection: StudioSelection): string | null =>
  selection && 'shotId' in selection ? selection.shotId : null

export const selectedCaptionId = (selection: StudioSelection): string | null =>
  selection && 'captionId' in selection ? selection.captionId : null
