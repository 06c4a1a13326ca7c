const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** How many days later by the calendar, as people count them: from any hour of today to any hour of tomorrow is one. */
export function calendarDays(from: number, to: number): number {
  // Where the clocks change, a day is an hour longer or shorter.
  return Math.round((midnight(to) - midnight(from)) / 86_400_000)
}
