import { Pencil, Sparkles } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { templatePreviewDeck } from '../../features/starter/template-preview-deck.ts'
import type { PreviewDeck } from '../../features/templates/format-preview.ts'
import { openTemplateExample } from '../../features/templates/open-template-example.ts'
import { Button } from '../../kit/Button.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { useIsShown } from '../../kit/use-problem.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'

interface TemplateSheetProps {
  template: TemplateReference
  name: string
  /** The saved one; null for a built-in template. */
  format: SlideFormat | null
  language: string
  brand: string
  onUse: (mode: 'create' | 'automation') => void
  onOpenDraft: (draft: Draft) => void
  onEdit: (() => void) | undefined
  onClose: () => void
}

/** A template with its first slides, and what can be made of it. */
export function TemplateSheet({
  template,
  name,
  format,
  language,
  brand,
  onUse,
  onOpenDraft,
  onEdit,
  onClose,
}: TemplateSheetProps): JSX.Element {
  const { t } = useLocale()
  const [deck, setDeck] = useState<PreviewDeck | null>(null)
  const [busy, setBusy] = useState(false)
  const isShown = useIsShown()
  const [problem, setProblem] = useState('')
  const { kind, id } = template
  useEffect(() => {
    let isWanted = true
    const formats = format ? [format] : []
    templatePreviewDeck({ kind, id }, { formats, language }).then(
      (found) => isWanted && setDeck(found),
      () => isWanted && setProblem('Die Vorlage konnte nicht geöffnet werden.'),
    )
    return () => {
      isWanted = false
    }
  }, [kind, id, format, language])

  const openExample = async () => {
    setBusy(true)
    setProblem('')
    try {
      const formats = format ? [format] : []
      const draft = await openTemplateExample(template, { formats, language, brand })
      if (isShown.current) onOpenDraft(draft)
    } catch (error) {
      setProblem(messageOf(error))
      setBusy(false)
    }
  }
  return (
    <Modal
      title={name}
      subtitle={t(kind === 'starter' ? 'Startvorlage' : 'Meine Vorlage')}
      wide
      parted
      onClose={onClose}
      actions={
        <>
          <span className="modal-note">
            {onEdit && (
              <Button icon={Pencil} onClick={onEdit}>
                {t('Bearbeiten')}
              </Button>
            )}{' '}
            <Button busy={busy} disabled={!deck} onClick={() => void openExample()}>
              {t('Beispiel öffnen')}
            </Button>
          </span>
          {mayAsk('automations') && (
            <Button onClick={() => onUse('automation')}>{t('Für Automation')}</Button>
          )}
          <Button look="primary" icon={Sparkles} onClick={() => onUse('create')}>
            {t('Mit meiner Idee erstellen')}
          </Button>
        </>
      }
    >
      <div className="template-sheet">
        <ol className="template-sheet-slides">
          {deck?.slides.slice(0, 4).map((_, index) => (
            <li key={index}>
              <DraftArtwork draft={deck} slideIndex={index} maxWidth={400} />
              <small>{index + 1}</small>
            </li>
          ))}
        </ol>
        <p>
          {t(
            'Eine Vorlage bringt Format, Look und Fotos mit. Deine Idee liefert die Texte – für eine einzelne Slideshow oder jeden Tag per Automation.',
          )}
        </p>
        {problem && <ErrorBanner title={t(problem)} />}
      </div>
    </Modal>
  )
}
