import './dialogs.css'
import { ChevronRight } from 'lucide'
import { useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { ListEnd } from '../../kit/ListEnd.tsx'
import { Modal } from '../../kit/Modal.tsx'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { displayDate, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { useBrandPart } from '../controller/use-brand-part.ts'

const NO_DRAFTS: DraftCard[] = []
const DRAWN_TOGETHER = 40

/** Leads from the editor to another slideshow. */
export function DraftsDialog({ app }: { app: AppController }) {
  const { t } = useLocale()
  const all = useAppState(app, ({ brandState }) => brandState?.drafts ?? NO_DRAFTS)
  useBrandPart(app, 'allDrafts')
  const [drawn, setDrawn] = useState(DRAWN_TOGETHER)
  const drafts = all
    .filter(({ trashedAt }) => !trashedAt)
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  return (
    <Modal
      title={t('Deine Entwürfe')}
      initialFocus=".dialog-drafts button"
      onClose={app.commands.closeDialog}
    >
      {drafts.length === 0 ? (
        <EmptyState
          title={t('Noch keine Entwürfe')}
          text={t('Gestalte und speichere deinen ersten Beitrag.')}
        />
      ) : (
        <ul className="dialog-drafts">
          {drafts.slice(0, drawn).map((draft) => (
            <li key={draft.id}>
              <button type="button" onClick={() => void app.commands.openDraft(draft)}>
                <span className="dialog-draft-picture">
                  <DraftArtwork draft={draft} maxWidth={112} />
                </span>
                <span className="dialog-draft-text">
                  {draftDisplayTitle({ ...draft })}
                  <small>
                    {t('{count} Slides · {date}', {
                      count: draft.slideCount,
                      date: displayDate(draft.updatedAt),
                    })}
                  </small>
                </span>
                <Icon icon={ChevronRight} />
              </button>
            </li>
          ))}
        </ul>
      )}
      {drawn < drafts.length && <ListEnd key={drawn} onNear={() => setDrawn(drawn + DRAWN_TOGETHER)} />}
    </Modal>
  )
}
