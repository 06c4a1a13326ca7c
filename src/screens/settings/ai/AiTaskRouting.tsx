import { CircleCheck } from 'lucide'
import { type JSX, useState } from 'react'
import {
  type ProviderCatalog,
  RECOMMENDED_TEXT_PROVIDER,
  refreshAiSetup,
  useAiSetup,
} from '../../../clients/ai-setup.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { type AiProvider, providersOf } from '../../../features/ai/provider-keys.ts'
import { Button } from '../../../kit/Button.tsx'
import { FieldError } from '../../../kit/FieldError.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { Select } from '../../../kit/Select.tsx'
import { messageOf } from '../../../models/core/app-error.ts'

const AI_TASK_ROUTES = [
  {
    label: 'Text',
    provider: 'textProvider',
    model: 'textModel',
    capability: 'text',
    models: 'models',
    tip: '',
  },
  {
    label: 'Bildanalyse',
    provider: 'visionProvider',
    model: 'visionModel',
    capability: 'vision',
    models: 'models',
    tip: '',
  },
  {
    label: 'Bild-Erzeugung',
    provider: 'imageProvider',
    model: 'imageModel',
    capability: 'imageGeneration',
    models: 'imageModels',
    tip: 'settings.imageRoute',
  },
] as const

type Routing = Partial<Record<(typeof AI_TASK_ROUTES)[number]['provider' | 'model'], string>>

/** Which provider writes, which one looks at pictures, and which one makes them. */
export function AiTaskRouting({
  catalog,
  readOnly = false,
}: {
  catalog: ProviderCatalog
  /** On a phone, which may not change it. */
  readOnly?: boolean
}): JSX.Element {
  const { t } = useLocale()
  const providers = providersOf(catalog)
  const [edits, setEdits] = useState<Routing>({})
  const [busy, setBusy] = useState(false)
  const [notice, setNotice] = useState('')
  const [error, setError] = useState('')
  const { keys, credentials } = useAiSetup()
  const [justChosen, setJustChosen] = useState<(string | undefined)[]>([])
  /** They can't do anything until their key is entered, which may be the next thing to happen on this page. */
  const unconnected = providers.filter(
    ({ id }) => justChosen.includes(id) && keys === 'ready' && credentials?.configured?.[id] === false,
  )
  const { selected, preferences = {} } = catalog
  const gone = providers.find(({ id }) => id === catalog.movedFrom)
  const stored: Routing = {
    ...(preferences as Routing),
    textProvider: preferences.textProvider || selected?.provider || providers[0]?.id,
    textModel: (preferences as Routing).textModel || selected?.model,
  }
  const routing: Routing = { ...stored, ...edits }
  const isChanged = JSON.stringify(routing) !== JSON.stringify(stored)
  const edit = (change: Routing) => {
    setEdits((before) => ({ ...before, ...change }))
    setNotice('')
    setError('')
    setJustChosen([])
  }
  const save = async () => {
    setBusy(true)
    setNotice('')
    setError('')
    try {
      // Only tasks that were touched: another window may have changed the rest.
      const fields = AI_TASK_ROUTES.flatMap(({ provider, model }) =>
        provider in edits || model in edits ? [provider, model] : [],
      )
      await apiRequest('ai/preferences', Object.fromEntries(fields.map((field) => [field, routing[field]])), {
        timeoutMs: 8000,
      })
      await refreshAiSetup()
      setJustChosen(AI_TASK_ROUTES.map(({ provider }) => edits[provider]))
      setEdits({})
      setNotice('Aufgabenverteilung gespeichert.')
    } catch (reason) {
      setError(messageOf(reason))
    }
    setBusy(false)
  }
  const nameOf = ({ id, name }: AiProvider) => {
    if (id === 'qwen') return `${name} · International API`
    return id === RECOMMENDED_TEXT_PROVIDER ? `${name} · ${t('empfohlen')}` : name
  }
  return (
    <section className="settings-part">
      <div>
        <h3 className="settings-title">
          {t('Welche KI übernimmt was?')}
          <InfoTip id="settings.routing" />
        </h3>
        <p>{t('Standard passt für fast alle.')}</p>
        {gone && (
          <p role="status">
            {t('{provider} ist nicht verbunden. Deine Aufgaben übernimmt, was verbunden ist.', {
              provider: gone.name,
            })}
          </p>
        )}
      </div>
      {AI_TASK_ROUTES.map((task) => {
        const able = providers.filter(
          ({ capabilities, subscription }) => subscription || capabilities?.[task.capability],
        )
        const provider = able.find(({ id }) => id === routing[task.provider])
        const models = provider?.[task.models] ?? []
        return (
          <div key={task.label} className="routing-row">
            <span>
              {t(task.label)}
              {task.tip && <InfoTip id={task.tip} />}
            </span>
            <Select
              label={t(task.label)}
              labelHidden
              compact
              value={routing[task.provider] ?? ''}
              disabled={busy || readOnly}
              options={able.map((option) => ({ value: option.id, label: nameOf(option) }))}
              onChange={(id) => {
                const chosen = able.find((option) => option.id === id)
                // Whoever comes back to the one that has the task finds its model as it was.
                const model = id === stored[task.provider] ? stored[task.model] : undefined
                edit({ [task.provider]: id, [task.model]: model || chosen?.[task.models]?.[0] || '' })
              }}
            />
            <Select
              label={`${t(task.label)}: ${t('Modell')}`}
              labelHidden
              compact
              value={routing[task.model] ?? ''}
              disabled={busy || readOnly}
              options={models.map((id) => ({
                value: id,
                label: t(provider?.modelDetails?.[id]?.label ?? id),
              }))}
              onChange={(id) => edit({ [task.model]: id })}
            />
          </div>
        )
      })}
      {error && <FieldError>{t(error)}</FieldError>}
      {unconnected.map(({ id, name }) => (
        <FieldError key={id}>{t('{platform} ist nicht verbunden.', { platform: name })}</FieldError>
      ))}
      {!readOnly && (
        <div className="settings-actions">
          {notice && (
            <p className="settings-saved" role="status">
              <Icon icon={CircleCheck} />
              {t(notice)}
            </p>
          )}
          {/* The speed above is saved at once: whoever expects the same here would go on paying for a key. */}
          <Button look={isChanged ? 'primary' : 'neutral'} busy={busy} onClick={() => void save()}>
            {t(busy ? 'Wird gespeichert …' : 'Aufgaben speichern')}
          </Button>
        </div>
      )}
    </section>
  )
}
