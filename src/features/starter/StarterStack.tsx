import './StarterStack.css'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { starterCatalog } from '../../models/starter/starter-gallery.ts'
import { StarterCover } from './StarterCover.tsx'

const SHOWN = ['signs-slow-down', 'dream-apartment', 'learned-too-late']

/** Three fanned first slides, to show what is made here. Decoration only. */
export function StarterStack({ className = '' }: { className?: string }): JSX.Element {
  const { locale } = useLocale()
  const cards = starterCatalog({ contentLanguage: locale })
  return (
    <div className={`starter-stack ${className}`} aria-hidden="true">
      {SHOWN.map((id) => {
        const card = cards.find((other) => other.id === id)
        return <span key={id}>{card && <StarterCover card={card} language={locale} />}</span>
      })}
    </div>
  )
}
