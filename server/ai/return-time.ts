/** Says from when a used-up allowance can be used again, on the clock of this computer. */
export function returnTime(at: Date): string {
  // Not a minute too early.
  const end = new Date(Math.ceil(at.getTime() / 60_000) * 60_000)
  const time = end.toLocaleTimeString('de-DE', { timeStyle: 'short' })
  return end.toDateString() === new Date().toDateString()
    ? `ab ${time} Uhr`
    : `am ${end.getDate()}.${end.getMonth() + 1}. ab ${time} Uhr`
}
