/*
 * Renders one automation as a list item: its switch, next draft, posting times, newest results and
 * recent drafts, with the actions for it. The card changes no automation by itself: it calls the
 * handlers in its props, and what comes of them returns through automation, isBusy and problem.
 * Its own state is only the two open questions, whether to delete and whether to consent to
 * posting. RunLine tells how drafting goes, and AutopilotLine how posting goes, after
 * useLostAccount has asked whether an account is gone. The link in AutopilotLine and the menu
 * entry open the same consent dialog.
 */
import { CircleSlash, Ellipsis, Plus, RotateCcw, Trash2, TriangleAlert, Zap } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { findLostAccount } from '../../../clients/autopilot-accounts.ts'
import { formatAutopilotSlot } from '../../../clients/autopilot-client.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { RecoveryButton } from '../../../features/ai/RecoveryButton.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Chip } from '../../../kit/Chip.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InPlaceQuestion } from '../../../kit/InPlaceQuestion.tsx'
import { MenuButton } from '../../../kit/menus.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import { LinkButton } from '../../../kit/TextLink.tsx'
import { Tooltip } from '../../../kit/Tooltip.tsx'
import { type AutopilotAccounts, canPostByItself, KEEPS_TRYING } from '../../../models/planning/automation.ts'
import type { ListedAutomation } from '../../../models/planning/automation-views.ts'
import {
  AUTOPILOT_PAUSE_MESSAGES,
  type AutopilotPause,
  autopilotPauseReason,
  autopilotRemedy,
} from '../../../models/planning/autopilot-state.ts'
import { PostChannels } from '../PostChannels.tsx'
import { placeOfTimes, weekdayAndTime } from '../plan-dates.ts'
import { showAccounts } from '../show-accounts.ts'
import { AutopilotConsentDialog } from './AutopilotConsentDialog.tsx'
import {
  autopilotCardLine,
  type CardLine,
  lastFailureLine,
  lastNotice,
  timeLabel,
} from './automation-flow.ts'
import { autopilotAvailable, MiniSlide } from './shared-pieces.tsx'

/**
 * Both waiting and working count as active. The menu offers no second draft while one run is in
 * either state, and RunLine then shows its spinner instead of an older failure.
 */
export const isActiveRun = ({ state }: ListedAutomation['runs'][number]): boolean =>
  state === 'queued' || state === 'generating'

interface AutomationCardProps {
  automation: ListedAutomation
  /** Any automation is being changed. */
  isBusy: boolean
  /** German: why the last change of this one failed. */
  problem: string | undefined
  /** Some of its posts go out whatever becomes of it. */
  hasPlannedPosts: boolean
  /** The last post that it planned doesn't go out like this. */
  needsOwner: boolean
  onEdit: () => void
  onRun: () => void
  /**
   * Carries no target state: the receiver has to work out from the current status whether this
   * pauses or starts.
   */
  onToggle: () => void
  onDelete: () => void
  /**
   * Gets the run of the last failure, not the newest run in the list.
   */
  onRetry: (runId: string) => void
  onOpenDraft: (draftId: string) => void
  /**
   * Accounts come along only when posting is switched on, from the consent dialog. Switching off
   * passes false alone.
   */
  onAutopilot: (enabled: boolean, accounts?: AutopilotAccounts) => void
}

