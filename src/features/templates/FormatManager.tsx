/*
 * Shows the saved formats as a grid of cards and holds which sheet is open over it: one that saves
 * a new format, one that edits an existing one. The list comes from useFormats, so a saved or
 * changed format reaches the grid only when reload has read it again. The parent opens either
 * sheet through the request props, which are compared during render with the ones handled before.
 * Until a first answer is there, the count kept from an earlier read decides between a skeleton
 * and the empty state.
 */
import './FormatManager.css'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { Button } from '../../kit/Button.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import { FormatEditSheet } from './FormatEditSheet.tsx'
import { formatPreviewDraft } from './format-preview.ts'
import { lastFormatCount, useFormats } from './formats-client.ts'
import { SaveFormatSheet } from './SaveFormatSheet.tsx'

interface FormatManagerProps {
  /** What a template can be made from. */
  drafts: readonly DraftCard[]
  catalog: readonly StarterCard[]
  /**
   * When given, a click on a card goes to the parent alone; the edit sheet then opens only through
   * editRequest or after a save.
   */
  onOpen?: (format: SlideFormat) => void
  /** Each new request opens the format's settings. */
  editRequest: { format: SlideFormat; at: number } | null
  /** Each new number opens the choice of what to save. */
  addRequest: number
}

/** The templates that the brand has made of its own posts. */
export function FormatManager({
  drafts,
  catalog,
  onOpen,
  editRequest,
  addRequest,
}: FormatManagerProps): JSX.Element {
  const { t } = useLocale()
  const { formats, error, reload } = useFormats()
  // The function is passed, not called, so the count is read at the first render and stays put
  // when a reload stores a new one. A count of 7 draws four skeleton decks, while 0 or null leaves
  // the place to the empty state.
  const [lastCount] = useState(lastFormatCount)
  // A failed first read is not loading either: then the banner stands alone, without skeleton or
  // empty state.
  const isLoading = !formats && !error
  const [adding, setAdding] = useState(false)
  // The edit sheet works on this object, which a reload of the list doesn't replace. Its id is the
  // sheet's key, so another format gets a fresh sheet.
  const [edited, setEdited] = useState<SlideFormat | null>(null)
  const [savedId, setSavedId] = useState('')
  // It may be renamed or deleted since.
  const savedName = formats?.find(({ id }) => id === savedId)?.name
  // Starts at 0 and null instead of the current props, so a request that is already there on
  // mounting opens its sheet, too.
  const [seen, setSeen] = useState({ addRequest: 0, editRequest: null as FormatManagerProps['editRequest'] })
  // Setting state while rendering makes React render again at once; without setSeen in the same
  // pass the condition would stay true and loop. Requests are compared by identity, so a new
  // object for the same format opens it again, whereas a return to 0 or null is only noted.
  if (addRequest !== seen.addRequest || editRequest !== seen.editRequest) {
    if (addRequest && addRequest !== seen.addRequest) setAdding(true)
    if (editRequest && editRequest !== seen.editRequest) setEdited(editRequest.format)
    setSeen({ addRequest, editRequest })
  }

  return (
    <div className="formats">
      {savedName && (
        <p className="formats-note" role="status">
          {t('Vorlage „{name}“ gespeichert.', { name: savedName })}
        </p>
      )}
      {error && (
        <ErrorBanner
          title={t(error)}
          action={
            <Button size="compact" onClick={() => void reload()}>
              {t('Erneut versuchen')}
            </Button>
          }
        />
      )}
      {isLoading && lastCount !== null && lastCount > 0 && (
        <SkeletonDecks
          className="formats-loading"
          label={t('Vorlagen werden geladen …')}
          count={Math.min(lastCount, 4) as 1 | 2 | 3 | 4}
        />
      )}
      {(formats?.length === 0 || (isLoading && !lastCount)) && (
        <EmptyState
          className={
            isLoading ? `formats-awaited ${lastCount === null ? 'formats-uncounted' : ''}` : undefined
          }
          art={null}
          title={t('Dein Stil, immer wieder')}
          text={t(
            !mayAsk('formats')
              ? 'Eigene Vorlagen speicherst du am Mac. Danach kannst du sie auch hier verwenden.'
              : 'Speichere einen Beitrag oder eine Startvorlage als eigene Vorlage. Neue Slideshows und Automationen bauen danach.',
          )}
        />
      )}
      <ul className="formats-grid">
        {formats?.map((format) => (
          <li key={format.id}>
            <button
              type="button"
              className="formats-card"
              onClick={() => (onOpen ? onOpen(format) : setEdited(format))}
            >
              <span className="formats-strip" aria-hidden="true">
                {format.preview.slice(0, 3).map((_, index) => (
                  <DraftArtwork
                    key={index}
                    draft={formatPreviewDraft(format)}
                    slideIndex={index}
                    maxWidth={184}
                  />
                ))}
              </span>
              <strong>{format.name}</strong>
              <small>
                {[
                  'Hook',
                  t('{n}× Inhalt', { n: format.roles.body.designs.length }),
                  format.roles.cta && 'CTA',
                ]
                  .filter(Boolean)
                  .join(' · ')}
              </small>
            </button>
          </li>
        ))}
      </ul>
      {adding && (
        <SaveFormatSheet
          drafts={drafts}
          catalog={catalog}
          onClose={() => setAdding(false)}
          onSaved={(format) => {
            // The answer to the save goes straight into the edit sheet, which needn't wait for the
            // reload that brings the new card and the note.
            setAdding(false)
            setSavedId(format.id)
            setEdited(format)
            void reload()
          }}
        />
      )}
      {edited && (
        <FormatEditSheet
          key={edited.id}
          format={edited}
          onClose={() => setEdited(null)}
          onChanged={async () => {
            // Opened again at once, it would show what it said before.
            await reload()
            // Another one may be open by then.
            setEdited((open) => (open?.id === edited.id ? null : open))
          }}
        />
      )}
    </div>
  )
}
