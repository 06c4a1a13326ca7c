import { Check, Play, Search, Square, SquareArrowOutUpRight } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { readWorkspace } from '../../clients/brand-channels.ts'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { activeWorkspaceId, getActiveWorkspace } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { TextField } from '../../kit/TextField.tsx'
import type { Warmup, WarmupDay } from '../../models/bridge/account-types.ts'
import {
  cleanKeywordList,
  defaultWarmupKeywords,
  formatTimer,
  sessionMinutes,
  setupErrorMessage,
  warmupRowStatus,
} from './account-setup.ts'

const FAILED = 'Das hat nicht geklappt. Versuche es noch einmal.'

/** A new brand gets its accounts while another one is still open. */
const brandOf = async (workspaceId: string) =>
  workspaceId === activeWorkspaceId() ? getActiveWorkspace() : readWorkspace(workspaceId)

interface WarmupPlanPanelProps {
  desktop: PageBridge
  profileId: string
  workspaceId: string
  onChanged: (warmup: Warmup | null) => void
}

/** Five days in which a new account behaves like a person's. The user does it all; this counts along. */
export function WarmupPlanPanel({
  desktop,
  profileId,
  workspaceId,
  onChanged,
}: WarmupPlanPanelProps): JSX.Element {
  const { t } = useLocale()
  const [plan, setPlan] = useState<readonly WarmupDay[] | null>(null)
  const [warmup, setWarmup] = useState<Warmup | null>(null)
  const [day, setDay] = useState(1)
  const [keywords, setKeywords] = useState<string[]>([])
  const [typed, setTyped] = useState('')
  const [error, setError] = useState('')
  /** What is being saved or opened. */
  const [busy, setBusy] = useState('')

  useEffect(() => {
    let current = true
    Promise.all([desktop.getAccountWarmup?.({ profileId, workspaceId }), brandOf(workspaceId)]).then(
      ([answer, brand]) => {
        if (!current || !answer) return
        const words = defaultWarmupKeywords(brand?.topics, answer.warmup?.keywords)
        setPlan(answer.plan)
        setWarmup(answer.warmup)
        setKeywords(words)
        setTyped(words.join(', '))
        setDay(warmupRowStatus(answer.warmup)?.day ?? 1)
      },
      (reason: unknown) => {
        if (!current) return
        setPlan([])
        setError(setupErrorMessage(reason, 'Der Plan konnte nicht geladen werden.'))
      },
    )
    return () => {
      current = false
    }
  }, [desktop, profileId, workspaceId])

  async function run<Answer>(
    what: string,
    action: () => Promise<Answer> | undefined,
    failure = FAILED,
  ): Promise<Answer | undefined> {
    setBusy(what)
    setError('')
    try {
      return await action()
    } catch (reason) {
      setError(setupErrorMessage(reason, failure))
    } finally {
      setBusy('')
    }
  }
  const update = async (what: string, change: Record<string, unknown>) => {
    const answer = await run(what, () => desktop.updateAccountWarmup?.({ profileId, workspaceId, ...change }))
    if (!answer) return
    setWarmup(answer.warmup)
    onChanged(answer.warmup)
    return answer.warmup
  }
  const takeKeywords = () => {
    const words = cleanKeywordList(typed)
    setKeywords(words)
    setTyped(words.join(', '))
    return words
  }
  const openPage = (page: 'foryou' | 'search', query?: string) =>
    run(
      `${page}${query ?? ''}`,
      () => desktop.openWarmupPage?.({ profileId, workspaceId, page, ...(query ? { query } : {}) }),
      'Die Seite konnte nicht geöffnet werden.',
    )

  const keywordField = (
    <TextField
      label={t('Begriffe aus deiner Nische')}
      placeholder={t('z. B. Morgenroutine, Bibelvers')}
      hint={t('Durch Kommas getrennt, bis zu 5 Begriffe.')}
      value={typed}
      onChange={setTyped}
    />
  )
  const failure = error && <FieldError>{t(error)}</FieldError>
  const rules = (
    <div className="account-guide-foot">
      <p>
        {t(
          'Du machst alles selbst. Radarez öffnet nur die Seiten und misst die Zeit; es liked, folgt und scrollt nicht für dich.',
        )}
      </p>
      <p>
        {t(
          'Die Zahlen sind Richtwerte. Aufwärmen umgeht keine Prüfungen von TikTok und garantiert keine Reichweite.',
        )}
      </p>
    </div>
  )

  if (!plan) {
    return (
      <p className="account-guide-wait" role="status">
        <Spinner />
        {t('Plan wird geladen …')}
      </p>
    )
  }
  if (!warmup) {
    const start = async () => {
      const started = await update('start', { start: true, keywords: takeKeywords() })
      if (started) setDay(started.day || 1)
    }
    return (
      <>
        <div className="account-guide-body">
          <h3>{t('In 5 Tagen zum aktiven Konto')}</h3>
          <ul className="warmup-overview">
            {plan.map((entry) => (
              <li key={entry.day}>
                <strong>{t('Tag {day}', { day: entry.day })}</strong>
                <span>
                  {t('{minutes} Min. · {count} Punkte', {
                    minutes: entry.minutes,
                    count: entry.items.length,
                  })}
                </span>
              </li>
            ))}
          </ul>
          {keywordField}
          {failure}
          <Button look="primary" disabled={busy !== ''} busy={busy === 'start'} onClick={start}>
            {t('Aufwärmen starten')}
          </Button>
        </div>
        {rules}
      </>
    )
  }

  const shown = plan.find((entry) => entry.day === day) ?? plan[0]
  const tickedOf = (number: number) => warmup.checked[number] ?? []
  const progress = warmupRowStatus(warmup)
  return (
    <>
      <div className="account-guide-body">
        <h3>
          {warmup.done
            ? t('Aufgewärmt')
            : t('Tag {day} von {days}', { day: progress?.day ?? 1, days: progress?.days ?? 5 })}
        </h3>
        {warmup.done && (
          <p>
            {t(
              'Alle Punkte sind abgehakt. Poste jetzt regelmäßig und schau weiter Inhalte aus deiner Nische.',
            )}
          </p>
        )}
        <DayTabs
          days={plan.map((entry) => ({
            day: entry.day,
            done: tickedOf(entry.day).length === entry.items.length,
          }))}
          day={shown?.day ?? 1}
          onPick={setDay}
        />
        {shown && (
          <>
            <div className="warmup-items">
              {shown.items.map((item) => (
                <Checkbox
                  key={item.id}
                  checked={tickedOf(shown.day).includes(item.id)}
                  onChange={(done) =>
                    busy === '' && void update('check', { day: shown.day, item: item.id, done })
                  }
                >
                  {t(item.text)}
                </Checkbox>
              ))}
              {shown.note && <p>{t(shown.note)}</p>}
            </div>
            <SessionTimer
              day={shown.day}
              goal={shown.minutes}
              spent={warmup.minutes[shown.day] ?? 0}
              saving={busy === 'timer'}
              onStop={(session) => void update('timer', session)}
            />
          </>
        )}
        <div className="account-guide-actions">
          <Button
            look="primary"
            icon={SquareArrowOutUpRight}
            disabled={busy !== ''}
            onClick={() => openPage('foryou')}
          >
            {t('For You öffnen')}
          </Button>
          {keywords.map((keyword) => (
            <Button
              key={keyword}
              icon={Search}
              disabled={busy !== ''}
              onClick={() => openPage('search', keyword)}
            >
              {t('„{keyword}“ suchen', { keyword })}
            </Button>
          ))}
        </div>
        <details className="warmup-keywords">
          <summary>{t('Begriffe ändern')}</summary>
          {keywordField}
          <Button
            disabled={busy !== ''}
            busy={busy === 'keywords'}
            onClick={() => update('keywords', { keywords: takeKeywords() })}
          >
            {t('Begriffe speichern')}
          </Button>
        </details>
        {failure}
      </div>
      {!warmup.done && rules}
    </>
  )
}

