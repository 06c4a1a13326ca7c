/*
 * Lets the user pick a post or a built-in template, name it and save it as a format. A pick only
 * fills the local fields; the request goes out in save, through the client function that fits the
 * picked kind, and the answer is handed to onSaved. The suggestions of the last pick are kept
 * beside the fields, and comparing the two tells what the user has changed.
 */
import './FormatManager.css'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { ListEnd } from '../../kit/ListEnd.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeTopDialog } from '../../kit/modal-stack.ts'
import { Segmented } from '../../kit/Segmented.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { useIsShown, useProblem } from '../../kit/use-problem.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { MAX_FORMATS, type SlideFormat } from '../../models/decks/slide-format.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import { StarterCover } from '../starter/StarterCover.tsx'
import { saveFormatFromDraft, saveFormatFromStarter } from './formats-client.ts'

/** Drawn at once; those below follow when one gets there. */
const DRAWN_TOGETHER = 60
/**
 * A source text for t, which puts MAX_FORMATS in place of {n}.
 */
const FULL =
  'Du hast schon {n} eigene Vorlagen, mehr gehen nicht. Lösche unter „Vorlagen“ eine, die du nicht mehr brauchst.'

interface SaveFormatSheetProps {
  drafts: readonly DraftCard[]
  catalog: readonly StarterCard[]
  onClose: () => void
  onSaved: (format: SlideFormat) => void
}

/** What the template is made of, and what that suggests for it. */
interface Picked {
  kind: 'draft' | 'starter'
  id: string
  /**
   * Cut to 80 characters by those who fill it, like the text field.
   */
  name: string
  ctaLast: boolean
}

/** Makes a template of a post, or of a built-in one. */
export function SaveFormatSheet({ drafts, catalog, onClose, onSaved }: SaveFormatSheetProps): JSX.Element {
  const { t, locale } = useLocale()
  // Only the first render decides this, and by all drafts: if none of them has two slides, the
  // sheet still starts with the posts and shows the note.
  const [source, setSource] = useState<'drafts' | 'starters'>(drafts.length > 0 ? 'drafts' : 'starters')
  const [picked, setPicked] = useState<Picked | null>(null)
  const [name, setName] = useState('')
  const [ctaLast, setCtaLast] = useState(false)
  // Compared with the suggestion instead of remembering keystrokes: a name typed back to what was
  // suggested counts as untouched. Together with isSwitched this decides what the next pick may
  // overwrite and whether the modal counts as dirty; a pick alone doesn't make it so.
  const isNamed = name !== (picked?.name ?? '')
  const isSwitched = ctaLast !== (picked?.ctaLast ?? false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useProblem()
  const isShown = useIsShown()
  // Grows by 60 whenever the end of the list comes near: of 150 posts it draws 60, then 120, then
  // all, and at 180 the ListEnd is gone. Its key changes with each step, so a new one watches the
  // new end.
  const [drawn, setDrawn] = useState(DRAWN_TOGETHER)
  // The filter returns a new array, so sorting in place leaves the prop alone. The dates are
  // compared as strings, newest first.
  const usable = drafts
    .filter(({ slideCount }) => slideCount >= 2)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))

  // Follows the suggestion only where the user hasn't decided. After "Tea 1", picking "Tea 2"
  // renames the field; had "Green" been typed in between, it would stay, while an untouched switch
  // still follows.
  const pick = (choice: Picked) => {
    setPicked(choice)
    if (!isNamed) setName(choice.name)
    if (!isSwitched) setCtaLast(choice.ctaLast)
  }
  const save = async () => {
    if (!picked) return
    setBusy(true)
    setProblem('')
    try {
      const format = { name, ctaLast }
      const saved =
        picked.kind === 'draft'
          ? await saveFormatFromDraft(picked.id, format)
          : await saveFormatFromStarter(picked.id, { ...format, language: locale })
      // The sheet may be gone when the answer comes, and then the parent must not be told. On
      // success busy stays on, as the parent takes the sheet away.
      if (isShown.current) onSaved(saved)
    } catch (error) {
      // Only this code gets the text with the limit in it; other errors show their own message.
      const isFull = error instanceof AppError && error.code === 'too-many-formats'
      setProblem(isFull ? t(FULL, { n: MAX_FORMATS }) : t(messageOf(error)))
      // The pick, the name and the switch are kept, so the user can try again at once.
      setBusy(false)
    }
  }
  return (
    <Modal
      title={t('Als Vorlage speichern')}
      wide
      parted
      dirty={(isNamed || isSwitched) && !busy}
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => void closeTopDialog()}>{t('Abbrechen')}</Button>
          <Button look="primary" busy={busy} disabled={!picked} onClick={() => void save()}>
            {t('Als Vorlage speichern')}
          </Button>
        </>
      }
    >
      <div className="format-sheet">
        <Segmented
          label={t('Quelle')}
          onPanel
          options={[
            { value: 'drafts', label: t('Meine Beiträge') },
            { value: 'starters', label: t('Startvorlagen') },
          ]}
          value={source}
          onChange={setSource}
        />
        {source === 'drafts' && usable.length === 0 && (
          <p className="formats-note">{t('Noch keine Beiträge mit mehreren Slides.')}</p>
        )}
        <div className="format-sources-list">
          <ul className="format-sources">
            {source === 'drafts'
              ? usable.slice(0, drawn).map((draft) => (
                  <li key={draft.id}>
                    <DeckCard
                      picture={<DraftArtwork draft={draft} maxWidth={220} />}
                      title={draftDisplayTitle({ ...draft })}
                      selected={picked?.id === draft.id}
                      onOpen={() => {
                        // The field's maxLength limits typing, not a value set from code, so the
                        // title is cut here.
                        const name = draftDisplayTitle({ ...draft }).slice(0, 80)
                        pick({ kind: 'draft', id: draft.id, name, ctaLast: false })
                      }}
                    />
                  </li>
                ))
              : catalog.map((card) => (
                  <li key={card.id}>
                    <DeckCard
                      picture={<StarterCover card={card} language={locale} />}
                      title={card.title}
                      selected={picked?.id === card.id}
                      onOpen={() => {
                        const name = card.title.slice(0, 80)
                        // A promo card suggests that its last slide is a call to action; posts
                        // start with the switch off.
                        pick({ kind: 'starter', id: card.id, name, ctaLast: card.format === 'promo' })
                      }}
                    />
                  </li>
                ))}
          </ul>
          {source === 'drafts' && drawn < usable.length && (
            <ListEnd key={drawn} onNear={() => setDrawn(drawn + DRAWN_TOGETHER)} />
          )}
        </div>
        {picked && (
          <>
            <TextField label={t('Name')} maxLength={80} value={name} onChange={setName} />
            <Switch checked={ctaLast} onChange={setCtaLast}>
              {t('Letzte Slide ist ein CTA')}
            </Switch>
          </>
        )}
        {problem && <ErrorBanner title={problem} />}
      </div>
    </Modal>
  )
}
