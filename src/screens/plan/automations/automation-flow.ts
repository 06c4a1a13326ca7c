import type { AutomationInput } from '../../../clients/automations-client.ts'
import type { TextValues } from '../../../locales/translate.ts'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import { oneLine } from '../../../models/core/text.ts'
import {
  type AutomationRun,
  type AutomationSchedule,
  canPostByItself,
  lastEnded,
  MAX_TOPIC_LENGTH,
  MAX_TOPICS,
} from '../../../models/planning/automation.ts'
import type { ListedAutomation } from '../../../models/planning/automation-views.ts'
import type { AutopilotOutcome } from '../../../models/planning/autopilot-state.ts'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'

// What the editor of an automation and its card say. Texts are German.

type Translate = (german: string, values?: TextValues) => string

const fillIn: Translate = (german, values = {}) =>
  Object.entries(values).reduce((text, [name, value]) => text.replaceAll(`{${name}}`, String(value)), german)

export const STEPS = ['topics', 'look', 'review'] as const
export type AutomationStep = (typeof STEPS)[number]
export const STEP_TITLES: Readonly<Record<AutomationStep, string>> = {
  topics: 'Thema',
  look: 'Look',
  review: 'Prüfen',
}

/** Monday first; 0 is Sunday. */
export const WEEK = [1, 2, 3, 4, 5, 6, 0] as const

export const BACKGROUND_SOURCES = ['pinterest', 'collections', 'upload', 'ai', 'starter'] as const
export type BackgroundSource = (typeof BACKGROUND_SOURCES)[number]

/** Why a run gave no draft, by its code. */
export const FAILURE_TEXT: Readonly<Record<string, string>> = {
  'ai-key': 'KI-Anbieter prüfen',
  'topics-exhausted': 'Alle Themen sind verwendet',
  'no-photos': 'Keine Fotos gefunden',
  network: 'Keine Verbindung',
  timeout: 'Zeitüberschreitung',
  'rate-limited': 'Anbieter ausgelastet',
  'creation-busy': 'Eine andere Erstellung lief',
  interrupted: 'Unterbrochen',
  'creation-blocked': 'Erstellung angehalten',
  'look-missing': 'Der Look fehlt',
  cancelled: 'Abgebrochen',
  error: 'Nicht erstellt',
}
export const failureText = (code = 'error'): string => FAILURE_TEXT[code] ?? 'Nicht erstellt'

/** What went another way than asked for. */
export const NOTICE_TEXT: Readonly<Record<string, string>> = {
  'collection-empty': 'Sammlung war leer, Startfotos verwendet',
  'image-limit': 'Vorlagenfotos verwendet · Bild-Limit erreicht',
  'images-failed': 'Vorlagenfotos verwendet · Bilder konnten nicht erstellt werden',
}

/** "a, b und c". */
export function joinList(items: readonly string[], t: Translate = fillIn): string {
  const named = items.filter(Boolean)
  const last = named.at(-1) ?? ''
  return named.length < 2 ? last : `${named.slice(0, -1).join(', ')} ${t('und')} ${last}`
}

/** "09:00" reads "9:00". */
export const timeLabel = (time: string): string => time.replace(/^0(?=\d)/, '')

interface ScheduleWords {
  t?: Translate
  /** The short name of a weekday. */
  dayLabel?: (weekday: number) => string
  timeFormat?: (time: string) => string
}

export function weekdaysPhrase(
  weekdays: readonly number[],
  { t = fillIn, dayLabel = String }: ScheduleWords = {},
): string {
  const days = WEEK.filter((day) => weekdays.includes(day))
  if (days.length === 0) return ''
  if (days.length === WEEK.length) return t('Jeden Tag')
  const runs: (typeof days)[] = []
  for (const day of days) {
    const run = runs.at(-1)
    // In this order, so that Sunday and Monday are no neighbours.
    if (run && WEEK.indexOf(day) === WEEK.indexOf(run.at(-1)!) + 1) run.push(day)
    else runs.push([day])
  }
  const parts = runs.flatMap((run) =>
    run.length < 3 ? run.map(dayLabel) : [`${dayLabel(run[0]!)}–${dayLabel(run.at(-1)!)}`],
  )
  return t('Jeden {days}', { days: joinList(parts, t) })
}

export interface AutomationIssue {
  /** Where it is put right. */
  step: AutomationStep
  message: string
}

type KnownCollection = Pick<ImageCollection, 'id' | 'name' | 'items'>

