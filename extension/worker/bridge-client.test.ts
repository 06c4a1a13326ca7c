/*
 * Tests how the bridge client finds its service, repeats lost requests and signs what it sends. A
 * fake fetch answers by address, a fake storage holds the code, and a fake sleep only notes the
 * waits, so nothing touches the network or the clock. Each test looks at the list of requests, the
 * waits or the error that comes out.
 */
import { expect, test, vi } from 'vitest'
import { createBridgeClient } from './bridge-client.ts'
import { createWorkerSession } from './worker-session.ts'

const [alone, inApp] = ['http://127.0.0.1:4318', 'http://127.0.0.1:4328']

/** What listens at each address: nothing, somebody with another code, or the right service. */
function aClient(services: Record<string, () => Response | Promise<Response>>) {
  const asked: string[] = []
  const waits: number[] = []
  const session = createWorkerSession()
  const stored: Record<string, unknown> = { token: 'a'.repeat(64) }
  const bridge = createBridgeClient({
    browser: {
      storage: {
        local: {
          // Hands out the live object, so a test that deletes the token from it changes what the
          // next request reads.
          get: async () => stored,
          set: async (values) => void Object.assign(stored, values),
          remove: async () => {},
        },
      },
    },
    host: { serviceAddresses: [alone, inApp], workerId: 'me', transport: 'chrome' },
    session,
    timing: { sleep: async (ms) => void waits.push(ms), looks: (count) => count },
    fetchImpl: vi.fn(async (input, init) => {
      const { origin, pathname } = new URL(String(input))
      // Port, path and body in one line: a pending request to the second address is noted as
      // 4328/api/bridge/pending.
      asked.push(`${origin.slice(-4)}${pathname} ${init?.body ?? ''}`.trim())
      const answer = services[origin]
      // An address without an entry behaves like one where nothing listens.
      if (!answer) throw new TypeError('fetch failed')
      return answer()
    }),
  })
  return { bridge, asked, waits, session, stored }
}

const accepts = () => Response.json({ job: null })
const refuses = () => Response.json({ error: 'Kopplungscode ungültig.' }, { status: 401 })

test('the worker finds the service that knows its code, and stays with it', async () => {
  for (const other of [undefined, refuses]) {
    const { bridge, asked } = aClient({ ...(other && { [alone]: other }), [inApp]: accepts })
    await bridge.pending()
    await bridge.pending()
    // The first call tries 4318, then 4328, which accepts. The second goes straight to 4328.
    expect(asked.map((request) => request.slice(0, 4))).toEqual(['4318', '4328', '4328'])
  }
})

test('a lost service is not confused with one that has another code', async () => {
  const services: Parameters<typeof aClient>[0] = { [alone]: refuses, [inApp]: accepts }
  const { bridge, waits } = aClient(services)
  await bridge.pending()
  delete services[inApp]
  // The other service still answers 401, but the address that took the code before is silent, so
  // this counts as an interruption and not as a wrong code.
  await expect(bridge.pending()).rejects.toMatchObject({ code: 'bridge-interrupted' })
  // Three attempts have two waits between them.
  expect(waits).toEqual([250, 500])
})

test('what the service refuses is asked once, and says why', async () => {
  const { bridge, asked } = aClient({
    [alone]: () => Response.json({ error: 'Diese Recherche ist nicht mehr aktiv.' }, { status: 409 }),
  })
  await expect(bridge.claim()).rejects.toThrow('Diese Recherche ist nicht mehr aktiv.')
  // A 409 is an answer: neither the other address nor a second attempt follows.
  expect(asked).toHaveLength(1)
})

test('captures name their search, and nobody can speak for another worker', async () => {
  const { bridge, asked, session } = aClient({ [alone]: accepts })
  const capture = { accounts: [], posts: [], mediaMode: 'none' as const, workerId: 'other' }
  await bridge.capture(capture)
  session.activeClaim = 'search-1'
  await bridge.capture(capture)
  // Cuts off everything up to the first space, which leaves the JSON body.
  const [outside, inside] = asked.map((request) => JSON.parse(request.replace(/^\S+ /, '')))
  expect(outside).toEqual({
    accounts: [],
    posts: [],
    mediaMode: 'none',
    workerId: 'me',
    workerProtocol: 3,
    transport: 'chrome',
  })
  expect(inside.researchJobId).toBe('search-1')
})

test('without a code nothing is sent', async () => {
  const { bridge, asked, stored } = aClient({ [alone]: accepts })
  delete stored.token
  await expect(bridge.pending()).rejects.toThrow('Bitte zuerst verbinden.')
  expect(asked).toEqual([])
})
