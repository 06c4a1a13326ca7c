import { expect, test, vi } from 'vitest'
import { createYoutubeSignIn } from './youtube-sign-in.ts'

const origin = 'http://127.0.0.1:4328'
const query = {
  client_id: 'client',
  redirect_uri: 'http://127.0.0.1:50123/oauth2callback',
  response_type: 'code',
  scope: 'upload',
  state: 'state',
  code_challenge: 'challenge',
  code_challenge_method: 'S256',
}
const googleAddress = (changes = {}, base = 'https://accounts.google.com/o/oauth2/v2/auth') =>
  `${base}?${new URLSearchParams({ ...query, ...changes })}`

/** A service that answers everything alike, and remembers what it was asked. */
function aRelay(reply: object, status = 200) {
  const requests: { address: string; method?: string; headers: Headers; body?: unknown }[] = []
  const fetchImpl = async (address: string | URL | Request, { method, headers, body }: RequestInit = {}) => {
    requests.push({
      address: String(address),
      method,
      headers: new Headers(headers),
      body: body && JSON.parse(String(body)),
    })
    return new Response(JSON.stringify(reply), { status })
  }
  const openExternal = vi.fn(async () => {})
  const youtube = createYoutubeSignIn({ origin, nonce: () => 'secret', openExternal, fetchImpl })
  return { youtube, requests, openExternal }
}

test('the sign-in opens in the default browser, and the page learns neither secret nor address', async () => {
  const authorizationUrl = googleAddress()
  const { youtube, requests, openExternal } = aRelay({ id: 7, status: 'authorizing', authorizationUrl })
  expect(await youtube.start({ workspaceId: ' main ' })).toEqual({
    id: '7',
    status: 'authorizing',
    channels: [],
  })
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(authorizationUrl)
  expect(requests[0]).toMatchObject({ method: 'POST', body: { action: 'start', workspaceId: 'main' } })
  expect(requests[0]?.headers.get('x-radarez-desktop-nonce')).toBe('secret')
})

const refused = [
  googleAddress({ code_challenge_method: 'plain' }),
  googleAddress({ state: '' }),
  googleAddress({ redirect_uri: 'https://127.0.0.1/oauth2callback' }),
  googleAddress({ redirect_uri: 'http://localhost:50123/oauth2callback' }),
  googleAddress({ redirect_uri: 'http://127.0.0.1:50123/other' }),
  googleAddress({}, 'https://accounts.google.com.evil.example/o/oauth2/v2/auth'),
  googleAddress({}, 'https://me@accounts.google.com/o/oauth2/v2/auth'),
]
for (const authorizationUrl of refused) {
  test(`${authorizationUrl} never opens`, async () => {
    const { youtube, openExternal } = aRelay({ id: 'flow', status: 'authorizing', authorizationUrl })
    await expect(youtube.start('main')).rejects.toThrow('Ungültige YouTube OAuth-Antwort.')
    expect(openExternal).not.toHaveBeenCalled()
  })
}

test('a sign-in that can not be opened is cancelled before the page hears of it', async () => {
  const { youtube, requests, openExternal } = aRelay({
    id: 'flow',
    status: 'a',
    authorizationUrl: googleAddress(),
  })
  openExternal.mockRejectedValue(new Error('no browser'))
  await expect(youtube.start('main')).rejects.toThrow('Google-Anmeldung konnte nicht geöffnet werden.')
  expect(requests.at(-1)?.body).toEqual({ action: 'cancel', workspaceId: 'main', flowId: 'flow' })
})

test('the state of a sign-in is passed on, and refusals keep their words', async () => {
  const { youtube, requests } = aRelay({ configured: true })
  const flow = { workspaceId: 'main', flowId: 'a b' }
  expect(await youtube.continue('status', flow)).toEqual({
    configured: true,
    id: 'a b',
    status: null,
    channels: [],
  })
  expect(requests[0]?.address).toBe(`${origin}/api/youtube-oauth?flowId=a%20b`)
  await expect(youtube.continue('status', { workspaceId: 'a.b' })).rejects.toThrow('Ungültige Marke.')
  await expect(aRelay({ error: 'Nein.' }, 403).youtube.continue('confirm', flow)).rejects.toThrow('Nein.')
})
