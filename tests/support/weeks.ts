/** Midnight between Sunday and Monday, here where the plan is open. */
export function mondayOf(time: string | number): number {
  const day = new Date(time)
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() - ((day.getDay() + 6) % 7)).getTime()
}
