import { type JSX, useRef, useState } from 'react'
import { type ProviderCatalog, refreshAiSetup } from '../../../clients/ai-setup.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { activeWorkspaceId } from '../../../clients/workspace-scope.ts'
import { FieldError } from '../../../kit/FieldError.tsx'
import { Fold } from '../../../kit/Fold.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { Select } from '../../../kit/Select.tsx'
import { messageOf } from '../../../models/core/app-error.ts'

type Speed = 'fast' | 'balanced' | 'thorough'
type Step = 'read' | 'write' | 'captions' | 'images'
interface Route {
  model?: string
  effort?: string
}
type Overrides = Partial<Record<Step, Route>>
interface Choice {
  speed: Speed
  overrides: Overrides
}

interface SpeedOptions {
  defaultSpeed: Speed
  models: string[]
  efforts: string[]
  presets: Record<Speed, Record<Step, Required<Route>>>
}

const SPEED_CHOICES: Readonly<Record<Speed, { label: string; text: string }>> = {
  fast: {
    label: 'Schnell',
    text: 'Schnellere Modelle für Lesen, Schreiben und Bildaufträge. Texte können etwas schlichter ausfallen.',
  },
  balanced: {
    label: 'Ausgewogen',
    text: 'Wie bisher: GPT-6 Astra mit wenig bis mittlerem Nachdenken.',
  },
  thorough: {
    label: 'Gründlich',
    text: 'GPT-6 Astra denkt beim Lesen und Schreiben gründlicher nach. Dauert länger.',
  },
}
const SPEED_STEP_LABELS: Readonly<Record<Step, string>> = {
  read: 'Lesen (Vorlage analysieren)',
  write: 'Schreiben (Slide-Texte)',
  captions: 'Captions',
  images: 'Bilder (Auftrag an das Bildmodell)',
}
const MODELS: Readonly<Record<string, string>> = {
  'gpt-6-astra': 'GPT-6 Astra',
  'gpt-6.1-sol': 'GPT-6.1 Sol',
  'gpt-6-luna': 'GPT-6 Luna',
}
const EFFORT_LABELS: Readonly<Record<string, string>> = {
  low: 'Wenig nachdenken',
  medium: 'Mittel nachdenken',
  high: 'Viel nachdenken',
}
const stepNames = Object.keys(SPEED_STEP_LABELS) as Step[]
const speedModelLabel = (model: string) => MODELS[model] ?? model

/** How fast the ChatGPT plan works. Every choice is saved at once. */
export function AiSpeedSettings({ catalog }: { catalog: ProviderCatalog }): JSX.Element | null {
  const { t } = useLocale()
  const options = catalog.speedOptions as unknown as SpeedOptions | undefined
  const stored = (catalog.preferences ?? {}) as { aiSpeed?: Speed; aiSpeedOverrides?: Overrides }
  /** Shown until the service has told what it stored. */
  const [chosen, setChosen] = useState<Partial<Choice>>({})
  const lastSave = useRef<Promise<unknown>>(Promise.resolve())
  const [notice, setNotice] = useState('')
  const [error, setError] = useState('')
  const [startsOpen] = useState(() => Object.keys(stored.aiSpeedOverrides ?? {}).length > 0)
  if (!options) return null
  const speed = chosen.speed ?? stored.aiSpeed ?? options.defaultSpeed
  const overrides = chosen.overrides ?? stored.aiSpeedOverrides ?? {}
  const preset = options.presets[speed]
  const hasOverrides = Object.keys(overrides).length > 0

  /** Only what was touched: another window may have changed the rest. */
  const save = async (choice: Partial<Choice>) => {
    setChosen((before) => ({ ...before, ...choice }))
    setNotice('')
    setError('')
    const workspaceId = activeWorkspaceId()
    const send = () =>
      apiRequest(
        'ai/preferences',
        { aiSpeed: choice.speed, aiSpeedOverrides: choice.overrides },
        { timeoutMs: 8000, workspaceId },
      )
    // The controls stay usable meanwhile, so the last choice has to arrive last.
    const saving = lastSave.current.then(send, send)
    lastSave.current = saving
    try {
      await saving
      setNotice('Tempo gespeichert.')
      await refreshAiSetup()
    } catch (reason) {
      setError(messageOf(reason))
    }
    if (lastSave.current === saving) setChosen({})
  }
  const override = (step: Step, change: Route) => {
    const route = Object.fromEntries(
      Object.entries({ ...overrides[step], ...change }).filter(([, value]) => value),
    )
    const { [step]: _, ...others } = overrides
    void save({ overrides: Object.keys(route).length > 0 ? { ...others, [step]: route } : others })
  }
  const asPreset = (name: string) => ({ value: '', label: `${t('Wie im Tempo')} (${name})` })
  return (
    <section className="settings-part">
      <div className="settings-line">
        <div>
          <h3>{t('Tempo')}</h3>
          <p>{t('Wie schnell dein ChatGPT-Abo Vorlagen liest, Texte schreibt und Bilder beauftragt.')}</p>
        </div>
        <Segmented
          label={t('Tempo')}
          value={speed}
          options={(Object.keys(SPEED_CHOICES) as Speed[]).map((value) => ({
            value,
            label: t(SPEED_CHOICES[value].label),
          }))}
          onChange={(next) => void save({ speed: next })}
        />
      </div>
      <p className="settings-note">
        {t(SPEED_CHOICES[speed].text)} <span role="status">{notice && t(notice)}</span>
      </p>
      {error && <FieldError>{t(error)}</FieldError>}
      <Fold
        title={t('Modelle selbst wählen')}
        meta={t(hasOverrides ? 'Eigene Auswahl aktiv' : 'Optional')}
        open={startsOpen}
      >
        <p className="settings-note">
          {stepNames
            .map(
              (step) =>
                `${t(SPEED_STEP_LABELS[step])}: ${speedModelLabel(overrides[step]?.model ?? preset[step].model)}`,
            )
            .join(' · ')}
        </p>
        {stepNames.map((step) => (
          <div key={step} className="routing-row">
            <span>{t(SPEED_STEP_LABELS[step])}</span>
            <Select
              label={t(SPEED_STEP_LABELS[step])}
              labelHidden
              compact
              value={overrides[step]?.model ?? ''}
              options={[
                asPreset(speedModelLabel(preset[step].model)),
                ...options.models.map((model) => ({ value: model, label: speedModelLabel(model) })),
              ]}
              onChange={(model) => override(step, { model })}
            />
            <Select
              label={`${t(SPEED_STEP_LABELS[step])}: ${t('Denkstufe')}`}
              labelHidden
              compact
              value={overrides[step]?.effort ?? ''}
              options={[
                asPreset(t(EFFORT_LABELS[preset[step].effort] ?? preset[step].effort)),
                ...options.efforts.map((effort) => ({
                  value: effort,
                  label: t(EFFORT_LABELS[effort] ?? effort),
                })),
              ]}
              onChange={(effort) => override(step, { effort })}
            />
          </div>
        ))}
        <p className="settings-note">
          {t('Schneller kostet etwas Textqualität. Die Nutzung deines ChatGPT-Plans bleibt etwa gleich.')}{' '}
          {t(
            'Die Bilder entstehen immer mit demselben Bildmodell. Das Tempo ändert nur den Auftrag dazu, nicht die Bildqualität.',
          )}{' '}
          {t(
            'Nicht verfügbare Modelle werden nie automatisch ersetzt: Du siehst dann eine klare Meldung und wählst hier ein anderes.',
          )}
        </p>
      </Fold>
    </section>
  )
}
