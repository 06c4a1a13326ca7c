import './SetupWizard.css'
import { ArrowRight, Check } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { hasAnyAiKey, useAiSetup } from '../../clients/ai-setup.ts'
import { useChannelReadiness } from '../../clients/channel-readiness.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { SETUP_KEY, type SetupStep, shouldAutoOpenSetup, writeStored } from '../../clients/setup-marks.ts'
import { activeWorkspaceId, getActiveWorkspace, scopedStorage } from '../../clients/workspace-scope.ts'
import { ChannelsHub } from '../../features/channels/ChannelsHub.tsx'
import type { SetupWizardProps } from '../../features/frame/screen-props.ts'
import { StarterStack } from '../../features/starter/StarterStack.tsx'
import { Button } from '../../kit/Button.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeDialogs, closeTopDialog } from '../../kit/modal-stack.ts'
import { useStepStart } from '../../kit/use-step-start.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { recordOf } from '../../models/core/json.ts'
import { isPlaceholderBrandName } from '../../models/workspace/workspaces.ts'
import { SetupAiStep } from './SetupAiStep.tsx'
import { type SetupBrand, SetupBrandStep } from './SetupBrandStep.tsx'

interface StepTexts {
  id: SetupStep
  label: string
  title: string
  lead: string
}

const SETUP_STEPS: readonly [StepTexts, StepTexts, StepTexts] = [
  {
    id: 'brand',
    label: 'Marke',
    title: 'Wie heißt deine Marke?',
    lead: 'Damit Texte und Bildideen nach dir klingen.',
  },
  {
    id: 'ai',
    label: 'KI',
    title: 'Verbinde deine KI',
    lead: 'Melde dich mit ChatGPT an. Eigene API-Keys sind optional.',
  },
  {
    id: 'channels',
    label: 'Kanäle',
    title: 'Wo veröffentlichst du?',
    lead: 'Optional. Du kannst Kanäle jederzeit in den Einstellungen verbinden.',
  },
]
const DONE = SETUP_STEPS.length

const TYPED_KEY = 'radarez:setup-brand:v1'

/** What was typed and not saved outlasts an end of the program. */
function typedBefore(): Partial<SetupBrand> {
  try {
    return recordOf(JSON.parse(scopedStorage(localStorage).getItem(TYPED_KEY) ?? ''))
  } catch {
    return {}
  }
}

