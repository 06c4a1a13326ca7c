import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { DocumentStore } from './document-store.ts'
import { CUSTOMER_AI_SERVICE, createKeychain } from './secure-credentials.ts'

const keyProviders = ['openai', 'anthropic', 'gemini', 'deepseek', 'qwen', 'elevenlabs'] as const
export type KeyProvider = (typeof keyProviders)[number]

interface KeyLimits {
  /** It is good for texts, and refused for pictures. */
  writesOnly?: true
  /** Its account had no credit left when it was last used. */
  isSpent?: true
}

export interface KeyTest extends KeyLimits {
  valid: boolean
  testedAt: string
}

export interface KeyDetails extends KeyLimits {
  configured: boolean
  /** True when the stored key passed its last test since the service started. Refusals outlast it. */
  validated: boolean
  lastTestedAt: string | null
}

/** The user's own API keys. The provider's name counts in any case. */
export interface ProviderCredentialStore {
  /** Null when none is stored. */
  get(provider: string): Promise<string | null>
  set(provider: string, key: string): Promise<{ provider: KeyProvider; configured: true }>
  remove(provider: string): Promise<{ provider: KeyProvider; configured: false }>
  markTested(provider: string, valid?: boolean, limits?: KeyLimits): KeyTest
  /** What became of the stored key when it was last used. */
  lastTest(provider: string): KeyTest | null
  details(): Promise<Record<KeyProvider, KeyDetails>>
  /** Only whether a key is stored. */
  configured(): Promise<Record<KeyProvider, boolean>>
}

interface ProviderCredentialOptions {
  /** Keeps refusals for the next start. Every open window hears what became of a key. */
  store?: Pick<DocumentStore, 'get' | 'put' | 'removeDoc'>
  keychain?: typeof createKeychain
  now?: () => string
}

export function createProviderCredentialStore({
  store,
  keychain = createKeychain,
  now = () => new Date().toISOString(),
}: ProviderCredentialOptions = {}): ProviderCredentialStore {
  const tests = new Map(keyProviders.map((provider) => [provider, keptRefusal(provider)]))
  /** Whether there is a key. A look that failed is not remembered. */
  const known = new Map<KeyProvider, Promise<boolean>>()
  const entryOf = (provider: KeyProvider) => keychain({ service: CUSTOMER_AI_SERVICE, account: provider })

  /** Every look into the keychain starts a program of its own, so each entry is looked for once. */
  function isConfigured(provider: KeyProvider): Promise<boolean> {
    const asked = known.get(provider)
    if (asked) return asked
    const looking = entryOf(provider)
      .get()
      .then((key) => key !== '')
    known.set(provider, looking)
    looking.catch(() => {
      if (known.get(provider) === looking) known.delete(provider)
    })
    return looking
  }

  function keptRefusal(provider: KeyProvider): KeyTest | null {
    const kept = store?.get<KeyTest>('ai-connection', provider)
    if (!kept?.testedAt || (kept.valid && !kept.writesOnly)) return null
    const { valid, testedAt, writesOnly } = kept
    return { valid, testedAt, ...(writesOnly && { writesOnly }) }
  }

  function note(provider: KeyProvider, test: KeyTest | null): void {
    const before = tests.get(provider)
    tests.set(provider, test)
    try {
      if (test) store?.put('ai-connection', { id: provider, ...test })
      else if (before) store?.removeDoc('ai-connection', provider)
    } catch (error) {
      // On a full disk, what the provider answered still counts.
      console.error('What became of a key is known until the next start only:', messageOf(error))
    }
  }

  async function eachProvider<T>(read: (provider: KeyProvider, configured: boolean) => T) {
    const entries = keyProviders.map(
      async (provider) => [provider, read(provider, await isConfigured(provider))] as const,
    )
    return Object.fromEntries(await Promise.all(entries)) as Record<KeyProvider, T>
  }

  return {
    async get(name) {
      const provider = knownProvider(name)
      const before = known.get(provider)
      const key = await entryOf(provider).get()
      // A key that was saved or removed meanwhile is newer than this look.
      if (known.get(provider) === before) known.set(provider, Promise.resolve(key !== ''))
      return key || null
    },
    async set(name, key) {
      const provider = knownProvider(name)
      await entryOf(provider).set(key)
      known.set(provider, Promise.resolve(true))
      note(provider, null)
      return { provider, configured: true }
    },
    async remove(name) {
      const provider = knownProvider(name)
      await entryOf(provider).remove()
      known.set(provider, Promise.resolve(false))
      note(provider, null)
      return { provider, configured: false }
    },
    markTested(name, valid = true, limits = {}) {
      const test: KeyTest = { valid: valid === true, testedAt: now(), ...limits }
      note(knownProvider(name), test)
      return test
    },
    lastTest: (name) => tests.get(knownProvider(name)) ?? null,
    details: () =>
      eachProvider((provider, configured) => {
        const test = configured ? tests.get(provider) : undefined
        return {
          configured,
          validated: test?.valid === true,
          lastTestedAt: test?.testedAt ?? null,
          ...(test?.writesOnly && { writesOnly: test.writesOnly }),
          ...(test?.isSpent && { isSpent: test.isSpent }),
        }
      }),
    configured: () => eachProvider((_provider, configured) => configured),
  }
}

function knownProvider(name: unknown): KeyProvider {
  const id = String(name).toLowerCase()
  const provider = keyProviders.find((known) => known === id)
  if (!provider) throw new AppError('Unbekannter API-Key-Provider.')
  return provider
}
