import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { PRODUCT_LINKS } from '../../src/models/product/product-info.ts'

export type SignInPlatform = 'tiktok' | 'instagram'

export interface PlatformClient {
  clientId: string
  /** Exchanges and renews tokens, since it holds the client's secret. */
  relay: string
  /** The platform lets only released test accounts in. */
  sandbox?: boolean
}

export type MetricsConfig = Partial<Record<SignInPlatform, PlatformClient>>

const isOn = (value: unknown) => /^(?:1|true|yes)$/i.test(textForm(value))

/** A platform without a client identifier is absent. The environment goes before the file. */
export function readMetricsConfig(
  environment: Readonly<Record<string, string | undefined>>,
  file: JsonRecord = {},
): MetricsConfig {
  const base = (environment.RADAREZ_METRICS_RELAY || `${PRODUCT_LINKS.website}/api/metrics/oauth`).replace(
    /\/$/,
    '',
  )
  const tiktok = recordOf(file.tiktok)
  const isTest = isOn(environment.RADAREZ_TIKTOK_SANDBOX)
  const isTestFile = tiktok.useSandbox === true
  const ownKey = isTest
    ? environment.RADAREZ_TIKTOK_SANDBOX_CLIENT_KEY
    : environment.RADAREZ_TIKTOK_CLIENT_KEY
  const tiktokKey = ownKey || textForm(isTestFile ? tiktok.sandboxClientKey : tiktok.clientKey)
  const instagramId = environment.RADAREZ_INSTAGRAM_APP_ID || textForm(recordOf(file.instagram).appId)
  return {
    ...(tiktokKey
      ? { tiktok: { clientId: tiktokKey, relay: `${base}/tiktok`, sandbox: ownKey ? isTest : isTestFile } }
      : {}),
    ...(instagramId ? { instagram: { clientId: instagramId, relay: `${base}/instagram` } } : {}),
  }
}
