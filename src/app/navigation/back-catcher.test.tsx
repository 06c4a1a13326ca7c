import { expect, test } from 'vitest'
import { markStartEntry, recordPage } from '../../clients/page-history.ts'
import { pushLayer } from '../../kit/floating/layer-stack.ts'
import { createBackCatcher } from './back-catcher.ts'

test('a page that opens from a closing dialog on the first page keeps that page behind it', async () => {
  let page = 'workspace'
  markStartEntry(page)
  const catcher = createBackCatcher(
    () => page,
    () => false,
  )
  const arrived = () => catcher.arrived()
  addEventListener('popstate', arrived)
  const close = pushLayer({ leave() {} })
  expect(history.state).toMatchObject({ catchesBack: true })
  close()
  recordPage('studio', { from: page })
  page = 'studio'
  // Longer than the catcher waits before it goes.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(history.state).toMatchObject({ page: 'studio', index: 1 })
  removeEventListener('popstate', arrived)
  catcher.end()
})
