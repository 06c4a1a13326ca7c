import { type JSX, type ReactNode, useEffect, useState } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Button } from '../kit/Button.tsx'
import { isUnseen } from '../kit/second-press.ts'
import { askedQuestion } from './asked-questions.ts'
import type { ConsentDetails, MessageOf, ShownValue, StoryboardChange } from './chat-messages.ts'

interface ConsentCardProps {
  message: MessageOf<'consent'>
  onAnswer: (message: MessageOf<'consent'>, answer: boolean) => void
}

interface Question {
  /** Names the card for those who can't see it. */
  group: string
  text: ReactNode
  /** What stands there once it was answered. */
  afterYes: string
  afterNo: string
}

type Translate = ReturnType<typeof useLocale>['t']

/** Questions follow each other in one place: the second click of a double click answers none that nobody has read. */
const UNREAD_MS = 600

/** Asks before an action changes what the user relies on. */
export function ConsentCard({ message, onAnswer }: ConsentCardProps): JSX.Element {
  const { t } = useLocale()
  const { details, answer, stale, failed } = message
  const [isUnread, setUnread] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setUnread(false), UNREAD_MS)
    return () => clearTimeout(timer)
  }, [])
  const question = questionFor(details, t)
  const { title, values, yes, no } = askedQuestion(details)
  const afterYes = failed ? 'Das hat nicht geklappt.' : question.afterYes
  const result = stale ? 'Nicht beantwortet' : answer ? afterYes : question.afterNo
  return (
    <div
      className={answer === null ? 'chat-card' : 'chat-card is-over'}
      role="group"
      aria-label={t(question.group)}
    >
      <strong>{t(title, values)}</strong>
      <div className="chat-card-text">{question.text}</div>
      {answer === null ? (
        <div className="chat-card-actions">
          <Button disabled={isUnread} onClick={() => onAnswer(message, false)}>
            {t(no)}
          </Button>
          <Button look="primary" disabled={isUnread} onClick={() => isUnseen() || onAnswer(message, true)}>
            {t(yes)}
          </Button>
        </div>
      ) : (
        <small>{t(result)}</small>
      )}
    </div>
  )
}

function questionFor(details: ConsentDetails, t: Translate): Question {
  switch (details.kind) {
    case 'times': {
      const { current, times, zone, others = [] } = details
      const text =
        'Jetzt: {current}. Vorschlag aus deinen besten Zeiten: {times} ({zone}). Autopilot und alles andere bleiben, wie sie sind.'
      return {
        group: 'Neue Zeiten',
        text: (
          <>
            {t(text, { current: current.join(', ') || '—', times: times.join(', '), zone: zone || 'UTC' })}
            {others.length > 0 && (
              <p>
                {t('Es sind die Postingzeiten der Marke. Sie gelten auch für {list}.', {
                  list: others.join(', '),
                })}
              </p>
            )}
          </>
        ),
        afterYes: 'Zeiten übernommen',
        afterNo: 'Zeiten bleiben',
      }
    }
    case 'storyboard':
      return {
        group: 'Storyboard-Vorschlag',
        text: (
          <>
            {details.why && <p>{details.why}</p>}
            {details.changes.map((change) => (
              <ChangedCard key={change.slide} change={change} />
            ))}
          </>
        ),
        afterYes: 'Ins Storyboard übernommen. Gebaut wird erst nach deiner Freigabe.',
        afterNo: 'Storyboard bleibt, wie es ist.',
      }
    case 'remove-slide':
      return {
        group: 'Slide entfernen',
        text: (
          <>
            {details.text && <p>{details.text}</p>}
            {t('Mit Rückgängig im Editor holst du sie zurück.')}
          </>
        ),
        afterYes: 'Slide entfernt',
        afterNo: 'Die Slide bleibt.',
      }
    case 'change':
      return {
        group: 'Änderung bestätigen',
        text: <ShownValues values={details.changes} />,
        afterYes: 'Bestätigt',
        afterNo: 'Nichts geändert.',
      }
    case 'autopilot':
    case 'resume': {
      const { kind, name, times, channels, changes = [] } = details
      const text =
        '„{name}“ veröffentlicht jeden vorbereiteten Beitrag um {times} automatisch auf {channels}. Ausschalten kannst du das jederzeit unter Automationen.'
      return {
        group: 'Autopilot',
        text: (
          <>
            {t(text, { name, times: times.join(', '), channels: channels.join(', ') })}
            <ShownValues values={changes} />
          </>
        ),
        afterYes: 'Autopilot eingeschaltet',
        afterNo: kind === 'resume' ? 'Die Automation bleibt pausiert.' : 'Mit Freigabe vor jedem Post',
      }
    }
  }
}

function ShownValues({ values }: { values: readonly ShownValue[] }): JSX.Element[] {
  const { t } = useLocale()
  return values.map(({ label, text }) => (
    <p key={label + text}>
      {t(label)}: {text}
    </p>
  ))
}

function ChangedCard({ change }: { change: StoryboardChange }): JSX.Element {
  const { t } = useLocale()
  const { slide, before, imageIdea } = change
  return (
    <p>
      <b>{t('Slide {n}', { n: slide })}</b>
      {(['title', 'body'] as const).map(
        (field) =>
          change[field] !== undefined && (
            <span key={field} className="chat-change">
              {before[field] && <del>{before[field]}</del>} {change[field]}
            </span>
          ),
      )}
      {imageIdea !== undefined && (
        <small className="chat-change">
          {t('Bildidee')}: {imageIdea}
        </small>
      )}
    </p>
  )
}
