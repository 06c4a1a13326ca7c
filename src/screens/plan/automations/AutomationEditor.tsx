import './AutomationEditor.css'
import { Check, TriangleAlert } from 'lucide'
import type { JSX } from 'react'
import { flushSync } from 'react-dom'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { Modal } from '../../../kit/Modal.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import { unlessDoubled } from '../../../kit/unless-doubled.ts'
import { useStepStart } from '../../../kit/use-step-start.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { AutomationChannel } from '../../../models/planning/automation.ts'
import { type AutomationStep, chosenImages, STEP_TITLES, STEPS, timeLabel } from './automation-flow.ts'
import { BACKGROUND_SOURCE_CARDS, LookStep } from './LookStep.tsx'
import { ReviewAside, ReviewStep } from './ReviewStep.tsx'
import { MiniSlide } from './shared-pieces.tsx'
import { TopicsStep } from './TopicsStep.tsx'
import {
  type EditedAutomation,
  type AutomationEditorProps as EditorProps,
  useAutomationEditor,
} from './use-automation-editor.ts'
import { useAutomationPreview } from './use-automation-preview.ts'

interface AutomationEditorProps extends EditorProps {
  reloadCollections: () => Promise<void>
  onEditTimes: (channel?: AutomationChannel) => void
  onOpenDraft: (draftId: string) => void
  onClose: () => void
}

const NO_FORMATS: readonly SlideFormat[] = []
const MISSING = ':invalid, [role="group"]:not(:has(:checked)) input'

/** Makes or changes an automation in three steps. */
export function AutomationEditor(props: AutomationEditorProps): JSX.Element {
  const { automationId, collections, reloadCollections, onEditTimes, onOpenDraft, onClose } = props
  const formats = props.formats ?? NO_FORMATS
  const { t } = useLocale()
  const editor = useAutomationEditor(props)
  const { value, topics, step, setStep, issues, saving, isSaved, filledTimes } = editor
  const [firstIssue] = issues
  const index = STEPS.indexOf(step)
  const isLast = step === 'review'
  const shownStep = useStepStart<HTMLElement>(step)
  /** To the field itself: its step may be the one that shows. */
  const leadTo = (missing: AutomationStep) => {
    flushSync(() => setStep(missing))
    shownStep.current?.querySelector<HTMLElement>(MISSING)?.focus()
  }
  // Those that are typed now come before all that had their draft.
  const isNext = (topic: string) => topic === props.nextTopic || !props.initial.topics.list.includes(topic)
  const slides = useAutomationPreview({
    value,
    formats,
    hook: value.topics.mode === 'list' ? (topics.find(isNext) ?? topics[0] ?? '') : '',
    images: chosenImages(value, collections, { limit: 24 }).urls,
  })
  return (
    <Modal
      title={t(automationId ? 'Automation bearbeiten' : 'Neue Automation')}
      subtitle={t('Fertige Entwürfe zu deinen Postingzeiten')}
      wide
      parted
      className="automation-editor"
      dirty={editor.isChanged}
      onClose={onClose}
      actions={
        <>
          <span className="modal-note">
            {firstIssue && (isLast || isSaved) ? (
              <Button
                look="plain"
                icon={TriangleAlert}
                className="automation-issue"
                id="automation-issue"
                onClick={() => leadTo(firstIssue.step)}
              >
                {t(firstIssue.message)}
              </Button>
            ) : (
              t('Schritt {n} von {total}', { n: index + 1, total: STEPS.length })
            )}
          </span>
          {index > 0 && (
            <Button look="plain" onClick={unlessDoubled(() => setStep(STEPS[index - 1]!))}>
              {t('Zurück')}
            </Button>
          )}
          {!isLast && (
            <Button
              look={isSaved ? 'neutral' : 'primary'}
              onClick={unlessDoubled(() => setStep(STEPS[index + 1]!))}
            >
              {t('Weiter')}
            </Button>
          )}
          {(isLast || isSaved) && (
            <Button
              look="primary"
              busy={saving && editor.testRun?.state !== 'queued' && editor.testRun?.state !== 'generating'}
              disabled={firstIssue !== undefined || saving}
              aria-describedby={firstIssue && 'automation-issue'}
              onClick={() => isUnseen() || void editor.saveAndClose()}
            >
              {t(editor.isStarted ? 'Speichern' : 'Automation starten')}
            </Button>
          )}
        </>
      }
    >
      <Rail editor={editor} />
      {editor.problem && <ErrorBanner className="automation-problem" title={t(editor.problem)} />}
      <div className="automation-body">
        <section ref={shownStep} className="automation-step" aria-label={t(STEP_TITLES[step])} tabIndex={-1}>
          {step === 'topics' && <TopicsStep editor={editor} />}
          {step === 'look' && (
            <LookStep
              editor={editor}
              formats={formats}
              collections={collections}
              reloadCollections={reloadCollections}
            />
          )}
          {step === 'review' && <ReviewStep editor={editor} onEditTimes={onEditTimes} />}
        </section>
        <aside aria-label={t('Vorschau')}>
          {isLast ? (
            <ReviewAside editor={editor} slides={slides} onOpenDraft={onOpenDraft} />
          ) : (
            <>
              <h3>{t('Nächster Entwurf')}</h3>
              <MiniSlide slide={slides[0]} total={value.slideCount} language={value.language} />
              {filledTimes.length > 0 && (
                <p className="automation-when">
                  {t('Um {times}', { times: filledTimes.map(timeLabel).join(', ') })}
                </p>
              )}
              <p>
                {t(
                  value.delivery === 'autopilot'
                    ? 'Wird automatisch geplant und gepostet'
                    : 'Landet zur Freigabe unter Planen',
                )}
              </p>
            </>
          )}
        </aside>
      </div>
    </Modal>
  )
}

