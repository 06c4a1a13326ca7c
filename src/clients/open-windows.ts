import { randomUuid } from '../models/core/random-uuid.ts'

export const THIS_WINDOW: string = randomUuid()

const ANSWER_MS = 400
const WHO_IS_OPEN = 'who'

const { locks } = navigator
// The browser lets go of it when the window ends, in whatever way.
locks?.request(THIS_WINDOW, () => new Promise(() => {})).catch(() => {})

// Phones have no locks. There, each window answers for itself.
const call = locks || typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel('radarez:windows')
call?.addEventListener('message', ({ data }) => {
  if (data === WHO_IS_OPEN) call.postMessage(THIS_WINDOW)
})

/** The names of all windows that are open in this browser. */
export async function openWindows(): Promise<Set<string | undefined>> {
  if (call) return answeringWindows(call)
  const held = await locks?.query().catch(() => undefined)
  return new Set(held?.held?.map(({ name }) => name))
}

async function answeringWindows(channel: BroadcastChannel): Promise<Set<string | undefined>> {
  const names = new Set<string | undefined>([THIS_WINDOW])
  const hear = ({ data }: MessageEvent) => names.add(String(data))
  channel.addEventListener('message', hear)
  channel.postMessage(WHO_IS_OPEN)
  await new Promise((resolve) => setTimeout(resolve, ANSWER_MS))
  channel.removeEventListener('message', hear)
  return names
}