/** One automation: what comes next, how the last draft went, and what can be done about it. */
export function AutomationCard(props: AutomationCardProps): JSX.Element {
  const { automation, isBusy, problem, onEdit, onRun, onToggle, onDelete, onOpenDraft, onAutopilot } = props
  const { t } = useLocale()
  // Swaps the menu for the question, and shows the warning about planned posts if there are some.
  // Confirming doesn't reset it, so the question stays, marked busy by isBusy, while the deletion
  // runs.
  const [asksToDelete, setAsksToDelete] = useState(false)
  const [asksForConsent, setAsksForConsent] = useState(false)
  const { name, status, channels, schedule, slots, recentDrafts, nextRunAt, nextTopic } = automation
  // Every status other than 'active' is shown as paused.
  const isActive = status === 'active'
  const isAutomatic = automation.delivery === 'autopilot'
  // An empty list reads “—”. The place is filtered out when there is none to name, so that no
  // separator is left over. Own times and those of the rhythm both take their place from
  // slots.timezone.
  const times = (list: readonly string[]) =>
    [list.map(timeLabel).join(', ') || '—', placeOfTimes(slots.timezone)].filter(Boolean).join(' · ')
  /** Its time comes, and brings nothing. */
  const isOutOfTopics = isActive && automation.topicsLeft === 0 && !nextTopic
  // Guards only the entry that switches posting on. An automation that already posts by itself can
  // be switched off even where this is false.
  const canPostAlone = autopilotAvailable() && canPostByItself(channels)

  // Several warnings can stand together. With no slots left, the chosen times decide the wording:
  // schedule.times of ['09:00'] means that the chosen ones are gone, an empty list that the
  // channels have none yet. The line about used topics is left out when the last failure has that
  // same cause, since RunLine deals with it.
  return (
    <li className="automation-card" data-paused={!isActive || undefined}>
      <div className="automation-head">
        <h3>{name}</h3>
        <PostChannels channels={channels} />
        {/* That of the first automation comes in under the hand that pressed “Start automation”. */}
        <Switch checked={isActive} disabled={isBusy} onChange={() => isUnseen() || onToggle()}>
          {t(isActive ? 'Aktiv' : 'Pausiert')}
        </Switch>
      </div>
      <div className="automation-facts">
        <div>
          <p>
            {t('Nächster Entwurf')}:{' '}
            {isActive && nextRunAt && !isOutOfTopics ? weekdayAndTime(nextRunAt) : '—'}
            {isActive && nextTopic && ` · ${nextTopic}`}
          </p>
          <p>
            {schedule.source === 'rhythm'
              ? t('Zu deinen Postingzeiten: {times}', { times: times(slots.times) })
              : t('Eigene Zeiten: {times}', { times: times(schedule.times) })}
          </p>
          {isAutomatic && (
            <Chip size="sm" icon={Zap}>
              {t('Automatisch posten')}
            </Chip>
          )}
          <RunLine {...props} />
          <AutopilotLine {...props} onConsent={() => setAsksForConsent(true)} />
          {isActive && slots.times.length === 0 && (
            <p className="automation-line" data-tone="warn">
              <Icon icon={TriangleAlert} size={14} />
              {t(
                schedule.times.length > 0
                  ? 'Die gewählten Postingzeiten gibt es nicht mehr. Wähle unter „Bearbeiten“ neue.'
                  : 'Für diese Kanäle gibt es noch keine Postingzeiten.',
              )}
            </p>
          )}
          {isOutOfTopics && automation.lastFailure?.code !== 'topics-exhausted' && (
            <p className="automation-line" data-tone="warn">
              <Icon icon={TriangleAlert} size={14} />
              {t('Alle Themen sind verwendet')}
            </p>
          )}
          {asksToDelete && props.hasPlannedPosts && (
            <p className="automation-line" data-tone="warn" role="status">
              <Icon icon={TriangleAlert} size={14} />
              {t('Bereits geplante Beiträge gehen noch raus, bis du ihren Termin unter Planen aufhebst.')}
            </p>
          )}
          {problem && (
            <p className="automation-line" data-tone="err" role="alert">
              <Icon icon={TriangleAlert} size={14} />
              {t(problem)}
            </p>
          )}
        </div>
        {recentDrafts.length > 0 && (
          <ul className="automation-drafts" aria-label={t('Letzte Entwürfe')}>
            {recentDrafts.map(({ draftId, title, slide, total, language }) => (
              <li key={draftId}>
                <Tooltip label={title}>
                  <button
                    type="button"
                    aria-label={t('Entwurf öffnen: {title}', { title })}
                    onClick={() => onOpenDraft(draftId)}
                  >
                    <MiniSlide slide={slide} total={total} language={language} />
                  </button>
                </Tooltip>
              </li>
            ))}
          </ul>
        )}
      </div>
      <div className="automation-actions">
        {mayAsk(`automations/${automation.id}/update`) && (
          <Button size="compact" disabled={isBusy} onClick={onEdit}>
            {t('Bearbeiten')}
          </Button>
        )}
        {asksToDelete ? (
          <InPlaceQuestion
            confirmLabel={t('Löschen')}
            size="compact"
            busy={isBusy}
            onConfirm={onDelete}
            onCancel={() => setAsksToDelete(false)}
          />
        ) : (
          <MenuButton
            label={t('Weitere Aktionen für {name}', { name })}
            className="icon-button icon-button-compact"
            items={() => [
              {
                label: t('Jetzt einen Entwurf erstellen'),
                icon: Plus,
                disabled: isBusy || automation.runs.some(isActiveRun),
                onSelect: onRun,
              },
              isAutomatic && {
                label: t('Automatisch posten ausschalten'),
                icon: Zap,
                disabled: isBusy,
                // Takes effect at once: switching off needs no consent, so no dialog comes in
                // between.
                onSelect: () => onAutopilot(false),
              },
              !isAutomatic &&
                canPostAlone && {
                  label: t('Automatisch posten einschalten …'),
                  icon: Zap,
                  disabled: isBusy,
                  // Changes nothing yet. Only confirming the dialog calls onAutopilot.
                  onSelect: () => setAsksForConsent(true),
                },
              '-',
              {
                label: t('Automation löschen'),
                icon: Trash2,
                danger: true,
                disabled: isBusy,
                // Only asks. The deletion itself hangs on the confirm button of the question that
                // takes the place of this menu.
                onSelect: () => setAsksToDelete(true),
              },
            ]}
          >
            <Icon icon={Ellipsis} size={14} />
          </MenuButton>
        )}
      </div>
      {asksForConsent && (
        <AutopilotConsentDialog
          name={name}
          channels={channels}
          images={automation.images}
          onCancel={() => setAsksForConsent(false)}
          onConfirm={(accounts) => {
            // The dialog closes before the change is handed on, so progress and failure can show
            // only on the card, through isBusy and problem.
            setAsksForConsent(false)
            onAutopilot(true, accounts)
          }}
        />
      )}
    </li>
  )
}

