import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'

/** A usual value, which also says what kind of value belongs in its place; a list names what its entries are. */
type Usual = string | number | readonly [Usual] | { readonly [field: string]: Usual }

const text = ''
const schedule = { times: [text], weekdays: [0], timezone: 'UTC' } as const

/** What readers of a kind go through without looking. One damaged record would take all others of its page with it. */
const shapes: Readonly<Record<string, Record<string, Usual>>> = {
  automation: {
    topics: { mode: 'list', list: [text], theme: text },
    look: { templateIds: [text], formatIds: [text] },
    channels: [text],
    schedule,
    history: { topics: [text], hooks: [text] },
  },
  'automation-run': { slotAt: new Date(0).toISOString() },
  'creator-ideas': { ideas: [{}] },
  'metric-daily': { points: [{}] },
  'metric-refresh': { platforms: {} },
  storyboard: { slides: [{}] },
}

/** The same of fields that older versions left out, as their readers know. */
const looseShapes: typeof shapes = {
  job: { keyword: text },
  post: { files: [{}] },
  'posting-rhythm': { ...schedule, cap: 1 },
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
  if (typeof usual !== 'object') return typeof stored === typeof usual ? stored : usual
  if (!isList(usual)) return soundRecord(recordOf(stored), usual)
  if (!Array.isArray(stored)) return []
  const [like] = usual
  const isEntry = (entry: unknown) => (isRecord(like) ? isRecord(entry) : typeof entry === typeof like)
  return stored.every(isEntry) ? stored : stored.filter(isEntry)
}

const isList = (usual: Usual): usual is readonly [Usual] => Array.isArray(usual)
