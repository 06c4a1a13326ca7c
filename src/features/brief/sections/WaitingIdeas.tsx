import { X } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import type { WaitingIdea } from '../../../models/creator/waiting-idea.ts'

/** Ideas from the phone: one goes on with them here. */
export function WaitingIdeas({
  ideas,
  onTake,
  onRemove,
}: {
  ideas: readonly WaitingIdea[]
  onTake: (idea: WaitingIdea) => void
  onRemove: (idea: WaitingIdea) => void
}): JSX.Element | null {
  const { t } = useLocale()
  if (ideas.length === 0) return null
  return (
    <section className="brief-waiting" aria-label={t('Ideen vom Handy')}>
      <h2>{t('Ideen vom Handy')}</h2>
      <ul>
        {ideas.map((idea) => (
          <li key={idea.id}>
            <button type="button" className="pills-option" title={idea.topic} onClick={() => onTake(idea)}>
              {idea.topic}
            </button>
            <IconButton icon={X} size="compact" label={t('Idee entfernen')} onClick={() => onRemove(idea)} />
          </li>
        ))}
      </ul>
    </section>
  )
}
