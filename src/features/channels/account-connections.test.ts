import { afterAll, beforeAll, expect, test } from 'vitest'
import { CHANNELS, openAccountWorld, type WorldChannel } from '../../../tests/support/account-world.ts'
import { randomNumbers } from '../../../tests/support/any-slide.ts'
import { openStandin } from '../../../tests/support/open-standin.ts'
import { CHANNEL_READINESS, projectChannelReadiness } from '../../clients/channel-readiness.ts'
import { youtubeAccountReady } from '../../clients/youtube-accounts-client.ts'
import { accountProjection } from '../publishing/account-projection.ts'
import { accountStatusRecord } from './account-status.ts'

/** `ACCOUNT_RUNS=50` for a thorough look, `ACCOUNT_SEED=7` to see one run again. */
const { ACCOUNT_RUNS = '1', ACCOUNT_SEED = '' } = process.env
const seeds = ACCOUNT_SEED
  ? [Number(ACCOUNT_SEED)]
  : Array.from({ length: Number(ACCOUNT_RUNS) }, (_run, index) => index + 1)

openStandin()
let world: Awaited<ReturnType<typeof openAccountWorld>>
beforeAll(async () => {
  world = await openAccountWorld()
})
afterAll(() => world.close())

/** Whether each screen calls a brand's channel connected: settings, publishing dialog, setup and create screen. */
async function screens(brand: string, channel: WorldChannel): Promise<boolean[]> {
  const { accounts: youtubeAccounts } = world.youtubeAccounts(brand)
  const { profiles: socialProfiles } = await world.accounts.getAccountPreflight({ workspaceId: brand })
  const profiles = await world.profilesOf(brand, channel)
  const profileId = profiles[0]?.id ?? null
  const isReady = (id: 'tiktok' | 'instagram' | 'youtube', choice: string | null | undefined) =>
    projectChannelReadiness({ [id]: choice }, { socialProfiles, youtubeAccounts }).states[id] ===
    CHANNEL_READINESS.CONNECTED
  if (channel === 'youtube') {
    const [account] = youtubeAccounts
    return [account !== undefined && youtubeAccountReady(account), isReady(channel, account?.channelId)]
  }
  if (channel !== 'tiktok' && channel !== 'instagram') {
    return [world.apiState(brand)[channel]?.status === 'connected']
  }
  const check = socialProfiles.find((known) => known.profileId === profileId)
  const row = accountProjection({
    hasProfiles: true,
    profiles,
    profileId,
    check,
    canOpen: true,
    loading: false,
    problem: '',
  })
  return [
    accountStatusRecord(check, false).state === 'succeeded',
    row.chip?.state === 'succeeded',
    isReady(channel, profileId),
  ]
}

test('whatever is connected, revoked and removed, every screen says the same, and one step leads to working again', {
  timeout: 300_000,
}, async () => {
  const steps = ['connect', 'revoke', 'remove'] as const
  const brands = ['main', 'kiln']
  for (const seed of seeds) {
    const random = randomNumbers(seed)
    const pick = <Value>(values: readonly Value[]) => values[Math.floor(random() * values.length)] as Value
    const log: string[] = []
    for (let count = 0; count < 24; count += 1) {
      const [brand, channel, step] = [pick(brands), pick(CHANNELS), pick(steps)]
      log.push(`${step} ${channel} of ${brand}`)
      await world[step](brand, channel)
      // A platform revokes an account for every brand that uses it.
      for (const owner of brands) {
        const told = `seed ${seed}, ${channel} of ${owner} after: ${log.join(', ')}`
        const works = await world.use(owner, channel)
        expect(new Set(await screens(owner, channel)), told).toEqual(new Set([works]))
        if (works || random() < 0.5) continue
        log.push(`connect ${channel} of ${owner}`)
        await world.connect(owner, channel)
        expect([await world.use(owner, channel), ...(await screens(owner, channel))], told).not.toContain(
          false,
        )
      }
    }
  }
})
