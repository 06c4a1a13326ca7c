import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { PublicationHistory } from '../../clients/publication-history-client.ts'
import { Button } from '../../kit/Button.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { isAllDeleted } from '../../models/publishing/deletion-state.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { publicationStatusLabel } from '../../models/publishing/publication-messages.ts'
import { publicationStatus } from '../../models/status/publication-status.ts'
import { titleOfPublication } from '../publications/PublicationResultCard.tsx'

/** One with a time goes out by itself, unless it needs its owner. */
const shownStatus = (post: ListedPublication): { label: string; values?: TextValues | undefined } =>
  post.status === 'scheduled' || post.signedOut?.length
    ? publicationStatus(post).status
    : { label: publicationStatusLabel(post) }

/** The way back to what was published, or tried, before. */
export function EarlierAttempts({
  publications,
  busy,
  onShow,
}: {
  publications: PublicationHistory
  busy: boolean
  onShow: (publication: ListedPublication) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const shown = publications.filter((post) => !isAllDeleted(post) && !post.trashedAt)
  if (shown.length === 0) return null
  return (
    <details className="publishing-history">
      <summary>{t('Verlauf · {count} Veröffentlichungen', { count: shown.length })}</summary>
      <ul>
        {shown.map((publication) => {
          const { label, values } = shownStatus(publication)
          return (
            <li key={publication.id}>
              <Button look="plain" disabled={busy} onClick={() => onShow(publication)}>
                {titleOfPublication(publication)} · {t(label, values)}
              </Button>
            </li>
          )
        })}
      </ul>
    </details>
  )
}
