import { expect, onTestFinished, test } from 'vitest'
import { json } from '../../server/core/reply.ts'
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
