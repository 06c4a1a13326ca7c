/*
 * Checks the choices sent with a request for an own version, fills in defaults and tells whether
 * two sets of choices amount to the same. normalizeRemixOptions stops at the first choice that
 * can't be done and throws an AppError whose message is meant for the person. Comparing doesn't
 * need checked input, as it reduces both sides to plain lists first.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { oneLine } from '../../src/models/core/text.ts'
import {
  MAX_HIGHLIGHT_LENGTH,
  MAX_REMIX_INSTRUCTIONS,
  REMIX_OPTIONS_VERSION,
  REMIX_PHOTOS,
  type RemixOptions,
} from '../../src/models/remix/remix-options.ts'
import { REMIX_MODES } from '../../src/models/remix/remix-request.ts'

const optionFields = ['mode', 'highlight', 'variants', 'keepHook', 'stickers', 'photos', 'instructions']

/** Whether a request asks for an own version with choices; without any, an older kind of version is made. */
export function hasRemixOptions(request: unknown): boolean {
  // A field set to null still counts as a choice; only undefined is missing.
  return isRecord(request) && optionFields.some((field) => request[field] !== undefined)
}

/** What a person chose, checked; refuses what can't be done. */
export function normalizeRemixOptions(input: unknown): RemixOptions {
  const given = recordOf(input)
  // "||" lets an empty mode mean "format"; an unknown one finds nothing and is refused.
  const mode = REMIX_MODES.find((known) => known === (given.mode || 'format'))
  if (!mode) throw new AppError('Unbekannter Remix-Modus.')
  const highlight = readHighlight(given.highlight)
  // Numbers may come as text: "2" is taken, while "" becomes 0 and is refused.
  const variants = Number(given.variants ?? 1)
  if (variants !== 1 && variants !== 2) throw new AppError('Es sind eine oder zwei Varianten möglich.')
  const keepHook = readSwitch(given.keepHook, '„Hook-Struktur behalten" muss an oder aus sein.')
  const stickers = readSwitch(given.stickers, '„Sticker & Grafiken übernehmen" muss an oder aus sein.')
  const photos = REMIX_PHOTOS.find((known) => known === (given.photos ?? 'source'))
  if (!photos) throw new AppError('Unbekannte Foto-Auswahl.')
  const instructions = normalizeInstructionsText(given.instructions)
  // The last two fields are left out rather than stored empty, and sourceLanguage is kept only for
  // "faithful".
  return {
    version: REMIX_OPTIONS_VERSION,
    mode,
    highlight,
    variants,
    keepHook,
    stickers,
    photos,
    ...(mode === 'faithful' && given.sourceLanguage === true && { sourceLanguage: true }),
    ...(instructions && { instructions }),
  }
}

export function normalizeInstructionsText(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value !== 'string') throw new AppError('Die Anweisungen müssen Text sein.')
  // Measured as sent, before white space is reduced, so spaces count here; readHighlight measures
  // afterwards.
  if (value.length > MAX_REMIX_INSTRUCTIONS) {
    throw new AppError('Die Anweisungen dürfen höchstens 600 Zeichen lang sein.')
  }
  return oneLine(value)
}

function readHighlight(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value !== 'string') throw new AppError('Der Schwerpunkt muss Text sein.')
  const highlight = oneLine(value)
  if (highlight.length <= MAX_HIGHLIGHT_LENGTH) return highlight
  throw new AppError('Der Schwerpunkt darf höchstens 300 Zeichen lang sein.')
}

/**
 * A missing switch is on. Text such as "no" is refused, since it would otherwise pass as true.
 */
function readSwitch(value: unknown, refusal: string): boolean {
  if (value === undefined || value === null) return true
  if (typeof value !== 'boolean') throw new AppError(refusal)
  return value
}

/** Whether two requests come to the same version, so that the second one needs no work of its own. */
export function sameRemixOptions(left: unknown, right: unknown): boolean {
  // Lists have a fixed order, so the JSON doesn't depend on the order of keys in the options.
  const [one, other] = [left, right].map((options) => JSON.stringify(compared(recordOf(options))))
  return one === other
}

/**
 * Defaults are filled in so that a missing switch equals true and a missing count equals 1. A
 * missing mode stays null and therefore differs from "format".
 */
function compared({ mode, highlight, variants, keepHook, stickers, photos, instructions }: JsonRecord) {
  return [
    mode ?? null,
    oneLine(highlight),
    Number(variants) || 1,
    keepHook !== false,
    stickers !== false,
    photos === 'mood',
    oneLine(instructions),
  ]
}
