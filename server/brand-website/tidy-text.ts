import { clipText } from '../../src/models/core/clip-text.ts'
import { oneLine } from '../../src/models/core/text.ts'

/** One line without doubled blanks. */
export function tidyText(value: unknown, limit = 500): string {
  return clipText(oneLine(value), limit)
}
