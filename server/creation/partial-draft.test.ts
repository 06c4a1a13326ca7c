import { expect, test } from 'vitest'
import '../../src/locales/english-texts.ts'
import { recordsOf } from '../../src/models/core/json.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { partialRemixDraft } from './partial-draft.ts'

test('only slides without words are called by their role, also behind an inserted one', () => {
  const prepared = [
    { textIndex: 0 },
    { textIndex: null, title: 'Mein Wunsch' },
    { textIndex: 1 },
    { textIndex: 2 },
  ]
  const job = {
    id: 'job',
    title: 'Five habits',
    language: 'de',
    workspaceId: 'main',
    remix: { uiLanguage: 'en' },
    textVariants: [
      {
        slides: [
          { title: 'Anfang', body: '' },
          { title: '', body: 'Nur ein Satz' },
        ],
      },
    ],
    remixRoles: ['hook', 'value', 'proof'],
    preparation: { slides: prepared.map((slide) => ({ title: '', body: '', layers: [], ...slide })) },
  } as unknown as CreationJob
  const draft = partialRemixDraft(job, { id: 'main' } as Workspace, {
    applyRemixStickers: (slides) => [...slides],
    locale: 'de',
  })
  const titles = recordsOf(draft?.slides).map(({ title }) => title)
  expect(titles).toEqual(['Anfang', 'Mein Wunsch', '', 'Beweis'])
  expect(draft?.title).toBe('Five habits · Progress so far')
})