function keepTyped(form: SetupBrand, saved: SetupBrand, brandId: string): void {
  const isTyped = ([name, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(saved[name as keyof SetupBrand])
  const typed = Object.entries(form).filter(isTyped)
  try {
    const storage = scopedStorage(localStorage, brandId)
    if (typed.length > 0) storage.setItem(TYPED_KEY, JSON.stringify(Object.fromEntries(typed)))
    else storage.removeItem(TYPED_KEY)
  } catch {
    // Without storage, it lasts as long as the page.
  }
}

/** From nothing to a first slideshow: brand, AI, channels. Each step can be skipped. */
export default function SetupWizard({
  brand,
  firstStep,
  onSaveBrand,
  onCreate,
  onClose,
}: SetupWizardProps): JSX.Element {
  const { t } = useLocale()
  const [brandId] = useState(() => activeWorkspaceId())
  /** Someone new finds what they typed at the next start, and isn't asked about it when they quit. */
  const [opensAgain] = useState(shouldAutoOpenSetup)
  const [initial] = useState<SetupBrand>(() => ({
    brand: isPlaceholderBrandName(brand.brand) ? '' : (brand.brand ?? ''),
    benefit: brand.benefit ?? '',
    contentLanguage: brand.contentLanguage,
    profile: {},
  }))
  const [form, setForm] = useState<SetupBrand>(() => ({ ...initial, ...typedBefore() }))
  /** What is stored already, so that only changes are saved again. */
  const [saved, setSaved] = useState(initial)
  const isChanged = JSON.stringify(form) !== JSON.stringify(saved)
  const [at, setAt] = useState(() => {
    const first = SETUP_STEPS.findIndex(({ id }) => id === firstStep)
    // What was typed before would be saved at the end, unseen.
    return isChanged ? 0 : Math.max(0, first)
  })
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const [isNameless, setNameless] = useState(false)
  const isDone = at === DONE
  const title = useStepStart<HTMLHeadingElement>(at)
  useEffect(() => keepTyped(form, saved, brandId), [form, saved, brandId])
  const channels = useChannelReadiness(getActiveWorkspace().channels ?? {})
  const complete: Record<SetupStep, boolean> = {
    brand: form.brand.trim() !== '',
    ai: hasAnyAiKey(useAiSetup()) === true,
    channels: channels.channelDone,
  }

  const show = (step: number) => {
    setError('')
    setNameless(false)
    setAt(step)
    if (step === DONE) writeStored(SETUP_KEY, 'completed')
  }
  const saveBrand = async (next: number) => {
    if (saving) return
    if (!isChanged) return show(next)
    const { profile, contentLanguage } = form
    const name = form.brand.trim()
    setSaving(true)
    setError('')
    try {
      await onSaveBrand({
        ...profile,
        // The rest may have been changed elsewhere meanwhile.
        ...(name && form.brand !== saved.brand && { brand: name }),
        ...(form.benefit !== saved.benefit && { benefit: form.benefit.trim() }),
        ...(contentLanguage !== saved.contentLanguage && { contentLanguage }),
      })
      setSaved(form)
      keepTyped(form, form, brandId)
      show(next)
    } catch (reason) {
      setError(messageOf(reason) || 'Die Einstellungen konnten nicht gespeichert werden.')
    }
    setSaving(false)
  }
  const goOn = () => (isChanged && !form.brand.trim() ? setNameless(true) : void saveBrand(1))
  /** Whoever typed a key means it: going on checks it first. */
  const passAi = () => {
    const form = document.querySelector<HTMLFormElement>('.setup-own-key form[data-unchecked]')
    if (!form) return show(2)
    // Folded up, nobody would see what is found.
    form.closest('details')?.setAttribute('open', '')
    form.requestSubmit()
  }
  // Whoever went past the brand by the numbers above has typed it all the same.
  const finish = () => void saveBrand(DONE)
  const close = () => {
    if (!isDone) writeStored(SETUP_KEY, 'skipped')
    // What is still being saved may be refused yet.
    if (!saving) keepTyped(saved, saved, brandId)
    onClose()
  }

  const footers = [
    <>
      <Button key="skip" look="plain" className="setup-back" onClick={() => void closeTopDialog()}>
        {t('Einrichtung überspringen')}
      </Button>
      <Button key="next" look="primary" trailing={ArrowRight} busy={saving} onClick={goOn}>
        {t('Weiter')}
      </Button>
    </>,
    <>
      <Button key="back" look="plain" className="setup-back" onClick={() => show(0)}>
        {t('Zurück')}
      </Button>
      <Button key="later" look="plain" onClick={() => show(2)}>
        {t('Später')}
      </Button>
      <Button key="next" look={complete.ai ? 'primary' : 'neutral'} trailing={ArrowRight} onClick={passAi}>
        {t('Weiter')}
      </Button>
    </>,
    <>
      <Button key="back" look="plain" className="setup-back" onClick={() => show(1)}>
        {t('Zurück')}
      </Button>
      <Button key="later" look="plain" onClick={finish}>
        {t('Später verbinden')}
      </Button>
      <Button
        key="next"
        look={channels.connectedCount === SETUP_STEPS.length ? 'primary' : 'neutral'}
        busy={saving}
        onClick={finish}
      >
        {t('Einrichtung abschließen')}
      </Button>
    </>,
  ]
  const step = SETUP_STEPS[at]
  return (
    <Modal
      title={t('Radarez einrichten')}
      summary={t('Drei kurze Schritte, jeder lässt sich überspringen.')}
      className="setup-wizard"
      onClose={close}
      dirty={!saving && !isDone && isChanged}
      dirtyMessage="Deine Markenangaben sind noch nicht gespeichert."
      saved={opensAgain}
      parted
      initialFocus=".setup-step input"
      head={
        <ol className="setup-steps" aria-label={t('Einrichtung')}>
          {SETUP_STEPS.map(({ id, label }, index) => {
            const isPassed = (isDone || index < at) && complete[id]
            return (
              <li key={id}>
                <button
                  type="button"
                  aria-current={index === at ? 'step' : undefined}
                  data-passed={isPassed || undefined}
                  onClick={() => show(index)}
                >
                  <span>{isPassed ? <Icon icon={Check} size={12} /> : index + 1}</span>
                  {t(label)}
                </button>
              </li>
            )
          })}
        </ol>
      }
      actions={footers[at]}
    >
      {step ? (
        <div className="setup-step">
          <header>
            <h3 ref={title} tabIndex={-1} className="setup-title">
              {t(step.title)}
            </h3>
            <p className="setup-lead">{t(step.lead)}</p>
          </header>
          {step.id === 'brand' && (
            <SetupBrandStep
              stored={brand}
              value={form}
              isNameless={isNameless}
              onChange={(next) => {
                setForm(next)
                setError('')
                setNameless(false)
              }}
              onSubmit={goOn}
            />
          )}
          {step.id === 'ai' && <SetupAiStep isSought={firstStep === 'ai'} />}
          {step.id === 'channels' && <ChannelsHub compact />}
          {error && (
            <FieldError ref={(line) => line?.scrollIntoView({ block: 'nearest' })}>{t(error)}</FieldError>
          )}
        </div>
      ) : (
        <div className="setup-done">
          <StarterStack />
          <h3 className="setup-title">
            {form.brand.trim() ? t('Alles bereit, {name}.', { name: form.brand.trim() }) : t('Alles bereit.')}
          </h3>
          <p className="setup-lead">{t('Erstelle jetzt deine erste Slideshow aus deiner eigenen Idee.')}</p>
          <Button
            look="primary"
            size="main"
            trailing={ArrowRight}
            autoFocus
            // It may lie over a dialog, which asks before typed text goes.
            onClick={async () => {
              if (await closeDialogs()) onCreate()
            }}
          >
            {t('Erste Slideshow erstellen')}
          </Button>
          <small>{t('Die Einrichtung kannst du jederzeit in den Einstellungen wieder öffnen.')}</small>
        </div>
      )}
    </Modal>
  )
}
