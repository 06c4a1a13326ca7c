import { expect, test } from 'vitest'
import { IS_PUBLISHING } from '../models/publishing/desktop-run.ts'
import { publicationIssue } from '../models/publishing/publication-issues.ts'
import { startPublication } from './start-publication.ts'

test.each([
  {
    code: 'notes-damaged',
    error: 'Unexpected end of JSON input',
    cure: 'Beende Radarez und öffne es wieder',
  },
  { code: 'publisher-busy', error: IS_PUBLISHING, cure: 'Sende diesen danach' },
])('whoever is refused with $code reads at once what to do', async ({ code, error, cure }) => {
  const refused = startPublication(async () => ({ status: 'refused', code, error }), {})
  const issue = await refused.then(String, ({ message }: Error) => publicationIssue(message))
  expect(issue).toContain(cure)
})