/** How the newest draft goes, or went. */
function RunLine({ automation, isBusy, onRetry }: AutomationCardProps) {
  const { t } = useLocale()
  const { runs, lastFailure } = automation
  // Work under way comes first, then the last failure, then a notice. Whatever went wrong before
  // stays hidden while a new draft is being made.
  const active = runs.find(isActiveRun)
  if (active) {
    // It goes on by itself, once its owner has unlocked the keychain.
    const isLocked = active.state === 'queued' && active.error?.recovery === 'unlock'
    // The message of the error is shown only for a queued run that waits to be unlocked. A run
    // that is generating, or an error without a message, gets the general text.
    return (
      <p className="automation-line" role="status">
        <Spinner size={14} />
        {t((isLocked && active.error?.message) || 'Entwurf wird erstellt …')}
      </p>
    )
  }
  // This helper gets t itself, so its result is printed as it is, unlike problem or the notice
  // below, which still go through t.
  const failure = lastFailureLine(automation, t)
  if (lastFailure && failure) {
    // A run that was cancelled is no error: it gets the neutral tone, and the role 'status' rather
    // than 'alert', which would interrupt a screen reader.
    const isStopped = lastFailure.code === 'cancelled'
    // Only new ones help, or another template, and editing is offered anyway.
    const isForEditor =
      (lastFailure.code === 'topics-exhausted' && automation.topicsLeft === 0) ||
      (lastFailure.code === 'look-missing' && automation.updatedAt < lastFailure.at)
    // Trying again is offered unless it would fail for the same reason. With a missing look that
    // failed at 20 and an automation last changed at 10, the link is hidden; a change at 30 brings
    // it back. With used-up topics it returns as soon as topicsLeft is above 0.
    return (
      <p
        className="automation-line"
        data-tone={isStopped ? undefined : 'err'}
        role={isStopped ? 'status' : 'alert'}
      >
        <Icon icon={isStopped ? CircleSlash : TriangleAlert} size={14} />
        <span>
          {lastFailure.goesOn ? `${failure} · ${t(KEEPS_TRYING)}` : failure}{' '}
          {!isForEditor && (
            <LinkButton disabled={isBusy} onClick={() => isUnseen() || onRetry(lastFailure.runId)}>
              <Icon icon={RotateCcw} size={12} /> {t('Erneut versuchen')}
            </LinkButton>
          )}{' '}
          <RecoveryButton recovery={lastFailure.recovery ?? null} size="compact" />
        </span>
      </p>
    )
  }
  // Reached too when there is a last failure for which lastFailureLine has no text.
  const text = lastNotice(automation)
  return text ? <p className="automation-line">{t(text)}</p> : null
}

