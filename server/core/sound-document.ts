import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { isTimeOfDay } from '../../src/models/planning/posting-rhythm.ts'
import { validTimeZone } from '../../src/models/planning/time-zones.ts'

/** Text that readers take apart, and that stops them when it reads otherwise. */
class Formed {
  readonly usual: string
  readonly fits: (value: string) => boolean
  constructor(usual: string, fits: (value: string) => boolean) {
    this.usual = usual
    this.fits = fits
  }
}

/** A usual value, which also says what kind of value belongs in its place; a list names what its entries are, unless it keeps them all. */
type Usual = string | number | Formed | readonly [Usual?] | { readonly [field: string]: Usual }

const text = ''
const moment = new Formed(new Date(0).toISOString(), (value) => !Number.isNaN(Date.parse(value)))
const timezone = new Formed('UTC', validTimeZone)
const schedule = { times: [new Formed('', isTimeOfDay)], weekdays: [0], timezone } as const

/** What readers of a kind go through without looking. One damaged record would take all others of its page with it. */
const shapes: Readonly<Record<string, Record<string, Usual>>> = {
  automation: {
    topics: { mode: 'list', list: [text], theme: text },
    look: { templateIds: [text], formatIds: [text] },
    channels: [text],
    schedule,
    history: { topics: [text], hooks: [text] },
  },
  'automation-run': { slotAt: moment, events: [{}] },
  'creator-ideas': { ideas: [{}] },
  'metric-daily': { points: [{}] },
  'metric-refresh': { platforms: {} },
  'schedule-job': { accountKeys: {}, attempts: 0, channels: [text], history: [{}], slotAt: moment, timezone },
  storyboard: { slides: [{}] },
}

/** The same of fields that older versions left out, as their readers know. */
const looseShapes: typeof shapes = {
  draft: { title: text, slides: [] },
  job: { keyword: text },
  post: { files: [{}] },
  'posting-rhythm': { ...schedule, cap: 1 },
  // Its pictures stay as many as they are: none may be left out of a post.
  publication: { channels: {}, imagePaths: [] },
  workspace: { brand: text, benefit: text, topics: [text] },
}

/** The same document, or one in which the usual value stands wherever something else can't belong. */
export function soundDocument(kind: string, document: JsonRecord): JsonRecord {
  const [shape, loose] = [shapes[kind], looseShapes[kind]]
  if (loose) {
    const fields = Object.entries(loose).filter(([field]) => document[field] !== undefined)
    return soundRecord(document, Object.fromEntries(fields))
  }
  return shape ? soundRecord(document, shape) : document
}

function soundRecord(record: JsonRecord, shape: Record<string, Usual>): JsonRecord {
  let sound = record
  for (const [field, usual] of Object.entries(shape)) {
    const stored = record[field]
    const value = soundValue(stored, usual)
    if (value !== stored) sound = { ...sound, [field]: value }
  }
  return sound
}

function soundValue(stored: unknown, usual: Usual): unknown {
  if (usual instanceof Formed) return isEntry(stored, usual) ? stored : usual.usual
  if (typeof usual !== 'object') return isEntry(stored, usual) ? stored : usual
  if (!isList(usual)) return soundRecord(recordOf(stored), usual)
  if (!Array.isArray(stored)) return []
  const [like] = usual
  if (like === undefined) return stored
  const fits = (entry: unknown) => isEntry(entry, like)
  return stored.every(fits) ? stored : stored.filter(fits)
}

function isEntry(entry: unknown, like: Usual): boolean {
  if (like instanceof Formed) return typeof entry === 'string' && like.fits(entry)
  return isRecord(like) ? isRecord(entry) : typeof entry === typeof like
}

const isList = (usual: Usual): usual is readonly [Usual?] => Array.isArray(usual)
