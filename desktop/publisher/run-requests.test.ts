import { expect, onTestFinished, test } from 'vitest'
import { json } from '../../server/core/reply.ts'
import { channelIssue } from '../../server/publishing/channels/registry.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { publicationIssue } from '../../src/models/publishing/publication-issues.ts'
import { serveRoutes } from '../../tests/support/serve-routes.ts'
import { createRunRequests } from './run-requests.ts'

test('a refusal stays German on an English computer, for whoever shows it translates it', async () => {
  const reason = 'Konto und Plattformbestätigung stimmen nicht mit der Freigabe überein.'
  const service = await serveRoutes((_, response) => {
    json(response, 400, { error: reason })
    return true
  })
  onTestFinished(service.stop)
  const ask = createRunRequests(service.url)
  await expect(ask('desktop-progress', 'post', { workspaceId: 'main' })).rejects.toThrow(reason)
})

test('a service that is away is not taken for the connection to the platform', async () => {
  const service = await serveRoutes(() => true)
  await service.stop()
  const failure = await createRunRequests(service.url)('desktop-manifest', 'post', {}).catch(messageOf)
  for (const channel of ['tiktok', 'instagram']) {
    expect(channelIssue(channel, { status: 'blocked', error: failure })?.message).toBe(
      'Vor dem Senden angehalten. Es wurde nichts gesendet.',
    )
    expect(channelIssue(channel, { status: 'uncertain', error: failure })).toMatchObject({ kind: 'unknown' })
  }
  expect(publicationIssue(failure)).toBe(failure)
})
