import { once } from 'node:events'
import { createServer } from 'node:net'
import { StartRefusal } from './start-refusal.ts'

export function readPort(setting: string | undefined): number {
  const port = Number(setting || 4318)
  if (Number.isInteger(port) && port >= 0 && port <= 65_535) return port
  throw new StartRefusal(`PORT ist „${setting}“. Es muss eine Zahl von 0 bis 65535 sein.`)
}

/**
 * Asked before any data is touched: a second start on the same port would otherwise "repair" what the first one is
 * still working on, and only then find out that it can't listen.
 */
export async function requireFreePort(port: number): Promise<void> {
  const probe = createServer()
  try {
    await once(probe.listen(port, '127.0.0.1'), 'listening')
  } catch (cause) {
    throw new StartRefusal(`Der Port ${port} ist nicht frei. Läuft Radarez schon?`, { cause })
  }
  probe.close()
  await once(probe, 'close')
}
