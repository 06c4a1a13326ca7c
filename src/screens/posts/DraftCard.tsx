import './DraftCard.css'
import { Ellipsis, Trash2 } from 'lucide'
import { memo, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftChip } from '../../features/drafts/DraftChip.tsx'
import { DraftStep } from '../../features/drafts/DraftStep.tsx'
import type { ContentHubProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import type { DraftCard as CardFacts } from '../../models/drafts/draft-card.ts'
import { displayRelativeDate, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

interface DraftCardProps extends Pick<ContentHubProps, 'onDraft' | 'onTrash'> {
  /** Missing on a phone, which can't delete for good. */
  onPurge: ContentHubProps['onPurge'] | undefined
  draft: CardFacts
  /** On its way into or out of the trash. */
  pendingTrash: boolean
  status: StatusRecord | null | undefined
  /** Why it can't go to the trash yet; German, or empty. */
  obstacle: string
}

/** A saved slideshow with what can be done to it as a whole. News of one must not draw the others again. */
export const DraftCard = memo(function DraftCard(props: DraftCardProps) {
  const { draft, onDraft, onTrash, pendingTrash, status, obstacle } = props
  const { t } = useLocale()
  const [asksToTrash, setAsksToTrash] = useState(false)
  const title = draftDisplayTitle({ ...draft })
  const { content, slideCount } = draft
  const look = { picture: <DraftArtwork draft={draft} />, single: slideCount < 2, title }

  if (draft.trashedAt) {
    // Within a sentence, "Today" is written small.
    const date = displayRelativeDate(draft.trashedAt).toLocaleLowerCase()
    const slides = t(slideCount === 1 ? '{count} Slide' : '{count} Slides', { count: slideCount })
    return (
      <div className="draft-card">
        <DeckCard {...look} meta={`${slides} · ${t('Gelöscht {date}', { date })}`} />
        <TrashedActions {...props} title={title} />
      </div>
    )
  }

  const edited = t('{count} Slides · {date}', {
    count: slideCount,
    date: displayRelativeDate(draft.updatedAt),
  })
  const lacks = content.kind === 'draft' ? [] : [t(content.detail)]
  return (
    <div className="draft-card">
      <DeckCard
        {...look}
        chip={<DraftChip draft={draft} status={status} />}
        progress={status?.state === 'running' ? status.progress : null}
        meta={[edited, ...lacks].join(' · ')}
        onOpen={() => onDraft(draft)}
        corner={
          <MenuButton
            label={t('Weitere Entwurfsaktionen')}
            title={t('Weitere Entwurfsaktionen')}
            buttonProps={{ 'aria-label': `${t('Weitere Entwurfsaktionen')}: ${title}` }}
            className="icon-button icon-button-compact on-picture"
            items={[
              {
                label: t('In den Papierkorb'),
                icon: Trash2,
                danger: true,
                disabled: pendingTrash || obstacle !== '',
                hint: obstacle && t(obstacle),
                onSelect: () => setAsksToTrash(true),
              },
            ]}
          >
            <Icon icon={Ellipsis} size={14} />
          </MenuButton>
        }
      />
      <DraftStep draftId={draft.id} status={status} />
      {asksToTrash && (
        <ConfirmDialog
          title={t('In den Papierkorb verschieben?')}
          confirmLabel={t('In den Papierkorb')}
          onCancel={() => setAsksToTrash(false)}
          onConfirm={() => {
            setAsksToTrash(false)
            void onTrash(draft, true)
          }}
        >
          {t(
            '„{title}“ kommt in den Papierkorb. Du kannst es dort wiederherstellen. Veröffentlichte Beiträge bleiben online.',
            { title },
          )}
        </ConfirmDialog>
      )}
    </div>
  )
})

function TrashedActions({
  draft,
  title,
  onTrash,
  onPurge,
  pendingTrash,
}: DraftCardProps & { title: string }) {
  const { t } = useLocale()
  const [asksToDelete, setAsksToDelete] = useState(false)
  return (
    <div className="draft-card-actions">
      <Button
        size="compact"
        disabled={pendingTrash}
        aria-label={`${t('Wiederherstellen')}: ${title}`}
        onClick={() => void onTrash(draft, false)}
      >
        {t(pendingTrash ? 'Wird bearbeitet …' : 'Wiederherstellen')}
      </Button>
      {onPurge && (
        <Button
          size="compact"
          look="danger"
          disabled={pendingTrash}
          aria-label={`${t('Endgültig löschen')}: ${title}`}
          onClick={() => setAsksToDelete(true)}
        >
          {t('Endgültig löschen')}
        </Button>
      )}
      {onPurge && asksToDelete && (
        <ConfirmDialog
          title={t('Endgültig löschen?')}
          confirmLabel={t('Endgültig löschen')}
          busyLabel={t('Wird gelöscht …')}
          busy={pendingTrash}
          onCancel={() => setAsksToDelete(false)}
          onConfirm={async () => {
            await onPurge([draft.id])
            // What was refused is told on the page.
            setAsksToDelete(false)
          }}
        >
          <strong>{title}</strong> {t('wird unwiderruflich gelöscht.')}{' '}
          {t('Bereits veröffentlichte Beiträge bleiben erhalten.')}
        </ConfirmDialog>
      )}
    </div>
  )
}
