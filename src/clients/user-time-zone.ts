interface WithTemporal {
  Temporal?: { Now: { timeZoneId(): string } }
}

/** The zone in which this device's days begin; "UTC" when it can't tell. */
export function userTimeZone(): string {
  try {
    // The first format of a page reads all tables of its language: every start waited 20 ms for that before it showed.
    const { Temporal } = globalThis as WithTemporal
    const timeZone = Temporal?.Now.timeZoneId() ?? Intl.DateTimeFormat().resolvedOptions().timeZone
    // What browsers say where the system's zone can't be read. They count in UTC then, and take no such zone themselves.
    return timeZone && timeZone !== 'Etc/Unknown' ? timeZone : 'UTC'
  } catch {
    return 'UTC'
  }
}
