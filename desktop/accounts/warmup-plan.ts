import type { Warmup, WarmupDay, WarmupRecord } from '../../src/models/bridge/account-types.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { TIKTOK_ORIGIN } from '../window/addresses.ts'

// Five days in which the owner of a new TikTok account gets to know it. People do every step themselves.

const FOR_YOU_URL = `${TIKTOK_ORIGIN}/foryou`
const KEYWORD_LIMIT = 5
const KEYWORD_LENGTH = 60
const LONGEST_SESSION_MINUTES = 240
const LONGEST_DAY_MINUTES = 600
const DAY_MS = 86_400_000

const everyday = [
  { id: 'session', text: '10 bis 15 Minuten schauen, am besten am Stück.' },
  { id: 'search', text: 'Nach 2 Begriffen aus deiner Nische suchen und Beiträge ansehen.' },
  { id: 'follow', text: 'Ein paar echten Creatorn aus deiner Nische folgen.' },
]

/** The interface translates the texts. */
export const WARMUP_PLAN: readonly WarmupDay[] = [
  {
    day: 1,
    minutes: 10,
    items: [
      { id: 'profile', text: 'Profilbild hochladen und eine kurze Bio schreiben.' },
      { id: 'foryou', text: 'Etwa 10 Minuten im For-You-Feed schauen.' },
      { id: 'watch', text: 'Beiträge aus deiner Nische bis zum Ende ansehen.' },
      { id: 'like', text: 'Ein paar Beiträge liken, die dir wirklich gefallen.' },
    ],
  },
  { day: 2, minutes: 15, items: [...everyday, { id: 'nopost', text: 'Heute noch nichts posten.' }] },
  { day: 3, minutes: 15, items: everyday, note: 'Ab heute kannst du posten, wenn du so weit bist.' },
  { day: 4, minutes: 15, items: everyday },
  { day: 5, minutes: 15, items: everyday },
]

const WARMUP_DAYS = WARMUP_PLAN.length
const ITEM_COUNT = WARMUP_PLAN.reduce((count, { items }) => count + items.length, 0)

function cleanKeyword(value: unknown): string {
  const words = oneLine(textForm(value).replace(/[\u0000-\u001f\u007f]/g, ' '))
  return clipText(words, KEYWORD_LENGTH)
}

/** From a list, or from a text with a keyword per line or between commas. */
export function cleanKeywords(values: unknown): string[] {
  const entries: unknown[] = Array.isArray(values) ? values : textForm(values).split(/[\r\n,]/)
  const keywords = new Map<string, string>()
  for (const keyword of entries.map(cleanKeyword)) {
    const key = keyword.toLocaleLowerCase()
    if (keyword && !keywords.has(key)) keywords.set(key, keyword)
  }
  return [...keywords.values()].slice(0, KEYWORD_LIMIT)
}

/** The only pages that a warm-up opens. */
export function warmupPageUrl(page: unknown, query: unknown): string {
  if (page === 'foryou') return FOR_YOU_URL
  if (page !== 'search') throw new Error('Diese Seite ist für das Aufwärmen nicht vorgesehen.')
  const keyword = cleanKeyword(query)
  if (!keyword) throw new Error('Gib einen Suchbegriff ein.')
  return `${TIKTOK_ORIGIN}/search?${new URLSearchParams({ q: keyword })}`
}

const isTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value))

/** What was stored, as far as the plan knows it. Null without a start. */
export function normalizeWarmup(value: unknown): WarmupRecord | null {
  if (!isRecord(value) || !isTime(value.startedAt)) return null
  const storedChecks = recordOf(value.checked)
  const storedMinutes = recordOf(value.minutes)
  const record: WarmupRecord = {
    startedAt: value.startedAt,
    checked: {},
    minutes: {},
    keywords: cleanKeywords(value.keywords),
  }
  for (const { day, items } of WARMUP_PLAN) {
    const ticked = storedChecks[day]
    const known = items.flatMap(({ id }) => (Array.isArray(ticked) && ticked.includes(id) ? [id] : []))
    if (known.length > 0) record.checked[day] = known
    const minutes = Math.trunc(Number(storedMinutes[day]))
    if (minutes > 0 && minutes < Number.POSITIVE_INFINITY) {
      record.minutes[day] = Math.min(minutes, LONGEST_DAY_MINUTES)
    }
  }
  if (isTime(value.finishedAt)) record.finishedAt = value.finishedAt
  return record
}

/** One change from the checklist. Null when the warm-up is deleted. */
export function applyWarmupUpdate(current: unknown, update: JsonRecord, now: string): WarmupRecord | null {
  if (update.reset === true) return null
  const started = { startedAt: isTime(now) ? now : new Date().toISOString() }
  const record = normalizeWarmup(current) ?? (update.start === true ? normalizeWarmup(started) : null)
  if (!record) throw new Error('Das Aufwärmen wurde noch nicht gestartet.')
  if (update.keywords !== undefined) record.keywords = cleanKeywords(update.keywords)
  if (update.day !== undefined) updateDay(record, update)

  if (countTicks(record) < ITEM_COUNT) delete record.finishedAt
  else record.finishedAt ??= isTime(now) ? now : new Date().toISOString()
  return record
}

function updateDay(record: WarmupRecord, { day: wanted, item, done, addMinutes }: JsonRecord): void {
  const plan = WARMUP_PLAN.find(({ day }) => day === Number(wanted))
  if (!plan) throw new Error('Diesen Tag gibt es im Plan nicht.')
  const { day, items } = plan
  if (item !== undefined) {
    if (!items.some(({ id }) => id === item)) throw new Error('Diesen Punkt gibt es im Plan nicht.')
    const before = record.checked[day] ?? []
    const ticked = items
      .map(({ id }) => id)
      .filter((id) => (id === item ? done !== false : before.includes(id)))
    if (ticked.length > 0) record.checked[day] = ticked
    else delete record.checked[day]
  }
  if (addMinutes !== undefined) {
    const minutes = Math.trunc(Number(addMinutes))
    if (!(minutes >= 0 && minutes <= LONGEST_SESSION_MINUTES)) throw new Error('Ungültige Minutenzahl.')
    const total = (record.minutes[day] ?? 0) + minutes
    if (total > 0) record.minutes[day] = Math.min(total, LONGEST_DAY_MINUTES)
  }
}

function countTicks({ checked }: WarmupRecord): number {
  return Object.values(checked).flat().length
}

/** Days change at midnight, where the user is. */
function warmupDay(startedAt: string, now: string): number {
  const midnight = (time: string) => new Date(time).setHours(0, 0, 0, 0)
  const daysSince = Math.round((midnight(now) - midnight(startedAt)) / DAY_MS)
  return Number.isNaN(daysSince) ? 1 : clamp(daysSince + 1, 1, WARMUP_DAYS)
}

export function publicWarmup(value: unknown, now: string): Warmup | null {
  const record = normalizeWarmup(value)
  if (!record) return null
  return {
    ...record,
    day: warmupDay(record.startedAt, now),
    days: WARMUP_DAYS,
    completed: countTicks(record),
    total: ITEM_COUNT,
    done: record.finishedAt !== undefined,
  }
}
