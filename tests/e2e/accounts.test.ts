import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import type { DesktopBridge } from '../../src/models/bridge/desktop-bridge.ts'
import { type AccountPages, startAccountPages } from '../support/account-pages.ts'
import { isAnyRunning, type RunningProgram, startProgram } from '../support/start-program.ts'

let platforms: AccountPages
let program: RunningProgram

beforeAll(async () => {
  platforms = await startAccountPages()
  program = await startProgram({ switches: platforms.switches })
  await program.report
})
afterAll(async () => {
  await program.end()
  platforms.close()
})

/** What the interface's page does. */
function call<Name extends keyof DesktopBridge>(
  name: Name,
  ...args: unknown[]
): Promise<Awaited<ReturnType<DesktopBridge[Name]>>> {
  const code = `vazuvedDesktop.${name}(...${JSON.stringify(args)})`
  return program.atDesk(
    ({ pageAt }, text) => pageAt((address) => address.startsWith('http:'))?.executeJavaScript(text),
    code,
  ) as never
}

/** What a person does in the page of an account. */
const inAccount = (host: string, code: string) =>
  program.atDesk(
    ({ pageAt }, origin, text) => pageAt((address) => address.startsWith(origin))?.executeJavaScript(text),
    `https://${host}/`,
    code,
  )

async function signIn({ platform }: AccountProfile, handle: string): Promise<void> {
  const host = `www.${platform}.com`
  await inAccount(host, `document.forms[0].handle.value = '${handle}'; document.forms[0].submit(); 0`)
  await expect.poll(() => inAccount(host, 'document.querySelector("nav a")?.textContent')).toBe('You')
}

const owners = [
  { workspaceId: 'main', platform: 'tiktok', handle: 'loma.tea' },
  { workspaceId: 'main', platform: 'instagram', handle: 'loma_tea' },
  { workspaceId: 'kiln', platform: 'tiktok', handle: 'kiln' },
  { workspaceId: 'kiln', platform: 'instagram', handle: 'loma.tea' },
]

test('two brands keep four logins apart, also after the program has been quit and opened again', async () => {
  for (const { workspaceId, platform, handle } of owners) {
    const profile = await call('addAccountProfile', { workspaceId, platform })
    const request = { profileId: profile.id, workspaceId }
    expect(await call('openAccountProfile', request)).toMatchObject({ status: 'login-required' })
    await signIn(profile, handle)
    await call('closeBrowser')
    // Whoever signs in first owns the profile, once its user is back.
    await expect
      .poll(() => call('getAccountPreflight', { workspaceId }))
      .toMatchObject({ profiles: expect.arrayContaining([expect.objectContaining({ handle })]) })
  }
  const below = await program.descendants()
  await program.quit()
  await expect.poll(() => isAnyRunning(below)).toBe(false)

  program = await startProgram({ after: program, switches: platforms.switches })
  await program.report
  const { profiles } = await call('getAccounts')
  expect(profiles).toMatchObject(
    owners.map(({ handle, ...owner }) => ({ ...owner, handle, expectedHandle: handle, status: 'connected' })),
  )
})
