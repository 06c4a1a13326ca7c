export interface InvokeEvent {
  sender: object
  senderFrame: { url: string; parent: object | null } | null
}

type Handler = (event: InvokeEvent, ...args: unknown[]) => unknown

const handlers = new Map<string, Handler>()

export const ipcMain = {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  },
}

export async function answerInvocation(
  channel: string,
  event: InvokeEvent,
  args: unknown[],
): Promise<{ ok: boolean; value: unknown }> {
  const handler = handlers.get(channel)
  try {
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    // What Electron could not clone must not pass here either.
    return { ok: true, value: structuredClone(await handler(event, ...args)) }
  } catch (error) {
    return { ok: false, value: `Error invoking remote method '${channel}': ${error}` }
  }
}
