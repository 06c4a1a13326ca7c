import type { JSX, RefObject } from 'react'
import { PHOTO_TYPES } from './upload-photos.ts'

/** Opens the choice of photos when its element is clicked. */
export function PhotoInput({
  ref,
  onFiles,
}: {
  ref: RefObject<HTMLInputElement | null>
  onFiles: (files: File[]) => void
}): JSX.Element {
  return (
    <input
      ref={ref}
      type="file"
      accept={PHOTO_TYPES}
      multiple
      hidden
      onChange={(event) => {
        const files = [...(event.target.files ?? [])]
        // The same file can be chosen again.
        event.target.value = ''
        if (files.length > 0) onFiles(files)
      }}
    />
  )
}
