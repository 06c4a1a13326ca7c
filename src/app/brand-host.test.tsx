import { expect, test, vi } from 'vitest'
import { openStreams } from '../../tests/support/live-streams.ts'

test('a window learns with which account its brand posts by now, also when it was away meanwhile', async () => {
  const streams = openStreams()
  const say = (frame: string, news: object) =>
    streams.at(-1)?.dispatchEvent(new MessageEvent(frame, { data: JSON.stringify(news) }))
  const brand = { id: 'main', name: 'Loma', channels: { tiktok: 'tt-1' } }
  vi.stubGlobal('fetch', async () => Response.json({ workspaces: [brand] }))
  const { createBrandHost } = await import('./brand-host.ts')
  const { getActiveWorkspace, WORKSPACE_UPDATED } = await import('../clients/workspace-scope.ts')
  const shown: string[] = []
  window.addEventListener(WORKSPACE_UPDATED, (event) => {
    shown.push((event as CustomEvent<typeof brand>).detail.channels.tiktok)
  })
  const end = createBrandHost().open()
  say('hello', {})
  await expect.poll(() => getActiveWorkspace().channels?.tiktok).toBe('tt-1')

  brand.channels.tiktok = 'tt-2'
  say('change', { kinds: ['workspace'] })
  await expect.poll(() => shown.at(-1)).toBe('tt-2')
  brand.channels = { tiktok: 'tt-3' }
  say('hello', {})
  await expect.poll(() => shown.at(-1)).toBe('tt-3')
  expect(getActiveWorkspace().channels?.tiktok).toBe('tt-3')
  end()
  vi.unstubAllGlobals()
})
