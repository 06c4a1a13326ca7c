import './StarterCover.css'
import { useEffect, useState } from 'react'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { useNearViewport } from '../../kit/use-near-viewport.ts'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import { coverKey, drawnCover, starterCover } from './starter-covers.ts'

/** The first slide of a starter template, shown when it is finished: words that follow their photo would jump. */
export function StarterCover({
  card,
  language,
  brand,
}: {
  card: StarterCard
  language: string
  brand: string
}) {
  const [box, near] = useNearViewport<HTMLSpanElement>('240px')
  const key = coverKey({ id: card.id, language, brand })
  const [drawn, setDrawn] = useState(() => ({ key, address: drawnCover(key), isNew: false }))
  const { address, isNew } = drawn.key === key ? drawn : { address: drawnCover(key), isNew: false }
  const isKnown = address !== undefined

  useEffect(() => {
    if (!near || isKnown) return
    let wanted = true
    starterCover({ id: card.id, language, brand }).then((address) => {
      if (wanted) setDrawn({ key, address, isNew: true })
    })
    return () => {
      wanted = false
    }
  }, [near, isKnown, card.id, language, brand, key])

  return (
    <span
      ref={box}
      className="starter-cover"
      data-look={card.look}
      style={{ backgroundColor: address === '' ? card.tone : undefined }}
    >
      {address === '' && card.cover && <ThumbnailImage src={card.cover} />}
      {address === '' && <span className="starter-cover-hook">{card.hook}</span>}
      {address && (
        <img src={address} alt="" decoding="sync" draggable={false} data-new={isNew || undefined} />
      )}
    </span>
  )
}