/** What still keeps an automation from starting, in the order of the steps. */
export function automationIssues(
  value: AutomationInput,
  {
    topics = value.topics.list,
    collections = [],
  }: { topics?: readonly string[]; collections?: readonly KnownCollection[] } = {},
): AutomationIssue[] {
  const { look, images, cta, schedule, channels } = value
  const issues: AutomationIssue[] = []
  const check = (step: AutomationStep, isWrong: boolean, message: string) => {
    if (isWrong) issues.push({ step, message })
  }
  const isList = value.topics.mode === 'list'
  check('topics', isList && topics.length === 0, 'Wähle mindestens ein Thema')
  // The service would leave out the last ones, which are the new ones, and the ends of long ones.
  const isFull = new Set(topics).size > MAX_TOPICS
  check('topics', isList && isFull, 'Streiche alte Themen: Höchstens 60 passen')
  const isLong = topics.some((topic) => oneLine(topic).length > MAX_TOPIC_LENGTH)
  check('topics', isList && isLong, 'Kürze lange Themen auf 160 Zeichen')
  check('topics', !isList && !value.topics.theme.trim(), 'Beschreib kurz, worum es gehen soll')

  const hasTemplate = look.templateIds.length + look.formatIds.length > 0
  check('look', !hasTemplate && images !== 'ai', 'Wähle eine Vorlage oder „Eigene Kombination“')
  check('look', cta.enabled && !cta.text.trim(), 'Schreib einen Text für die letzte Slide')
  if (images === 'collection') {
    const named = collectionIds(value)
    const found = named.map((id) => collections.find((collection) => collection.id === id))
    if (named.length === 0) check('look', true, 'Wähle Fotos aus')
    else if (found.includes(undefined)) check('look', true, 'Diese Sammlung gibt es nicht mehr')
    else check('look', !found.some((one) => one?.items.length), 'Die gewählte Sammlung ist noch leer')
  }

  const hasOwnTimes = schedule.source !== 'rhythm'
  check('review', hasOwnTimes && schedule.times.length === 0, 'Wähle mindestens eine Uhrzeit')
  check('review', hasOwnTimes && schedule.weekdays.length === 0, 'Wähle mindestens einen Wochentag')
  check('review', channels.length === 0, 'Wähle mindestens einen Kanal')
  const isOnlyYouTube = channels.length > 0 && !canPostByItself(channels)
  check('review', value.delivery === 'autopilot' && isOnlyYouTube, 'Autopilot braucht TikTok oder Instagram')
  check('review', !value.name.trim(), 'Gib der Automation einen Namen')
  return issues
}

function collectionIds({ collections }: Pick<AutomationInput, 'collections'>): string[] {
  return [...new Set([collections?.hook ?? '', collections?.body ?? ''])].filter(Boolean)
}

/** Whether an automation may go on posting by itself: its owner has agreed to each of its channels. */
export function autopilotCovers({ delivery, autopilot, channels }: AutomationInput): boolean {
  const agreed = autopilot?.channels
  return (
    delivery === 'autopilot' &&
    Array.isArray(agreed) &&
    canPostByItself(channels) &&
    channels.every((channel) => agreed.includes(channel))
  )
}

export interface CardLine {
  tone: 'ok' | 'warn' | 'err' | 'run'
  key: string
  values: Record<string, string>
}

/** What became of the last draft that was to go out by itself. */
export function autopilotCardLine(
  { lastAutopilot }: { lastAutopilot: (AutopilotOutcome & { slotAt: string; final?: boolean }) | null },
  { reasons, when }: { reasons: Readonly<Record<string, string>>; when: (slotAt: string) => string },
): CardLine | null {
  switch (lastAutopilot?.status) {
    case 'scheduled':
      return {
        tone: 'ok',
        key: 'Autopilot: geplant für {when}',
        values: { when: when(lastAutopilot.slotAt) },
      }
    case 'paused': {
      const { final, code, channel } = lastAutopilot
      return {
        tone: final ? 'err' : 'warn',
        key: reasons[code ?? ''] ?? 'Autopilot pausiert',
        values: { channel: channel ? platformName(channel) : '' },
      }
    }
    case 'preparing':
    case 'prepared':
      return { tone: 'run', key: 'Autopilot bereitet vor …', values: {} }
    default:
      return null
  }
}

const itemsOf = (value: AutomationInput, collections: readonly KnownCollection[]) =>
  collectionIds(value).flatMap((id) => collections.find((one) => one.id === id)?.items ?? [])