function DayTabs({
  days,
  day,
  onPick,
}: {
  days: readonly { day: number; done: boolean }[]
  day: number
  onPick: (day: number) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="warmup-tabs" role="tablist" aria-label={t('Tage')}>
      {days.map((entry) => (
        <button
          key={entry.day}
          type="button"
          role="tab"
          aria-selected={entry.day === day}
          onClick={() => onPick(entry.day)}
        >
          {entry.done && <Icon icon={Check} size={12} />}
          {t('Tag {day}', { day: entry.day })}
        </button>
      ))}
    </div>
  )
}

/** Measures the user's own time. It is lost when the guide closes before it is stopped. */
function SessionTimer({
  day,
  goal,
  spent,
  saving,
  onStop,
}: {
  day: number
  goal: number
  spent: number
  saving: boolean
  onStop: (session: { day: number; addMinutes: number }) => void
}): JSX.Element {
  const { t } = useLocale()
  /** Its user may look at another day meanwhile. */
  const [{ startedAt, startedOn }, setStart] = useState({ startedAt: 0, startedOn: day })
  const [now, setNow] = useState(0)
  useEffect(() => {
    if (!startedAt) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [startedAt])

  const toggle = () => {
    const time = Date.now()
    setNow(time)
    setStart({ startedAt: startedAt ? 0 : time, startedOn: day })
    const addMinutes = startedAt ? sessionMinutes(time - startedAt) : 0
    if (addMinutes > 0) onStop({ day: startedOn, addMinutes })
  }
  const running = startedAt ? now - startedAt : 0
  return (
    <div className="warmup-timer">
      <div>
        <span className="warmup-time" role="timer">
          {formatTimer(running)}
        </span>
        <small>{t('Ziel: etwa {minutes} Min. · bisher {spent} Min.', { minutes: goal, spent })}</small>
      </div>
      <Button icon={startedAt ? Square : Play} disabled={saving} onClick={toggle}>
        {t(startedAt ? 'Stoppen' : 'Timer starten')}
      </Button>
      <progress
        max={goal}
        value={Math.min(goal, spent + running / 60_000)}
        aria-label={t('Ziel: etwa {minutes} Min. · bisher {spent} Min.', { minutes: goal, spent })}
      />
    </div>
  )
}
