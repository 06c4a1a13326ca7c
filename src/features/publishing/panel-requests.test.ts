import { expect, test, vi } from 'vitest'
import { publicationRequest } from './panel-requests.ts'

for (const [action, may] of Object.entries({
  publish: true,
  'desktop-resume': true,
  'youtube-start': true,
  cancel: false,
  schedule: false,
  'report-deleted': false,
})) {
  test(`${action}, while the computer is off, warns ${may ? '' : 'nobody '}of sending again`, async () => {
    vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
    const warning = expect.stringContaining('sende nicht erneut')
    await expect(publicationRequest(`publications/p1/${action}`, {})).rejects.toMatchObject({
      message: may ? warning : 'Radarez auf deinem Mac ist gerade nicht erreichbar',
    })
  })
}
