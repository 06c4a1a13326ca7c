import './StarterCover.css'
import { useEffect, useState } from 'react'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { useNearViewport } from '../../kit/use-near-viewport.ts'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import { coverKey, drawnCover, starterCover } from './starter-covers.ts'

/** The first slide of a starter template, shown once it is finished; if that fails, its photo with its words. */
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
  const [drawn, setDrawn] = useState(() => ({ key, address: drawnCover(key) }))
  const address = drawn.key === key ? drawn.address : undefined

  useEffect(() => {
    if (!near) return
    let wanted = true
    starterCover({ id: card.id, language, brand }).then((address) => {
      if (wanted) setDrawn({ key, address })
    })
    return () => {
      wanted = false
    }
  }, [near, card.id, language, brand, key])

  return (
    <span ref={box} className="starter-cover" data-look={card.look} style={{ backgroundColor: card.tone }}>
      {address === '' && (
        <>
          {card.cover && <ThumbnailImage src={card.cover} />}
          <span className="starter-cover-hook">{card.hook}</span>
        </>
      )}
      {address && <img src={address} alt="" decoding="sync" draggable={false} />}
    </span>
  )
}
