import './StarterCover.css'
import { useState } from 'react'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import { starterCoverUrl } from '../../models/starter/starter-pictures.ts'
import { starterLanguage } from '../../models/starter/starter-texts.ts'

/** The first slide of a starter template; its words alone, while its picture can't be had. */
export function StarterCover({ card, language }: { card: StarterCard; language: string }) {
  const [missing, setMissing] = useState(false)
  return (
    <span
      className="starter-cover"
      data-look={card.look}
      style={{ backgroundColor: missing ? card.tone : undefined }}
    >
      {missing && <span className="starter-cover-hook">{card.hook}</span>}
      {/* Decoded with the page: on the way back to it, all covers show at once. */}
      <ThumbnailImage
        src={starterCoverUrl(card.id, starterLanguage(language))}
        decoding="sync"
        onError={() => setMissing(true)}
      />
    </span>
  )
}
