import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { TextArea, TextField } from '../../../kit/TextField.tsx'
import type { AutomationFields } from '../../../models/planning/automation.ts'
import type { EditedAutomation } from './use-automation-editor.ts'

type TopicMode = AutomationFields['topics']['mode']

const TOPIC_SOURCE_CARDS: readonly { id: TopicMode; label: string; hint: string }[] = [
  { id: 'list', label: 'Meine Liste', hint: 'Du schreibst die Themen, jedes kommt einmal dran.' },
  {
    id: 'research',
    label: 'Aus Recherche',
    hint: 'Ideen aus deinen gespeicherten Vorlagen, in eigenen Worten.',
  },
  { id: 'ai', label: 'KI-Ideen', hint: 'Neue Ideen rund um deine Marke, nie zweimal dasselbe.' },
]

/** What the drafts are about. */
export function TopicsStep({ editor }: { editor: EditedAutomation }): JSX.Element {
  const { t } = useLocale()
  const { value, change, topics, topicsText, setTopicsText } = editor
  const { mode, theme } = value.topics
  return (
    <>
      <div>
        <h3 className="automation-title">
          {t('Worum geht’s?')} <InfoTip id="automation.topics" />
        </h3>
        <p>{t('Jeder Entwurf bekommt ein eigenes Thema.')}</p>
      </div>
      <div role="radiogroup" aria-label={t('Themenquelle')} className="automation-sources">
        {TOPIC_SOURCE_CARDS.map(({ id, label, hint }) => (
          <label key={id} className="choice">
            <input
              type="radio"
              name="automation-topics"
              checked={mode === id}
              onChange={() => change({ topics: { ...value.topics, mode: id } })}
            />
            <strong>{t(label)}</strong>
            <span>{t(hint)}</span>
          </label>
        ))}
      </div>
      {mode === 'list' ? (
        <TextArea
          label={t('Deine Themen')}
          required
          rows={7}
          placeholder={t('Ein Thema pro Zeile, z. B. 5 Gewohnheiten für ruhige Morgen')}
          hint={
            topics.length === 1
              ? t('1 Thema · kommt einmal dran')
              : t('{n} Themen · jedes kommt einmal dran', { n: topics.length })
          }
          value={topicsText}
          onChange={setTopicsText}
        />
      ) : (
        <TextField
          label={t('Rund um')}
          required
          maxLength={300}
          placeholder={t('z. B. ruhige Morgen für Studierende')}
          hint={t(
            mode === 'ai'
              ? 'Neue Ideen zu deiner Marke, nie zweimal dasselbe.'
              : 'Ideen aus deinen stärksten gespeicherten Vorlagen, in eigenen Worten.',
          )}
          value={theme}
          onChange={(text) => change({ topics: { ...value.topics, theme: text } })}
        />
      )}
    </>
  )
}
