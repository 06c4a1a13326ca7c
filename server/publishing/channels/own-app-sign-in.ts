import type { JsonRecord } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { createApiClient, type FetchImpl } from './api-client.ts'

// Pinterest and LinkedIn are reached with a developer app of the user's own.

export interface OwnAppSignIn {
  readonly authorize: string
  readonly token: string
  readonly scopes: readonly string[]
  readonly scopeSeparator: string
  /** Where the keys of the app travel: in a header or in the form. */
  readonly tokenAuth: 'basic' | 'body'
  /** False where a sign-in can't be renewed. */
  readonly refresh?: boolean
  /** What a new sign-in is asked for with, besides its code. */
  readonly wishes?: Readonly<Record<string, string>>
}

export interface AppKeys {
  clientId: string
  clientSecret: string
}

export function checkGrantedScopes(needed: readonly string[], granted: unknown) {
  const given = Array.isArray(granted) ? granted.map(textForm) : textForm(granted).split(/[\s,]+/)
  const distinct = [...new Set(given.filter(Boolean))]
  const missing = needed.filter((scope) => !distinct.includes(scope))
  return { ok: missing.length === 0, missing, granted: distinct }
}

export function authorizationUrl(
  { authorize, scopes, scopeSeparator }: OwnAppSignIn,
  { clientId, redirectUri, state }: { clientId: string; redirectUri: string; state: string },
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: redirectUri,
    scope: scopes.join(scopeSeparator),
    state,
  })
  return `${authorize}?${query}`
}

/** Asks for a token, with the code of a sign-in or to renew one. */
export async function requestToken(
  { token, tokenAuth }: OwnAppSignIn,
  {
    channel,
    app: { clientId, clientSecret },
    grant,
    fetchImpl,
  }: { channel: string; app: AppKeys; grant: Record<string, string>; fetchImpl?: FetchImpl },
): Promise<JsonRecord> {
  const isBasic = tokenAuth === 'basic'
  const keys: Record<string, string> = isBasic ? {} : { client_id: clientId, client_secret: clientSecret }
  const basic = Buffer.from(`${clientId}:${clientSecret}`).toString('base64')
  const { json } = await createApiClient({ channel, fetchImpl }).request('token', {
    method: 'POST',
    url: token,
    headers: isBasic ? { Authorization: `Basic ${basic}` } : {},
    body: new URLSearchParams({ ...grant, ...keys }).toString(),
    bodyKind: 'form',
  })
  return json
}
