import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  clearYouTubeAccountsClient,
  confirmYouTubeChannel,
  readYouTubeAccounts,
  readYouTubeOAuth,
  updateYouTubeAccounts,
} from './youtube-accounts-client.ts'

const listOf = (...channels: string[]) => ({
  selectedChannelId: channels[0] ?? null,
  accounts: channels.map((channelId) => ({ channelId })),
})

/** Answers in the order of the requests, when the test says so. */
let requests: { body: unknown; answer: (reply: object) => void }[]
const brand = 'loma'
beforeEach(() => {
  requests = []
  clearYouTubeAccountsClient()
  vi.stubGlobal('fetch', (_: unknown, { body }: RequestInit) => {
    const { promise, resolve } = Promise.withResolvers<Response>()
    requests.push({
      body: body ? JSON.parse(String(body)) : undefined,
      answer: (reply) => resolve(Response.json(reply)),
    })
    return promise
  })
})
const read = (force = false) => readYouTubeAccounts({ workspaceId: brand, force })
const asked = (count: number) => vi.waitFor(() => expect(requests).toHaveLength(count))

test('screens that ask at once share a request, and later ones its reply', async () => {
  const readings = [read(), read()]
  await asked(1)
  requests[0]?.answer(listOf('UC1'))
  expect(await Promise.all(readings)).toEqual([listOf('UC1'), listOf('UC1')])
  expect(await read()).toEqual(listOf('UC1'))
  expect(requests).toHaveLength(1)
})

test('a screen that gives up leaves the reading to the others', async () => {
  const screen = new AbortController()
  const left = readYouTubeAccounts({ workspaceId: brand, signal: screen.signal })
  const waiting = read()
  await asked(1)
  screen.abort()
  await expect(left).rejects.toThrow(/aborted/)
  requests[0]?.answer(listOf('UC1'))
  expect(await waiting).toEqual(listOf('UC1'))
})

test('a reply that a newer reading has overtaken is given to nobody', async () => {
  const early = read()
  await asked(1)
  const forced = read(true)
  await asked(2)
  requests[0]?.answer(listOf('old'))
  requests[1]?.answer(listOf('new'))
  expect(await forced).toEqual(listOf('new'))
  expect(await early).toEqual(listOf('new'))
})

test('changes go one after the other, and readings wait for them', async () => {
  const first = updateYouTubeAccounts({ action: 'select', channelId: 'UC1' }, brand)
  const second = updateYouTubeAccounts({ action: 'select', channelId: 'UC2' }, brand)
  const reading = read()
  await asked(1)
  requests[0]?.answer(listOf('UC1', 'UC2'))
  await first
  await asked(2)
  requests[1]?.answer(listOf('UC2', 'UC1'))
  await second
  expect(await reading).toEqual(listOf('UC2', 'UC1'))
  expect(requests).toHaveLength(2)
})

test('a sign-in that the service no longer knows is over, also for whoever hears so through the desktop program', async () => {
  const refusal = (words: string) => async () => {
    throw new Error(`Error invoking remote method 'oauth': Error: OAuth flow ${words}.`)
  }
  const vazuvedDesktop = {
    getYouTubeOAuthStatus: refusal('not found'),
    confirmYouTubeOAuth: refusal('expired'),
  }
  vi.stubGlobal('window', { vazuvedDesktop })
  onTestFinished(() => void vi.unstubAllGlobals())
  await expect(readYouTubeOAuth(brand, 'flow')).rejects.toMatchObject({ status: 404 })
  await expect(confirmYouTubeChannel(brand, 'flow', 'UC1')).rejects.toMatchObject({ status: 404 })
})
