import { randomUUID } from 'node:crypto'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService({ env: { RADAREZ_API_CHANNELS_STUB: '1' } })
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(() => service.stop())

const ask = (path: string, body?: object, workspace = 'main') =>
  service.request(`/api/${path}`, { body, workspace, locale: 'de' })

test('a brand connects Bluesky and tries a post, which in a demonstration is never sent', async () => {
  const login = { identifier: 'anna.bsky.social', appPassword: 'abcd-efgh-ijkl-mnop' }
  expect(await ask('api-channels/bluesky', login)).toMatchObject({
    status: 200,
    body: { status: 'connected' },
  })
  const { body } = await ask('api-channels')
  expect(body).toMatchObject({
    stub: true,
    channels: { bluesky: { handle: 'stub.bsky.social' }, linkedin: { status: 'not-connected' } },
  })
  const png = await sharp({ create: { width: 1080, height: 1920, channels: 3, background: '#b3372c' } })
    .png()
    .toBuffer()
  const post = {
    channel: 'bluesky',
    images: [`data:image/png;base64,${png.toString('base64')}`],
    caption: 'Hallo',
    requestId: randomUUID(),
    dryRun: false,
    workspaceId: 'acme',
  }
  const sent = await ask('channel-posts', post)
  expect(sent).toMatchObject({ status: 200, body: { status: 'dry-run', workspaceId: 'main' } })
  expect((await ask('channel-posts')).body.posts).toEqual([sent.body])
  const foreign = await ask(`channel-posts/${sent.body.id}/deleted`, {}, 'acme')
  expect(foreign).toMatchObject({
    status: 404,
    body: { error: 'Beitrag nicht gefunden.', code: 'not-found' },
  })
})

test('refusals keep their reason and code', async () => {
  const cases = [
    { path: 'api-channels/flow?id=x', status: 404, code: 'not-found' },
    { path: 'api-channels/pinterest/boards', status: 400, code: 'not-connected' },
    { path: 'api-channels/connect', body: { channel: 'pinterest' }, status: 400, code: 'client-id' },
    { path: 'api-channels/connect', body: { channel: 'bluesky' }, status: 400, code: 'no-oauth' },
    { path: 'api-channels/disconnect', body: { channel: 'tiktok' }, status: 400, code: 'unknown-channel' },
    { path: 'channel-posts/metrics?channel=youtube', status: 400, code: 'invalid' },
  ]
  for (const { path, body, status, code } of cases) {
    expect(await ask(path, body)).toMatchObject({ status, body: { code } })
  }
  expect((await ask('api-channels/connect', { clientId: 'x'.repeat(17_000) })).status).toBe(400)
  expect((await ask('channel-posts/metrics?channel=linkedin')).body).toMatchObject({ available: false })
})
