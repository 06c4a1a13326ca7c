import type { JsonRecord } from '../../src/models/core/json.ts'

/** A list of records that live, unchanged, until they are written again. */
export class SharedRecords {
  readonly records: readonly JsonRecord[]

  constructor(records: readonly JsonRecord[]) {
    this.records = records
  }
}

interface Group {
  records: readonly JsonRecord[]
  text: Buffer
}

/** Remembered under the first record of each group. */
const groups = new WeakMap<JsonRecord, Group>()

/**
 * The JSON text of an object, in pieces. Shared records are written in groups whose text is remembered: after one
 * change in a large library only one group is written anew, and the rest is neither written nor copied.
 */
export function writeStateBody(fields: Readonly<Record<string, unknown>>): Buffer[] {
  const pieces: Buffer[] = []
  let text = '{'
  for (const [name, value] of Object.entries(fields)) {
    text += `${text.endsWith('{') ? '' : ','}${JSON.stringify(name)}:`
    if (!(value instanceof SharedRecords)) {
      text += JSON.stringify(value)
      continue
    }
    text += '['
    for (const [index, group] of groupsOf(value.records).entries()) {
      pieces.push(Buffer.from(index === 0 ? text : ','), textOf(group))
      text = ''
    }
    text += ']'
  }
  pieces.push(Buffer.from(`${text}}`))
  return pieces
}

function textOf(records: readonly JsonRecord[]): Buffer {
  const first = records[0]!
  const known = groups.get(first)
  const unchanged =
    known?.records.length === records.length &&
    records.every((record, index) => record === known.records[index])
  if (unchanged) return known.text
  const text = Buffer.from(JSON.stringify(records).slice(1, -1))
  groups.set(first, { records, text })
  return text
}

/** About 32 records each. Where a group ends depends on the ids alone, so a new record shifts no other group. */
function groupsOf(records: readonly JsonRecord[]): JsonRecord[][] {
  const found: JsonRecord[][] = []
  let group: JsonRecord[] = []
  for (const record of records) {
    group.push(record)
    if (endsGroup(String(record.id))) {
      found.push(group)
      group = []
    }
  }
  if (group.length > 0) found.push(group)
  return found
}

function endsGroup(id: string): boolean {
  let hash = 0
  for (let at = Math.max(0, id.length - 8); at < id.length; at++) hash = (hash * 31 + id.charCodeAt(at)) | 0
  return ((hash ^ (hash >>> 15)) & 31) === 0
}
