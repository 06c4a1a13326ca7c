import { expect, test } from 'vitest'
import { postOfEntry, recordPage } from './page-history.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

test("the way back from a post's result leads to its list, and forward to it again, but only in its own brand", async () => {
  const stepped = () => new Promise((resolve) => addEventListener('popstate', resolve, { once: true }))
  recordPage('published-library', { from: 'workspace' })
  recordPage('published-library', { post: 'post-1' })
  expect(postOfEntry()).toBe('post-1')
  history.back()
  await stepped()
  expect(postOfEntry()).toBeNull()
  history.forward()
  await stepped()
  expect(postOfEntry()).toBe('post-1')
  setActiveWorkspace({ id: 'second', name: 'Kiln' })
  expect(postOfEntry()).toBeNull()
})
