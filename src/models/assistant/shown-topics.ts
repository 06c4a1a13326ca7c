const REST = /^\W*\(\+(\d+)\)\W*$/

/** The first topics of a long list, and how many more there are. */
export function shownTopics(topics: readonly unknown[], most: number): readonly unknown[] {
  const left = topics.length - most
  return left > 1 ? [...topics.slice(0, most), `… (+${left})`] : topics
}

/** Whoever names the rest of a shortened list means the topics that it stood for. */
export function wholeTopics(named: readonly string[], stored: readonly string[] = []): string[] {
  return named.flatMap((topic) => {
    const left = Number(REST.exec(topic)?.[1] ?? 0)
    return left > 0 ? stored.slice(-left) : [topic]
  })
}
