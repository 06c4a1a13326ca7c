import type { Keychain } from '../../core/secure-credentials.ts'
import type { FetchImpl } from './api-client.ts'

// The platforms and the keychain of a demonstration, without network.

const TOKEN = 'stub-token'

const answers: readonly { matches: (address: string) => boolean; json: object }[] = [
  {
    matches: (address) => address.endsWith('createSession'),
    json: { did: 'did:plc:stubstubstubstubstubstub', handle: 'stub.bsky.social', accessJwt: TOKEN },
  },
  {
    matches: (address) => address.endsWith('/v5/oauth/token'),
    json: {
      access_token: TOKEN,
      refresh_token: TOKEN,
      expires_in: 2_592_000,
      scope: 'boards:read,boards:write,pins:read,pins:write,user_accounts:read',
    },
  },
  {
    matches: (address) => address.endsWith('/v5/user_account'),
    json: { id: '1000000000000000001', username: 'stubboards', follower_count: 12 },
  },
  {
    matches: (address) => address.includes('/v5/boards'),
    json: { items: [{ id: '100000000000000001', name: 'Stub board', privacy: 'PUBLIC' }] },
  },
  {
    matches: (address) => address.endsWith('oauth/v2/accessToken'),
    json: { access_token: TOKEN, expires_in: 5_184_000, scope: 'openid profile w_member_social' },
  },
  {
    matches: (address) => address.endsWith('/v2/userinfo'),
    json: { sub: 'stubMember1', name: 'Stub Member' },
  },
]

export const stubFetch: FetchImpl = async (address) => {
  const answer = answers.find(({ matches }) => matches(address))
  return Response.json(answer?.json ?? { error: 'stub: not available' }, { status: answer ? 200 : 503 })
}

export function createMemoryKeychain(): (account: string) => Keychain {
  const secrets = new Map<string, string>()
  return (account) => ({
    get: async () => secrets.get(account) ?? '',
    async set(secret) {
      secrets.set(account, secret)
      return true
    },
    async remove() {
      secrets.delete(account)
      return true
    },
  })
}
