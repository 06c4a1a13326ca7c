import './WaitingPosts.css'
import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { readPublicationHistory } from '../../clients/publication-history-client.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { stillWaits } from '../../models/publishing/post-steps.ts'

const MOST_NAMED = 5

interface WaitingPostsProps {
  workspaceId: string
  channel: string
  /** Whether a post goes to the account that is about to be removed. */
  isFor: (post: ListedPublication) => boolean
}

/** Which posts can't go out without an account, or lack their Short; nothing when there are none. */
export function WaitingPosts({ workspaceId, channel, isFor }: WaitingPostsProps): JSX.Element | null {
  const { t } = useLocale()
  const [posts, setPosts] = useState<readonly ListedPublication[]>([])
  useEffect(() => {
    readPublicationHistory({ workspaceId }).then(setPosts, () => {})
  }, [workspaceId])
  const waiting = posts.filter((post) => isFor(post) && stillWaits(post, channel, posts))
  if (waiting.length === 0) return null
  const more = waiting.length - MOST_NAMED
  return (
    <div className="waiting-posts">
      <p>
        {t(
          channel === 'youtube'
            ? // Nothing else waits for it.
              'Diese Beiträge bekommen ihren Short erst, wenn du den Kanal wieder verbindest:'
            : 'Diese Beiträge warten auf das Konto und gehen erst weiter, wenn du es wieder verbindest:',
        )}
      </p>
      <ul>
        {waiting.slice(0, MOST_NAMED).map(({ id, title }) => (
          <li key={id}>{title || t('Gespeicherter Beitrag')}</li>
        ))}
        {more > 0 && <li>{t('+{count} weitere', { count: more })}</li>}
      </ul>
    </div>
  )
}
