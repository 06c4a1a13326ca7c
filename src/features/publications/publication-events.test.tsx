import { expect, test, vi } from 'vitest'
import { currentVisit, recordPage } from '../../clients/page-history.ts'
import { setActiveWorkspace } from '../../clients/workspace-scope.ts'
import { PUBLICATION_STARTED, startedPublication } from './publication-events.ts'

test('a post that starts late calls nobody away from another page, slideshow or brand', () => {
  const called = vi.fn()
  window.addEventListener(PUBLICATION_STARTED, called)
  recordPage('studio', { from: 'library' })
  const clickedOn = currentVisit()
  startedPublication('post', clickedOn)
  expect(called).toHaveBeenCalledTimes(1)

  recordPage('library', { from: 'studio' })
  startedPublication('post', clickedOn)
  // Another slideshow.
  recordPage('studio', { from: 'library' })
  startedPublication('post', clickedOn)
  const inFirstBrand = currentVisit()
  setActiveWorkspace({ id: 'second', name: 'Kiln' })
  startedPublication('post', inFirstBrand)
  expect(called).toHaveBeenCalledTimes(1)
})