/** The three steps with what they say so far, and which of them still lacks something. */
function Rail({ editor }: { editor: EditedAutomation }) {
  const { t } = useLocale()
  const { step, setStep, issues, isSaved } = editor
  const current = STEPS.indexOf(step)
  const summaries = useSummaries(editor)
  return (
    <ol className="automation-rail" aria-label={t('Schritte')}>
      {STEPS.map((id, index) => {
        const isBehind = index < current
        const hasIssue = issues.some((issue) => issue.step === id) && id !== step && (isSaved || isBehind)
        const mark = hasIssue ? TriangleAlert : isBehind ? Check : null
        return (
          <li key={id} data-reached={index <= current || undefined} data-issue={hasIssue || undefined}>
            <button type="button" aria-current={id === step ? 'step' : undefined} onClick={() => setStep(id)}>
              <span className="automation-rail-number">
                {mark ? <Icon icon={mark} size={12} /> : index + 1}
              </span>
              <strong>{t(STEP_TITLES[id])}</strong>
              <small>{summaries[id]}</small>
            </button>
          </li>
        )
      })}
    </ol>
  )
}

function useSummaries({ value, topics, source }: EditedAutomation): Record<AutomationStep, string> {
  const { t } = useLocale()
  const count = value.look.templateIds.length + value.look.formatIds.length
  const templates =
    count === 0
      ? t(value.images === 'ai' ? 'Eigene Kombination' : 'Keine Vorlage')
      : count === 1
        ? t('1 Vorlage')
        : t('{n} Vorlagen', { n: count })
  const photos = BACKGROUND_SOURCE_CARDS.find(({ id }) => id === source)?.label ?? 'Fotos der Vorlage'
  const subjects = {
    list: topics.length === 1 ? t('1 Thema') : t('{n} Themen', { n: topics.length }),
    ai: t('KI-Ideen'),
    research: t('Aus Recherche'),
  }
  return {
    topics: subjects[value.topics.mode],
    look: `${templates} · ${t(photos)}`,
    review: value.name,
  }
}
