import { type JsonRecord, listOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'

const REST = /^\W*\(\+(\d+)\)\W*$/

/** How many topics a shortened list stands for at its end. */
const restOf = (topic: unknown) => Number(REST.exec(textForm(topic))?.[1] ?? 0)

/** The first topics of a long list, and how many more there are. */
export function shownTopics(topics: readonly unknown[], most: number): readonly unknown[] {
  // It may have been shortened before.
  const rest = restOf(topics.at(-1))
  const left = topics.length - most + (rest && rest - 1)
  return topics.length > most && left > 1 ? [...topics.slice(0, most), `… (+${left})`] : topics
}

/** How many topics of each automation are named where not all of them have room. */
const SHORTER_LISTS = [20, 8, 3]

/** Automations with as many of their topics as have room. */
export function withShownTopics(
  automations: readonly JsonRecord[],
  haveRoom: (automations: readonly JsonRecord[]) => boolean,
): readonly JsonRecord[] {
  let shown = automations
  for (const most of SHORTER_LISTS) {
    if (haveRoom(shown)) break
    shown = automations.map((automation) => ({
      ...automation,
      topics: shownTopics(listOf(automation.topics), most),
    }))
  }
  return shown
}

/** Whoever names the rest of a shortened list means the topics that it stood for. */
export function wholeTopics(named: readonly string[], stored: readonly string[] = []): string[] {
  return named.flatMap((topic) => {
    const left = restOf(topic)
    return left > 0 ? stored.slice(-left) : [topic]
  })
}
