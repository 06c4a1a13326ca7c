/*
 * Reads the OAuth client id and an optional token endpoint from a JSON file under the given root;
 * a missing or malformed file becomes a console warning and null, not an exception.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'

const placeholder = 'PUBLIC_CLIENT_ID_PLACEHOLDER'

/** What this installation signs in to Google with; null where it can't. */
export function readSignInSettings(root: string): { clientId: string; tokenEndpoint?: string } | null {
  try {
    const settings: unknown = JSON.parse(
      readFileSync(join(root, 'desktop/youtube-oauth-config.json'), 'utf8'),
    )
    const { clientId, tokenEndpoint } = recordOf(settings)
    const id = textForm(clientId).trim()
    if (!id || id === placeholder) return null
    const endpoint = textForm(tokenEndpoint)
    return { clientId: id, ...(endpoint.startsWith('https://') ? { tokenEndpoint: endpoint } : {}) }
  } catch (error) {
    console.warn('YouTube OAuth client config unavailable:', messageOf(error))
    return null
  }
}
