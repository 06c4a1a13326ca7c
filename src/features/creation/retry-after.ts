import { CLOCK_TIME, type TextValues } from '../../locales/translate.ts'

interface WaitOptions {
  now: number
  /** For times and weekdays. */
  locale: string
  t: (german: string, values?: TextValues) => string
}

/** From when pictures can be made again; empty when that time has passed or nobody knows it. */
export function retryAfterLabel(retryAfter: string | undefined, { now, locale, t }: WaitOptions): string {
  const at = new Date(retryAfter ?? '')
  if (Number.isNaN(at.getTime()) || at.getTime() <= now) return ''
  const time = at.toLocaleTimeString(locale, { ...CLOCK_TIME })
  if (at.toDateString() === new Date(now).toDateString()) return t('Wieder möglich ab {time}', { time })
  const day = at.toLocaleDateString(locale, { weekday: 'long' })
  return t('Wieder möglich {day} ab {time}', { day, time })
}
