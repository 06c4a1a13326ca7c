import './SchedulePicker.css'
import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { peekPublicationHistory } from '../../../clients/publication-history-client.ts'
import { nextFreeSlot } from '../../../clients/schedule-client.ts'
import { Button } from '../../../kit/Button.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import { TextField } from '../../../kit/TextField.tsx'
import { slotTime } from '../../../models/planning/slot-time.ts'
import { scheduleWord } from './schedule-word.ts'

const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

/** As a field for date and time holds it, in the user's own time. */
function localValue(time: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  return `${day}T${two(time.getHours())}:${two(time.getMinutes())}`
}

const dayOf = (time: number) => localValue(new Date(time)).slice(0, 10)

/** The next full hour that leaves time to press the button, and has no post yet. */
function nextHour(): Date {
  const time = new Date(Date.now() + 62 * MINUTE_MS)
  time.setMinutes(0, 0, 0)
  const taken = peekPublicationHistory()?.map(({ planned }) => Date.parse(planned?.slotAt ?? ''))
  while (taken?.includes(time.getTime())) time.setTime(time.getTime() + 60 * MINUTE_MS)
  return time
}

function storedValue(value: string): string | null {
  const time = new Date(value)
  return Number.isNaN(time.getTime()) ? null : time.toISOString()
}

export function isAhead(time: string | null): boolean {
  const leftMs = Date.parse(time ?? '') - Date.now()
  return leftMs > MINUTE_MS && leftMs <= 30 * DAY_MS
}

/**
 * With an end, the year has four digits, and what is typed next is the hour. Whole days: a field whose limits change
 * while somebody types in it forgets the half of the year that it has.
 */
export const plannableTimes = () => ({
  min: `${dayOf(Date.now())}T00:00`,
  max: `${dayOf(Date.now() + 30 * DAY_MS)}T23:59`,
})

interface SchedulePickerProps {
  channels: readonly string[]
  busy: boolean
  /** The post itself still lacks something. */
  held: boolean
  /** What that is, translated. */
  lacks: string
  initialSlotAt: string | null
  /** Chosen, but not confirmed yet. */
  onPick: (slotAt: string | null) => void
  onConfirm: (slotAt: string) => void
  onCancel: () => void
  /** Missing where no time is set. */
  onWithout: (() => void) | undefined
}

/** The next free time of the posting rhythm, or one of one's own. */
export function SchedulePicker({
  channels,
  busy,
  held,
  lacks,
  initialSlotAt,
  onPick,
  onConfirm,
  onCancel,
  onWithout,
}: SchedulePickerProps): JSX.Element {
  const { t, locale } = useLocale()
  const [given] = useState(() => (isAhead(initialSlotAt) ? initialSlotAt : null))
  const [mode, setMode] = useState<'next' | 'custom'>(given ? 'custom' : 'next')
  const [custom, setCustom] = useState(() => localValue(given ? new Date(given) : nextHour()))
  /** Undefined until the answer is there. */
  const [next, setNext] = useState<string | null>()
  const asked = channels.join()
  const [round, setRound] = useState(0)

  const typed = storedValue(custom)
  /** Only a time that passes draws the field anew: one that is half typed stays as it is. */
  const [, setPassed] = useState('')

  // Whoever comes back to a dialog that stayed open over night finds a time that is still to come.
  useEffect(() => {
    const look = () => {
      if (next && !isAhead(next)) setRound((last) => last + 1)
      if (typed && !isAhead(typed)) setPassed(typed)
    }
    // A device that sleeps counts no time: one long wait would end hours late.
    const clock = setInterval(look, MINUTE_MS)
    document.addEventListener('visibilitychange', look)
    return () => {
      clearInterval(clock)
      document.removeEventListener('visibilitychange', look)
    }
  }, [next, typed])

  useEffect(() => {
    let current = true
    nextFreeSlot({ channels: asked ? asked.split(',') : [] })
      .then(({ slotAt }) => (typeof slotAt === 'string' ? slotAt : null))
      // A phone that has just woken finds its network a moment later.
      .catch(() => (round > 0 ? undefined : null))
      .then((slotAt) => {
        if (!current || slotAt === undefined) return
        setNext(slotAt)
        if (given || round > 0) return
        if (slotAt) setCustom(localValue(new Date(slotAt)))
        else setMode('custom')
      })
    return () => {
      current = false
    }
  }, [asked, given, round])

  // Only what is seen is planned.
  const timeOf = (each: typeof mode) => (each === 'next' ? (next ?? null) : typed)
  const chosen = timeOf(mode)
  return (
    <div className="publish-schedule" role="group" aria-label={scheduleWord(locale, t)}>
      <Segmented
        label={t('Zeitpunkt')}
        onPanel
        value={mode}
        options={[
          { value: 'next', label: t('Nächster freier Termin'), disabled: !next },
          { value: 'custom', label: t('Eigene Zeit') },
        ]}
        onChange={(value) => {
          setMode(value)
          onPick(timeOf(value))
        }}
      />
      {mode === 'next' ? (
        <p>{next === undefined ? <Spinner /> : next ? slotTime(next, 'long') : t('Noch keine Planzeiten')}</p>
      ) : (
        <TextField
          type="datetime-local"
          label={t('Datum und Uhrzeit')}
          value={custom}
          {...plannableTimes()}
          // It may also have passed while the dialog stood open.
          error={typed && !isAhead(typed) ? t('Termin muss 1 Minute bis 30 Tage in der Zukunft liegen.') : ''}
          onChange={(value) => {
            setCustom(value)
            onPick(storedValue(value))
          }}
        />
      )}
      {held && !busy && lacks && <p role="status">{lacks}</p>}
      <div className="publish-schedule-actions">
        {/* The time that was confirmed is on its way. Only the dialog itself can still stop it. */}
        <Button look="plain" disabled={busy} onClick={onCancel}>
          {t('Abbrechen')}
        </Button>
        {onWithout && (
          <Button disabled={busy} onClick={onWithout}>
            {t('Ohne Termin')}
          </Button>
        )}
        <Button
          look="primary"
          busy={busy}
          disabled={held || !isAhead(chosen)}
          onClick={() => chosen && !isUnseen() && onConfirm(chosen)}
        >
          {scheduleWord(locale, t)}
        </Button>
      </div>
    </div>
  )
}
