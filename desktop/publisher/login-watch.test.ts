import type { Cookie } from 'electron'
import { expect, test } from 'vitest'
import type { ChannelRun } from './channel-run.ts'
import { watchLogin } from './login-watch.ts'

test('a sign-in that the platform renews just then keeps no post at home; one that has ended does', async () => {
  let values: string[] = []
  const get = async (): Promise<Partial<Cookie>[]> => {
    const value = values.length > 1 ? values.shift() : values[0]
    return [{ name: 'sessionid', value: value ?? '' }]
  }
  const run = {
    platform: 'tiktok',
    manifest: { target: 'my.shop' },
    view: { webContents: { isDestroyed: () => false, session: { cookies: { get } } } },
    withHiddenPage: async () => ({ status: 'connected' }),
  } as unknown as ChannelRun

  values = ['old', '', '', 'new']
  await (await watchLogin(run))()
  values = ['old', '']
  await expect((await watchLogin(run))()).rejects.toThrow('Anmeldung')
})
