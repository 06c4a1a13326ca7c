/** The zone in which this device's days begin; "UTC" when it can't tell. */
export function userTimeZone(): string {
  try {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
    // What browsers say where the system's zone can't be read. They count in UTC then, and take no such zone themselves.
    return timeZone && timeZone !== 'Etc/Unknown' ? timeZone : 'UTC'
  } catch {
    return 'UTC'
  }
}
