import { AppError } from '../../../src/models/core/app-error.ts'
import type { KeyProvider } from '../../core/provider-credentials.ts'
import { findProvider } from './catalog.ts'
import {
  anthropicHeaders,
  bearer,
  blockedMessage,
  geminiHeaders,
  isBlockedHere,
  type ProviderCallOptions,
  readBytes,
  requireKey,
  withTimeLimit,
} from './provider-request.ts'

const keyTestTimeoutMs = 15_000

interface KeyTestRequest extends Pick<ProviderCallOptions, 'fetchImpl' | 'timeoutMs'> {
  provider: KeyProvider
  apiKey: string
}

/** Something that every valid key may read; nothing is generated. */
const probes: Record<KeyProvider, { address: string; headers: (apiKey: string) => Record<string, string> }> =
  {
    openai: { address: 'https://api.openai.com/v1/models', headers: bearer },
    anthropic: { address: 'https://api.anthropic.com/v1/models', headers: anthropicHeaders },
    gemini: { address: 'https://generativelanguage.googleapis.com/v1beta/models', headers: geminiHeaders },
    deepseek: { address: 'https://api.deepseek.com/models', headers: bearer },
    qwen: { address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1/models', headers: bearer },
    elevenlabs: {
      address: 'https://api.elevenlabs.io/v1/user',
      headers: (apiKey) => ({ 'xi-api-key': apiKey }),
    },
  }

/** Asks the provider whether it takes the key. */
export async function testProviderCredential(
  request: KeyTestRequest,
): Promise<{ valid: true; provider: KeyProvider }> {
  const { provider, fetchImpl, timeoutMs = keyTestTimeoutMs } = request
  const entry = findProvider(provider)
  const apiKey = entry ? requireKey(entry, request.apiKey) : request.apiKey
  const refused = () =>
    new AppError('Der Anbieter hat den API-Key abgelehnt.', { code: 'AI_CREDENTIAL_INVALID' })
  // Such as the shortened form in which providers list their keys: no request could carry it.
  if (!/^[\x20-\x7e]+$/.test(apiKey)) throw refused()
  const texts = {
    aborted: 'Die Anbieterprüfung hat das Zeitlimit überschritten.',
    failed: 'Der API-Key konnte nicht geprüft werden.',
    failedCode: 'AI_CREDENTIAL_TEST_FAILED',
  }
  return withTimeLimit({ timeoutMs, fetchImpl, prefix: 'AI_', texts }, async (ask) => {
    const { address, headers } = probes[provider]
    const response = await ask(address, { headers: headers(apiKey) })
    const text = (await readBytes(response)).toString('utf8')
    if (isBlockedHere(response.status, text)) {
      throw new AppError(blockedMessage, { code: texts.failedCode, details: { recovery: 'settings' } })
    }
    if (response.ok || isOnlyLimited(response.status, text)) return { valid: true, provider }
    // A provider that is busy or down has said nothing about the key.
    if (response.status === 429 || response.status >= 500) {
      throw new AppError(texts.failed, { code: texts.failedCode, details: { recovery: 'wait' } })
    }
    throw refused()
  })
}

/**
 * Without credit, or allowed to speak only, a key is still the right one. ElevenLabs says 401 for all of it. OpenAI
 * misses a scope where a key may write and draw, but not list models.
 */
function isOnlyLimited(status: number, text: string): boolean {
  return (
    status === 402 ||
    /"(?:code|status)":\s*"(?:missing_permissions|quota_exceeded)"|missing scopes/i.test(text)
  )
}
