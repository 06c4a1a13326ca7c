import { AppError } from '../../../src/models/core/app-error.ts'

/** Characters looked at before a text is given up. Garbage full of brackets must not stop the service. */
const maxSteps = 50_000_000

/** Finds the JSON in a model's answer, also when the model talks around it or fences it as code. */
export function extractStructuredJson(answer: string | null | undefined): unknown {
  const text = answer ?? ''
  const core = outermost(text)
  const whole = tryParse(text) ?? tryParse(core) ?? tryParse(repaired(core))
  if (whole) return whole.value
  let steps = 0
  for (let start = 0; start < text.length && steps < maxSteps; start++) {
    if (text[start] !== '{' && text[start] !== '[') continue
    const end = closingPosition(text, start)
    steps += (end ?? text.length) - start
    const span = end === null ? null : tryParse(text.slice(start, end + 1))
    if (span) return span.value
  }
  throw new AppError('KI-Antwort enthielt kein gültiges JSON.')
}

/** From the first bracket to the last one. */
function outermost(text: string): string {
  return text.slice(
    Math.max(text.search(/[[{]/), 0),
    1 + Math.max(text.lastIndexOf('}'), text.lastIndexOf(']')),
  )
}

/** What stands behind a text in JSON, and behind one that may be the name of a field. */
const afterText = /\s*(?:[}\]]|,\s*["{[}\]])/y
const afterName = /\s*(?:[}\]:]|,\s*["{[}\]])/y
const closing = /\s*[}\]]/y

/**
 * Claude ends a German „quotation" with the character that ends the whole text. It can't write another one. Others put a
 * comma behind the last entry, too.
 */
function repaired(text: string): string {
  let escaped = ''
  let before = ''
  let end: RegExp | undefined
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at)
    if (!end) {
      if (character === ',' && endsAt(closing, text, at + 1)) continue
      if (character === '"') end = /[:[]/.test(before) ? afterText : afterName
      else if (character > ' ') before = character
      escaped += character
    } else if (character === '\\') {
      escaped += character + text.charAt(++at)
    } else if (character === '"' && endsAt(end, text, at + 1)) {
      end = undefined
      escaped += character
    } else {
      // No field has such a name.
      if (character === '„') end = afterText
      const isPlain = character !== '"' && character >= ' '
      escaped += isPlain ? character : JSON.stringify(character).slice(1, -1)
    }
  }
  return escaped
}

function endsAt(end: RegExp, text: string, place: number): boolean {
  end.lastIndex = place
  return end.test(text)
}

function tryParse(text: string): { value: unknown } | null {
  try {
    return { value: JSON.parse(text) }
  } catch {
    return null
  }
}

/** Where the bracket at `start` closes, if it does. Brackets of the other kind and those inside strings don't count. */
function closingPosition(text: string, start: number): number | null {
  const open = text[start]
  const close = open === '{' ? '}' : ']'
  let depth = 0
  let inString = false
  for (let at = start; at < text.length; at++) {
    const character = text[at]
    if (inString) {
      if (character === '\\') at++
      else if (character === '"') inString = false
    } else if (character === '"') inString = true
    else if (character === open) depth++
    else if (character === close && --depth === 0) return at
  }
  return null
}
