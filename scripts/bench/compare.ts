/**
 * Turns raw measurements into verdicts with a goal in words. A fixed limit needs one comparison;
 * against a bare counterpart, both sides are measured in alternation, each round gives one ratio
 * or difference, and the median of those decides. The medians shown for the two sides are taken
 * separately, so dividing or subtracting them need not give the figure in the goal.
 */
export interface Benchmark {
  name: string
  unit: string
  ours: number
  bare: number
  /** What is asked for, in words. */
  goal: string
  met: boolean
}

/** The middle one of several measurements: a busy machine spoils the outer ones. */
export function median(values: readonly number[]): number {
  // Sorts a copy. An even count gives the upper of the two middle values, so [1, 2, 3, 4] gives 3;
  // an empty list gives NaN, which meets no goal.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

export function atMost(name: string, unit: string, ours: number, limit: number): Benchmark {
  return { name, unit, ours, bare: 0, goal: `at most ${limit} ${unit}`, met: ours <= limit }
}

interface Rates {
  name: string
  unit: string
  /** Measured in turns, so that both see the same machine. */
  ours: () => Promise<number>
  bare: () => Promise<number>
  atLeast: number
  rounds?: number
}

export async function compareRates({
  name,
  unit,
  ours,
  bare,
  atLeast,
  rounds = 5,
}: Rates): Promise<Benchmark> {
  const pairs: { ours: number; bare: number }[] = []
  // One unrecorded call each keeps the cost of a first call out of the rounds.
  await ours()
  await bare()
  for (let round = 0; round < rounds; round++) pairs.push({ ours: await ours(), bare: await bare() })
  const share = median(pairs.map((pair) => pair.ours / pair.bare))
  return {
    name,
    unit,
    ours: median(pairs.map((pair) => pair.ours)),
    bare: median(pairs.map((pair) => pair.bare)),
    goal: `${Math.round(share * 100)} % of bare, at least ${atLeast * 100} %`,
    met: share >= atLeast,
  }
}

interface Times {
  name: string
  ours: () => Promise<number>
  bare: () => Promise<number>
  atMostMoreMs: number
  rounds?: number
}

export async function compareTimes({
  name,
  ours,
  bare,
  atMostMoreMs,
  rounds = 7,
}: Times): Promise<Benchmark> {
  const pairs: { ours: number; bare: number }[] = []
  for (let round = 0; round < rounds; round++) pairs.push({ ours: await ours(), bare: await bare() })
  const more = median(pairs.map((pair) => pair.ours - pair.bare))
  return {
    name,
    unit: 'ms',
    ours: median(pairs.map((pair) => pair.ours)),
    bare: median(pairs.map((pair) => pair.bare)),
    goal: `${Math.round(more)} ms more than bare, at most ${atMostMoreMs} ms`,
    met: more <= atMostMoreMs,
  }
}
