import type { AssistantAction } from '../models/assistant/assistant-actions.ts'
import { listOf, recordsOf } from '../models/core/json.ts'

/**
 * The assistant names slides by number, as they stood when it was asked. This gives their numbers of now; a slide that
 * is gone gets 0.
 */
export function withPresentNumbers(
  action: AssistantAction,
  asked: readonly number[],
  present: readonly number[],
): AssistantAction {
  const { slide, changes, slides, position, ...args } = action.args
  const presentNumber = (number: unknown) => {
    const key = asked[Number(number) - 1]
    return key === undefined ? number : present.indexOf(key) + 1
  }
  /** A new slide comes before the one of that number, or the next that is left. */
  const presentPlace = () => {
    const place = Number.parseInt(String(position), 10)
    if (asked[place - 1] === undefined) return position
    const next = asked.slice(place - 1).find((key) => present.includes(key))
    return next === undefined ? 'end' : present.indexOf(next) + 1
  }
  return {
    ...action,
    args: {
      ...args,
      ...(position !== undefined && { position: presentPlace() }),
      ...(slide !== undefined && { slide: presentNumber(slide) }),
      ...(changes !== undefined && {
        changes: recordsOf(changes).map((change) => ({ ...change, slide: presentNumber(change.slide) })),
      }),
      ...(slides !== undefined && { slides: listOf(slides).map(presentNumber) }),
    },
  }
}

/** True when an action is for slides of which none is left. */
export function isForGoneSlides({ args }: AssistantAction): boolean {
  const numbers = [args.slide, ...recordsOf(args.changes).map(({ slide }) => slide), ...listOf(args.slides)]
  const named = numbers.filter((number) => number !== undefined)
  return named.length > 0 && named.every((number) => number === 0)
}

/** Of a slide that the assistant itself has removed, only the number is left. */
const REMOVED = 0
/** One that it could not add is counted all the same by what follows. */
const MISSING = -1

/** Those after it keep their number: whoever wants the second and the third removed names both as they stood. */
export function withRemovedSlide(numbered: readonly number[], slide: unknown): readonly number[] {
  return numbered.map((key, index) => (index + 1 === Number(slide) ? REMOVED : key))
}

/**
 * Counts on after the assistant itself has added a slide, or tried to. It has the number that it was given, in place of one
 * that the assistant removed: then the others keep theirs.
 */
export function withAddedSlide(
  numbered: readonly number[],
  before: readonly number[],
  after: readonly number[],
  position: unknown,
): readonly number[] {
  const added = after.find((key) => !before.includes(key)) ?? MISSING
  const named = Number.parseInt(String(position), 10) - 1
  const end = numbered.findLastIndex((key) => key !== REMOVED) + 1
  const place = numbered[named] === undefined ? end : named
  return numbered.toSpliced(place, numbered[place] === REMOVED ? 1 : 0, added)
}
