/*
 * Shows the posting times of each channel in a panel, and lets them be edited in a dialog. The
 * editor keeps its changes per channel beside the stored rhythms, and compares the two to find
 * what is unsaved. A time still in the input field counts as part of the shown channel, and is
 * written into its edit when somebody adds it, switches channels or saves. Saving hands over all
 * complete changes at once; storing them is left to the caller.
 */
import './PostingTimes.css'
import { CalendarClock, Plus, X } from 'lucide'
import { type JSX, type SubmitEvent, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { userTimeZone } from '../../clients/user-time-zone.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeTopDialog } from '../../kit/modal-stack.ts'
import { PillChecks, Pills } from '../../kit/Pills.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { clamp } from '../../models/core/numbers.ts'
import { AUTOMATION_CHANNELS, type AutomationChannel } from '../../models/planning/automation.ts'
import { isTimeOfDay, MAX_TIMES, type PostingRhythm } from '../../models/planning/posting-rhythm.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ResultsState } from '../../models/results/results-state.ts'
import { joinList, timeLabel, WEEK, weekdaysPhrase } from './automations/automation-flow.ts'
import { placeOfTimes, weekdayLabel } from './plan-dates.ts'
import { defaultRhythm, type EditedRhythm } from './posting-defaults.ts'

/**
 * Undefined for a channel without a stored rhythm, which callers treat differently from one whose
 * times are empty.
 */
const rhythmOf = (rhythms: readonly PostingRhythm[], channel: AutomationChannel) =>
  rhythms.find((rhythm) => rhythm.channel === channel)

function rhythmSummary(
  rhythm: PostingRhythm | undefined,
  t: (german: string, values?: TextValues) => string,
): string {
  // Only an explicit false switches a rhythm off; one without the field counts as on.
  if (!rhythm || rhythm.enabled === false || rhythm.times.length === 0) return t('Keine Zeiten')
  const days = weekdaysPhrase(rhythm.weekdays, { t, dayLabel: weekdayLabel })
  const times = joinList(rhythm.times.map(timeLabel), t)
  // The place is empty unless the times belong to another time zone, and the filter then drops it
  // together with its separator.
  return [days, times, placeOfTimes(rhythm.timezone)].filter(Boolean).join(' · ')
}

/** When the brand posts on each channel. */
export function PostingTimesPanel({
  rhythms,
  onEdit,
}: {
  /** Null until they are read. */
  rhythms: readonly PostingRhythm[] | null
  /**
   * The link in the header calls it without a channel and leaves the choice to the receiver.
   */
  onEdit: (channel?: AutomationChannel) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <section className="posting-times" aria-labelledby="posting-times">
      <header>
        <h2 id="posting-times">{t('Postingzeiten')}</h2>
        <LinkButton onClick={() => onEdit()}>{t('Bearbeiten')}</LinkButton>
      </header>
      <ul>
        {AUTOMATION_CHANNELS.map((channel) => {
          // The rows are there before the rhythms are read, but their summary stays blank, so that
          // nobody reads "no times" too early.
          const rhythm = rhythmOf(rhythms ?? [], channel)
          return (
            <li key={channel}>
              <button type="button" onClick={() => onEdit(channel)}>
                <ChannelLogo id={channel} small />
                <span>{platformName(channel)}</span>
                <span data-empty={!rhythm?.times.length || undefined}>
                  {rhythms && rhythmSummary(rhythm, t)}
                </span>
              </button>
            </li>
          )
        })}
      </ul>
      <p className="plan-note">{t('Gelten für alles, was du planst, und für deine Automationen.')}</p>
    </section>
  )
}

/** A day that was taken out and back in stands last. */
const contentOf = ({ weekdays, times, cap }: EditedRhythm) =>
  JSON.stringify([weekdays.toSorted(), times, cap])

interface PostingTimesEditorProps {
  rhythms: readonly PostingRhythm[]
  best: ResultsState['bestTimesByChannel']
  initialChannel?: AutomationChannel
  /** Something waits for times: what is proposed to a channel without any is saved beside other changes, too. */
  areWanted?: boolean
  /**
   * While it is true, the save button shows that it is busy instead of being disabled.
   */
  busy: boolean
  /** Gets the times of every channel that were changed. */
  onSave: (rhythms: readonly EditedRhythm[]) => void
  onClose: () => void
}

/** Sets the times of one channel after the other, and saves them together. */
export function PostingTimesEditor({
  rhythms,
  best,
  initialChannel = 'tiktok',
  areWanted = false,
  busy,
  onSave,
  onClose,
}: PostingTimesEditorProps): JSX.Element {
  const { t } = useLocale()
  // The first channel is read only when the editor mounts; a later change of the prop doesn't
  // switch it.
  const [channel, setChannel] = useState(initialChannel)
  // A channel without a rhythm gets the default one, so the editor has days, times and a cap to
  // show. Whether anything is really stored has to be asked of rhythmOf.
  const storedOf = (one: AutomationChannel): EditedRhythm => rhythmOf(rhythms, one) ?? defaultRhythm(one)
  /** Each remembers what it was made from: a rhythm that was saved meanwhile takes its place. */
  const [edits, setEdits] = useState<
    Partial<Record<AutomationChannel, { base: string; rhythm: EditedRhythm }>>
  >({})
  // Belongs to the shown channel, but isn't in its edit until add runs.
  const [time, setTime] = useState('')
  /** While it is typed: an emptied field would have a digit again at once, and 3 become 13. */
  const [typedCap, setTypedCap] = useState<string | null>(null)
  // An edit counts only while the stored content is still what it began from. If 09:00 was changed
  // to 10:00 and saved, the stored rhythm then holds 10:00, no longer matches the base, and is
  // shown itself. That is why edits needn't be cleared after saving.
  const editedOf = (one: AutomationChannel): EditedRhythm => {
    const stored = storedOf(one)
    const edit = edits[one]
    return edit?.base === contentOf(stored) ? edit.rhythm : stored
  }
  // Without the time that is still being typed; rhythm below adds it.
  const shown = editedOf(channel)
  const { weekdays, times, cap } = shown
  // Returns the same list for an invalid time, a duplicate or a full list. Sorting as text is
  // enough, since hours have two digits: '09:00' comes before '18:30'.
  const withTime = (added: string) =>
    !isTimeOfDay(added) || times.includes(added) || times.length >= MAX_TIMES
      ? times
      : [...times, added].sort()
  /** Whoever has typed a time wants it saved, also without its plus. */
  const rhythm = { ...shown, times: withTime(time) }
  // Builds on the edits and the shown rhythm of this render, so of two calls in one handler the
  // second would overwrite the first. Pass all fields that change together in one call.
  const change = (fields: Partial<EditedRhythm>) =>
    setEdits({
      ...edits,
      [channel]: { base: contentOf(storedOf(channel)), rhythm: { ...shown, ...fields } },
    })
  // The shown channel enters as the object rhythm, with the typed time; the check with includes
  // below relies on that identity. The others come from their edits. Whatever equals its stored or
  // default content drops out, even if somebody touched it.
  const changed = AUTOMATION_CHANNELS.map((one) => (one === channel ? rhythm : editedOf(one))).filter(
    (one) => contentOf(one) !== contentOf(storedOf(one.channel)),
  )
  /** Whoever has moved takes their times along by saving them. */
  const isMoved = placeOfTimes(rhythmOf(rhythms, channel)?.timezone ?? '') !== ''
  /** Whoever changes another channel may only have looked at this one. */
  const isProposed = (areWanted || changed.length === 0) && !rhythmOf(rhythms, channel)
  // Adds the shown channel although it is unchanged, if its times come from another zone or are
  // only proposed. For a channel without a rhythm and with no other changes, changed is empty, yet
  // the proposed times can be saved as they are.
  const unsaved = changed.includes(rhythm) || !(isMoved || isProposed) ? changed : [...changed, rhythm]
  // Channels without a time or without a day are held back. If the shown one is such a channel,
  // the save button is disabled as well.
  const complete = unsaved.filter((one) => one.times.length > 0 && one.weekdays.length > 0)

  // Empties the field even when the time isn't taken, as with one that is already in the list.
  const add = (added: string) => {
    setTime('')
    change({ times: withTime(added) })
  }
  const submit = (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    add(time)
  }
  // Only the first slot is offered. Its hour is brought into the form of the stored times, 9
  // becoming '09:00', so that the check for a time already in the list works by plain comparison.
  const bestSlot = best[channel]?.slots[0]
  const bestTime = bestSlot ? `${String(bestSlot.hour).padStart(2, '0')}:00` : ''
  return (
    <Modal
      title={t('Postingzeiten')}
      subtitle={t('Pro Kanal. Gilt für alles, was du planst, und für deine Automationen.')}
      dirty={changed.length > 0}
      dirtyMessage="Deine geänderten Zeiten gehen verloren."
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => void closeTopDialog()}>{t('Schließen')}</Button>
          <Button
            look="primary"
            busy={busy}
            disabled={!busy && (complete.length === 0 || rhythm.times.length === 0 || weekdays.length === 0)}
            onClick={() => {
              // The typed time is already part of complete. Adding it here moves it from the field
              // into the list, so it stays visible while the saving runs.
              add(time)
              onSave(complete)
            }}
          >
            {t('Zeiten speichern')}
          </Button>
        </>
      }
    >
      <div className="posting-times-editor">
        <Pills
          label={t('Kanal')}
          value={channel}
          options={AUTOMATION_CHANNELS.map((value) => ({
            value,
            label: platformName(value),
            mark: <ChannelLogo id={value} small />,
          }))}
          onChange={(next) => {
            // Has to come before the switch in meaning, too: add writes to the channel of this
            // render, so a typed time stays with the channel that is being left.
            add(time)
            setChannel(next)
          }}
        />
        <div>
          <h3>{t('Tage')}</h3>
          <PillChecks
            label={t('Wochentage')}
            values={weekdays.map(String)}
            options={WEEK.map((day) => ({ value: String(day), label: weekdayLabel(day) }))}
            onChange={(days) => change({ weekdays: days.map(Number) })}
          />
        </div>
        <div>
          <h3>
            {t('Uhrzeiten')}
            {isMoved && ` · ${t('Zeitzone: {zone}', { zone: userTimeZone() })}`}
          </h3>
          <ul className="posting-times-list">
            {times.map((one) => (
              <li key={one}>
                {timeLabel(one)}
                <IconButton
                  icon={X}
                  size="compact"
                  label={t('{time} entfernen', { time: timeLabel(one) })}
                  onClick={() => change({ times: times.filter((other) => other !== one) })}
                />
              </li>
            ))}
            {times.length < MAX_TIMES && (
              <li>
                <form onSubmit={submit}>
                  <TextField
                    type="time"
                    label={t('Uhrzeit hinzufügen')}
                    labelHidden
                    value={time}
                    onChange={setTime}
                  />
                  <IconButton type="submit" icon={Plus} edge label={t('Hinzufügen')} disabled={!time} />
                </form>
              </li>
            )}
          </ul>
          {bestTime && !times.includes(bestTime) && times.length < MAX_TIMES && (
            <Tooltip
              label={t(
                'Gleiche Regel wie unter Ergebnisse: ×N gegenüber deinem typischen Beitrag auf dieser Plattform.',
              )}
            >
              <Button size="compact" look="plain" onClick={() => add(bestTime)}>
                {t('Beste Zeit: {time} übernehmen', { time: timeLabel(bestTime) })}
              </Button>
            </Tooltip>
          )}
        </div>
        <TextField
          type="number"
          className="posting-times-cap"
          label={t('Höchstens pro Tag')}
          hint={
            cap < storedOf(channel).cap
              ? t('Was an einem Tag darüber hinaus schon geplant ist, bleibt ungesendet.')
              : undefined
          }
          min={1}
          max={20}
          value={typedCap ?? String(cap)}
          onChange={(typed) => {
            // The field shows the raw text until it loses the focus, while the cap always gets a
            // valid number: an empty field or 0 gives 1, and 25 gives 20. On blur the text is
            // dropped and the field shows the cap that really holds.
            setTypedCap(typed)
            change({ cap: clamp(Number(typed) || 1, 1, 20) })
          }}
          onBlur={() => setTypedCap(null)}
        />
        <p className="posting-times-note">
          <Icon icon={CalendarClock} size={14} />
          {t('Schon geplante Beiträge behalten ihren Termin. Nichts wird dadurch gesendet.')}
        </p>
      </div>
    </Modal>
  )
}