/** Where the photos come from, as people choose it. */
export function backgroundSourceOf(
  value: AutomationInput,
  collections: readonly KnownCollection[] = [],
): BackgroundSource {
  if (value.images === 'ai' || value.images === 'starter') return value.images
  if (value.images === 'own') return 'upload'
  const items = itemsOf(value, collections)
  const areAll = (source: string) => items.length > 0 && items.every((item) => item.source === source)
  return areAll('pinterest') ? 'pinterest' : areAll('upload') ? 'upload' : 'collections'
}

export type CollectionRole = 'all' | 'hook' | 'body'

export function linkCollection<Value extends AutomationInput>(
  value: Value,
  id: string,
  { role = 'all' }: { role?: CollectionRole } = {},
): Value {
  const { hook = '', body = '' } = value.collections ?? {}
  const collections = { hook: role === 'body' ? hook : id, body: role === 'hook' ? body : id }
  return { ...value, images: 'collection', collections }
}

/** The first slide takes its photo from another collection than the rest. */
export function splitBackgrounds({ images, collections }: AutomationInput): boolean {
  const { hook, body } = collections ?? {}
  return images === 'collection' && Boolean(hook && body) && hook !== body
}

/** The photos that will be used: the first ones, and how many there are. */
export function chosenImages(
  value: AutomationInput,
  collections: readonly KnownCollection[],
  { limit = 12 } = {},
): { urls: string[]; total: number } {
  if (value.images !== 'collection') return { urls: [], total: 0 }
  const urls = [...new Set(itemsOf(value, collections).map(({ url }) => url))]
  return { urls: urls.slice(0, limit), total: urls.length }
}

export function lastFailureLine(
  { lastFailure }: Pick<ListedAutomation, 'lastFailure'>,
  t: Translate = fillIn,
): string | null {
  if (!lastFailure) return null
  const { code, message } = lastFailure
  if (code === 'cancelled') return t('Letzter Lauf von dir gestoppt')
  const isVague = !FAILURE_TEXT[code] || code === 'creation-blocked' || code === 'error'
  const reason = isVague && message ? message : failureText(code)
  return t('Letzter Lauf fehlgeschlagen: {reason}', { reason: t(reason) })
}

/** What went another way in the newest draft. German. */
export const lastNotice = ({ runs }: Pick<ListedAutomation, 'runs'>): string | undefined =>
  NOTICE_TEXT[lastEnded(runs)?.notice?.code ?? '']

export type TestRunView =
  | { state: 'idle' }
  | { state: 'working' }
  | { state: 'ready'; draftId: string | undefined; notice: string | null }
  | { state: 'failed'; code: string; message: string }

/** A run as far as a trial shows it. */
export type TestRun = Pick<AutomationRun, 'state'> &
  Partial<Pick<AutomationRun, 'id' | 'draftId' | 'notice'>> & {
    error?: { code?: string | null; message?: string } | null
  }

export function testRunView(run: TestRun | null | undefined): TestRunView {
  switch (run?.state) {
    case undefined:
      return { state: 'idle' }
    case 'queued':
    case 'generating':
      return { state: 'working' }
    case 'ready':
      return { state: 'ready', draftId: run.draftId, notice: run.notice?.code ?? null }
    case 'failed':
      return { state: 'failed', code: run.error?.code || 'error', message: run.error?.message ?? '' }
    default:
      return { state: 'failed', code: 'cancelled', message: '' }
  }
}

/** "Jeden Mo–Fr um 9:00 und 18:00 entsteht ein Entwurf für TikTok". Empty without times. */
export function scheduleSummary(
  {
    times,
    weekdays,
    channels = [],
  }: Pick<AutomationSchedule, 'times' | 'weekdays'> & { channels?: readonly string[] },
  words: ScheduleWords = {},
): string {
  const { t = fillIn, timeFormat = timeLabel } = words
  const days = weekdaysPhrase(weekdays, words)
  if (!days || times.length === 0) return ''
  const values = { days, times: joinList([...new Set(times)].sort().map(timeFormat), t) }
  if (channels.length === 0) return t('{days} um {times} entsteht ein Entwurf', values)
  const names = joinList(channels.map(platformName), t)
  return t('{days} um {times} entsteht ein Entwurf für {channels}', { ...values, channels: names })
}

export function draftsPerWeek({ times, weekdays }: Pick<AutomationSchedule, 'times' | 'weekdays'>): number {
  return new Set(times).size * new Set(weekdays).size
}
