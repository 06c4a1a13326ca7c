/*
 * Cuts the list to its first four photos, or fewer when there are fewer, and writes their number,
 * 0 to 4, into `data-photos`.
 */
import './collections.css'
import type { JSX } from 'react'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'

/** Up to four photos that stand for many. */
export function CollectionMosaic({ items }: { items: readonly { url: string }[] }): JSX.Element {
  const shown = items.slice(0, 4)
  return (
    <span className="collection-mosaic" data-photos={shown.length} aria-hidden="true">
      {shown.map(({ url }) => (
        <ThumbnailImage key={url} src={url} sizes="160px" />
      ))}
    </span>
  )
}