/**
 * Asks whether an account that this automation posts to is lost. It gives null until the answer is
 * there, so the card first shows the stored state and may change to a pause afterwards.
 */
function useLostAccount(automation: ListedAutomation, isOn: boolean): AutopilotPause | null {
  const [lost, setLost] = useState<AutopilotPause | null>(null)
  useEffect(() => {
    // Clears an earlier answer, which would otherwise outlive switching off. setLost returns
    // nothing, so React gets no cleanup function here.
    if (!isOn || !autopilotAvailable()) return setLost(null)
    // Belongs to this run of the effect alone. A slow answer about an earlier automation finds its
    // own flag false and can't overwrite a newer one.
    let current = true
    void findLostAccount(automation).then((found) => current && setLost(found))
    return () => {
      current = false
    }
  }, [automation, isOn])
  return lost
}

/**
 * Tells how posting goes. A lost account outranks needsOwner, which outranks the stored result.
 */
function AutopilotLine({
  automation,
  needsOwner,
  onConsent,
}: Pick<AutomationCardProps, 'automation' | 'needsOwner'> & { onConsent: () => void }) {
  const { t } = useLocale()
  const { delivery, status } = automation
  const isOn = delivery === 'autopilot' && status === 'active'
  const lost = useLostAccount(automation, isOn)
  // A lost account is put in the form of a paused result, so that the wording, the remedy and the
  // detail below all follow from it like from a stored one. Its own fields are spread last and
  // win.
  const lastAutopilot = lost ? { status: 'paused', slotAt: '', ...lost } : automation.lastAutopilot
  // With posting off or the automation paused, old results no longer matter, except a post that is
  // still scheduled: that one keeps its line.
  if (!isOn && lastAutopilot?.status !== 'scheduled') return null
  const line: CardLine | null =
    needsOwner && !lost
      ? { tone: 'warn', key: 'Braucht dich', values: {} }
      : autopilotCardLine({ lastAutopilot }, { reasons: AUTOPILOT_PAUSE_MESSAGES, when: formatAutopilotSlot })
  if (!line) return null
  // Both take the program that posts.
  const remedy = autopilotAvailable() ? autopilotRemedy(lastAutopilot) : null
  // Read from the same result as the remedy, not from the line. With “Braucht dich” the detail and
  // the link can therefore still come from the last result.
  const detail = autopilotPauseReason(lastAutopilot)?.detail
  return (
    <p className="automation-line" data-tone={line.tone} role="status">
      <Icon icon={Zap} size={14} />
      <span>
        {[t(line.key, line.values), detail && t(detail)].filter(Boolean).join(' · ')}{' '}
        {remedy === 'reconnect' && <LinkButton onClick={showAccounts}>{t('Neu verbinden')}</LinkButton>}
        {remedy === 'consent' && <LinkButton onClick={onConsent}>{t('Neu bestätigen')}</LinkButton>}
      </span>
    </p>
  )
}
