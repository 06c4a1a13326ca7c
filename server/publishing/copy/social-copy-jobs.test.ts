import { expect, test } from 'vitest'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { normalizePost } from '../../../src/models/research/captured-records.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import { createSocialCopyJobs } from './social-copy-jobs.ts'

test('post texts may carry the hashtags of captured posts on their subject', async () => {
  const store = openDocumentStore({ file: ':memory:' })
  const observedAt = '2026-05-01T08:00:00.000Z'
  const capture = (id: string, status: string, hashtags: string[], caption = '', creator = 'cook') =>
    store.put('post', {
      workspaceId: 'main',
      ...normalizePost(
        {
          url: `https://www.tiktok.com/@${creator}/photo/${id}`,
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

  let evidence: unknown
  const { makeSocialCopy } = createSocialCopyJobs({
    store,
    data: '',
    generate: async ({ hashtagEvidence }) => {
      evidence = hashtagEvidence
      return {}
    },
    draftLanguage: () => 'de',
    now: () => observedAt,
  })
  const draft = { id: 'd', title: 'Suppen', slides: [{ title: 'Kürbis', body: '' }] }
  await makeSocialCopy(draft as unknown as Draft)
  expect(evidence).toMatchObject({ allowlist: ['#herbstküche', '#suppenliebe'] })

  // What goes out unseen carries no account and no code of a stranger.
  capture('7300000000000000003', 'match', ['suppenliebe', 'cook', 'COOK50'], '', 'grandma')
  await makeSocialCopy({ ...draft, automation: { id: 'a' } } as unknown as Draft)
  expect(evidence).toEqual({ allowlist: ['#suppenliebe'] })
  store.close()
})
