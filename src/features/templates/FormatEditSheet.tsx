import './FormatManager.css'
import { Trash2 } from 'lucide'
import { type JSX, type ReactNode, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { InPlaceQuestion } from '../../kit/InPlaceQuestion.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import { useProblem } from '../../kit/use-problem.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { type SlideFormat, WORD_RANGES, type WordRange } from '../../models/decks/slide-format.ts'
import { AffectedAutomations } from '../automations/AffectedAutomations.tsx'
import { formatPreviewDraft } from './format-preview.ts'
import { deleteFormat, type FormatEdit, updateFormat } from './formats-client.ts'

interface FormatEditSheetProps {
  format: SlideFormat
  onClose: () => void
  /** It was saved or deleted. */
  onChanged: () => void
}

function editOf({ name, roles: { hook, body, cta } }: SlideFormat): FormatEdit {
  return {
    name,
    roles: {
      hook: { direction: hook.direction, words: hook.words },
      body: { direction: body.direction, words: body.words },
      ...(cta && { ctaText: cta.text }),
    },
  }
}

/** The fields that were changed. Another window may have changed the others since. */
function changesIn<Fields extends object>(fields: Fields, before: Fields): Partial<Fields> {
  const isChanged = ([key, value]: [string, unknown]) => value !== before[key as keyof Fields]
  return Object.fromEntries(Object.entries(fields).filter(isChanged)) as Partial<Fields>
}

function changesOf({ roles, ...edit }: FormatEdit, { roles: before, ...last }: FormatEdit) {
  const { hook, body, ...others } = roles
  return {
    ...changesIn(edit, last),
    roles: {
      hook: changesIn(hook, before.hook),
      body: changesIn(body, before.body),
      ...(others.ctaText !== before.ctaText && others),
    },
  }
}

/** What texts a template gets: how long they are, and what they are about. */
export function FormatEditSheet({ format, onClose, onChanged }: FormatEditSheetProps): JSX.Element {
  const { t } = useLocale()
  const [edit, setEdit] = useState(() => editOf(format))
  const [running, setRunning] = useState<'' | 'save' | 'delete'>('')
  const [problem, setProblem] = useProblem()
  const [asksToDelete, setAsksToDelete] = useState(false)
  const isChanged = JSON.stringify(edit) !== JSON.stringify(editOf(format))
  const { hook, body, ctaText } = edit.roles
  const setRoles = (roles: Partial<FormatEdit['roles']>) =>
    setEdit((last) => ({ ...last, roles: { ...last.roles, ...roles } }))

  const run = async (work: 'save' | 'delete') => {
    setRunning(work)
    setProblem('')
    try {
      await (work === 'save'
        ? updateFormat(format.id, changesOf(edit, editOf(format)))
        : deleteFormat(format.id))
      onChanged()
    } catch (error) {
      setProblem(t(messageOf(error)))
      setRunning('')
    }
  }
  return (
    <Modal
      title={t('Vorlage bearbeiten')}
      wide
      parted
      dirty={isChanged && !running}
      onClose={onClose}
      actions={
        <>
          <span className="modal-note">
            {asksToDelete ? (
              <InPlaceQuestion
                confirmLabel={t('Vorlage löschen')}
                busy={running === 'delete'}
                onConfirm={() => void run('delete')}
                onCancel={() => setAsksToDelete(false)}
              />
            ) : (
              <Button look="danger" icon={Trash2} onClick={() => setAsksToDelete(true)}>
                {t('Vorlage löschen')}
              </Button>
            )}
          </span>
          {!asksToDelete && (
            <Button
              look="primary"
              busy={running === 'save'}
              disabled={!edit.name.trim()}
              onClick={() => void run('save')}
            >
              {t('Speichern')}
            </Button>
          )}
        </>
      }
    >
      <div className="format-sheet">
        {asksToDelete && (
          <AffectedAutomations
            title={t(
              'Diese Automationen verwenden sie und machen ohne eine andere Vorlage keine Entwürfe mehr:',
            )}
            isAffected={({ images, look }) => images !== 'ai' && look.formatIds.includes(format.id)}
          />
        )}
        <TextField
          label={t('Name')}
          maxLength={80}
          value={edit.name}
          onChange={(name) => setEdit((last) => ({ ...last, name }))}
        />
        <FormatRole format={format} slideIndex={0} title={t('Hook')}>
          <TextWish
            wish={hook}
            placeholder={t('z. B. Hook in Kleinbuchstaben, dazu ein kurzer Zusatz')}
            onChange={(wish) => setRoles({ hook: wish })}
          />
        </FormatRole>
        <FormatRole format={format} slideIndex={1} title={t('Inhalt')}>
          <TextWish
            wish={body}
            placeholder={t('z. B. Regel mit Titel und zwei Sätzen Erklärung')}
            onChange={(wish) => setRoles({ body: wish })}
          />
        </FormatRole>
        {ctaText !== undefined && (
          <FormatRole format={format} slideIndex={format.preview.length - 1} title={t('CTA')}>
            <TextField
              label={t('Text')}
              maxLength={120}
              value={ctaText}
              onChange={(text) => setRoles({ ctaText: text })}
            />
          </FormatRole>
        )}
        {problem && <ErrorBanner title={problem} />}
      </div>
    </Modal>
  )
}

function FormatRole({
  format,
  slideIndex,
  title,
  children,
}: {
  format: SlideFormat
  slideIndex: number
  title: string
  children: ReactNode
}): JSX.Element {
  return (
    <section className="format-role">
      <DraftArtwork draft={formatPreviewDraft(format)} slideIndex={slideIndex} maxWidth={240} />
      <div className="format-role-fields">
        <h3>{title}</h3>
        {children}
      </div>
    </section>
  )
}

function TextWish({
  wish,
  placeholder,
  onChange,
}: {
  wish: FormatEdit['roles']['hook']
  placeholder: string
  onChange: (wish: FormatEdit['roles']['hook']) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <>
      <TextArea
        label={t('Worum geht es im Text?')}
        rows={2}
        maxLength={300}
        placeholder={placeholder}
        value={wish.direction}
        onChange={(direction) => onChange({ ...wish, direction })}
      />
      <Segmented
        label={t('Textlänge')}
        onPanel
        options={WORD_RANGES.map((range): { value: WordRange; label: string } => ({
          value: range,
          label: t('{w} Wörter', { w: range }),
        }))}
        value={wish.words}
        onChange={(words) => onChange({ ...wish, words })}
      />
    </>
  )
}
