import { AppError } from '../core/app-error.ts'
import type { JsonRecord } from '../core/json.ts'
import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import { isColor } from './colors.ts'

// One rule per field of a stored record. Input is refused with the first fault found; what is already
// stored is repaired by the same rules, so that its owner can always open and save it.

/** A German sentence, or one that names the field and its value. */
export type Message = string | ((name: string, value: unknown) => string)

export interface FieldRule {
  /** The value as it is stored, or nothing to leave the field out. Throws when it can't be stored. */
  read(value: unknown, name: string): unknown
  /** The nearest value that can be stored; without it, a bad value is left out. */
  repair?(value: unknown): unknown
}

export function rule(accepts: (value: unknown) => boolean, message: Message): FieldRule {
  return {
    read: (value, name) => {
      if (accepts(value)) return value
      throw new AppError(typeof message === 'string' ? message : message(name, value))
    },
  }
}

export function color(message: Message): FieldRule {
  return rule(isColor, message)
}

export function flag(message: Message): FieldRule {
  return rule((value) => typeof value === 'boolean', message)
}

export function oneOf(allowed: readonly string[], message?: Message): FieldRule {
  return rule(
    (value) => allowed.some((option) => option === value),
    message ??
      ((name, value) => `${name} ist ungültig (${JSON.stringify(value)}); erlaubt: ${allowed.join(', ')}.`),
  )
}

export function wholeNumber(min: number, max: number, message: Message): FieldRule {
  return {
    ...rule(
      (value) => isFiniteNumber(value) && Number.isInteger(value) && value >= min && value <= max,
      message,
    ),
    repair: (value) => (isFiniteNumber(value) ? clamp(Math.round(value), min, max) : undefined),
  }
}

export function numberIn(min: number, max: number, decimals: number, message: Message): FieldRule {
  const inRange = rule((value) => isFiniteNumber(value) && value >= min && value <= max, message)
  return {
    read: (value, name) => roundTo(inRange.read(value, name) as number, decimals),
    repair: (value) => (isFiniteNumber(value) ? roundTo(clamp(value, min, max), decimals) : undefined),
  }
}

/** Non-blank text up to a length, stored trimmed. */
export function trimmedText(maxLength: number, message: Message): FieldRule {
  const fits = rule(
    (value) => typeof value === 'string' && value.trim() !== '' && value.length <= maxLength,
    message,
  )
  return { read: (value, name) => (fits.read(value, name) as string).trim() }
}

export function trimmedTexts(maxCount: number, maxLength: number, message: Message): FieldRule {
  const text = trimmedText(maxLength, message)
  const list = rule((value) => Array.isArray(value) && value.length <= maxCount, message)
  return {
    read: (value, name) => (list.read(value, name) as unknown[]).map((entry) => text.read(entry, name)),
  }
}

type Rules<Fields> = { readonly [Key in keyof Required<Fields>]: FieldRule }

/** Checks the fields in the order of their rules, then refuses the first field that has none. */
export function readFields<Fields extends object>(
  rules: Rules<Fields>,
  record: JsonRecord,
  path: string,
  unknownField: Message,
): Fields {
  const fields: JsonRecord = {}
  for (const [key, { read }] of Object.entries<FieldRule>(rules)) {
    const given = record[key]
    if (given === null || given === undefined) continue
    const stored = read(given, `${path}.${key}`)
    if (stored !== undefined) fields[key] = stored
  }
  for (const key of Object.keys(record)) {
    if (!Object.hasOwn(rules, key)) rule(() => false, unknownField).read(record[key], `${path}.${key}`)
  }
  return fields as Fields
}

export function repairFields<Fields extends object>(rules: Rules<Fields>, record: JsonRecord): Fields {
  const fields: JsonRecord = {}
  for (const [key, { read, repair }] of Object.entries<FieldRule>(rules)) {
    const given = record[key]
    if (given === null || given === undefined) continue
    let stored: unknown
    try {
      stored = read(given, key)
    } catch {
      stored = repair?.(given)
    }
    if (stored !== undefined) fields[key] = stored
  }
  return fields as Fields
}
