import { once } from 'node:events'
import { createServer } from 'node:net'
import { StartRefusal } from './start-refusal.ts'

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
