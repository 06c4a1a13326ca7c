import { expect, test } from 'vitest'
import { recordOf } from '../../../src/models/core/json.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { normalizePost } from '../../../src/models/research/captured-records.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import { createSocialCopyJobs } from './social-copy-jobs.ts'

test('post texts may carry the hashtags of captured posts on their subject', async () => {
  const store = openDocumentStore({ file: ':memory:' })
  const observedAt = '2026-05-01T08:00:00.000Z'
  const capture = (id: string, status: string, hashtags: string[], caption = '') =>
    store.put('post', {
      workspaceId: 'main',
      ...normalizePost(
        {
          url: `https://www.tiktok.com/@cook/photo/${id}`,
          type: 'photo',
          caption,
          views: 90_000,
          hashtags,
          raw: { viewsMetricKind: 'profile-grid', viewsObservedAt: observedAt, relevance: { status } },
        },
        { source: 'chrome', now: () => observedAt },
      ),
    })
  capture('7300000000000000001', 'match', ['suppenliebe'], 'Kürbis #herbstküche')
  capture('7300000000000000002', 'mismatch', ['autotuning'])

  let allowed: unknown
  const { makeSocialCopy } = createSocialCopyJobs({
    store,
    data: '',
    generate: async ({ hashtagEvidence }) => {
      allowed = recordOf(hashtagEvidence).allowlist
      return {}
    },
    draftLanguage: () => 'de',
    now: () => observedAt,
  })
  const draft = { id: 'd', title: 'Suppen', slides: [{ title: 'Kürbis', body: '' }] }
  await makeSocialCopy(draft as unknown as Draft)
  expect(allowed).toEqual(['#herbstküche', '#suppenliebe'])
  store.close()
})
