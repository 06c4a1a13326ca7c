import { randomUUID } from 'node:crypto'
import type { RunningService, ServiceReply } from './start-service.ts'

/** A research worker that knows the protocol and nothing else: tests say what it has read off the pages. */
export interface FakeWorker {
  ask(name: string, message?: object): Promise<ServiceReply>
}

interface WorkerOptions {
  workerId?: string
  transport?: 'desktop' | 'chrome'
  workerProtocol?: number
}

export async function connectWorker(
  service: RunningService,
  { workerId = randomUUID(), transport = 'desktop', workerProtocol = 3 }: WorkerOptions = {},
): Promise<FakeWorker> {
  const { body } = await service.request('/api/pairing', { body: {}, headers: { Origin: service.url } })
  const headers = { Authorization: `Bearer ${body.token}` }
  const worker: FakeWorker = {
    ask: (name, message) =>
      service.request(`/api/bridge/${name}`, {
        headers,
        locale: 'de',
        body: message && { ...message, workerId, transport, workerProtocol },
      }),
  }
  await worker.ask('heartbeat', { autoResearch: false })
  return worker
}

/** A post as a worker reads it off a creator's profile. */
export function readPost(id: string, { handle = 'maker', ...others }: Record<string, unknown> = {}): object {
  return {
    url: `https://www.tiktok.com/@${handle}/photo/${id}`,
    type: 'photo',
    caption: 'Ruhige Morgenroutine in fünf Schritten #morgen',
    views: 2_500_000,
    likes: 90_000,
    slides: [1, 2, 3].map((slide) => `https://p16-sign.tiktokcdn.com/obj/${id}-${slide}.jpeg`),
    raw: { metricKind: 'profile-views' },
    ...others,
  }
}
