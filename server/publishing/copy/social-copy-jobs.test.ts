import { expect, test } from 'vitest'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { sourceSnapshot } from '../../../src/models/drafts/source-snapshot.ts'
import { normalizePost } from '../../../src/models/research/captured-records.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import { createSocialCopyJobs } from './social-copy-jobs.ts'

test('post texts are asked for with hashtags that several creators use for what the slides say, and with no word of a stranger', async () => {
  const store = openDocumentStore({ file: ':memory:' })
  const observedAt = '2026-05-01T08:00:00.000Z'
  const capture = (id: string, creator: string, caption: string, hashtags: string[], status = 'match') =>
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
  const template = '7300000000000000001'
  const common = ['kürbis', 'suppe', 'küche', 'tipps', 'alltag']
  const caption = 'Kürbis satt! COOK50 spart bei @topf #Werbung #mealprep'
  capture(template, 'cook', caption, [...common, 'cook', 'COOK50', 'topf'])
  capture('7300000000000000002', 'grandma', 'Suppe #Werbung', [...common, 'mealprep', 'herbstküche'])
  capture('7300000000000000003', 'garage', 'Autos', ['kürbis', 'suppe'], 'mismatch')

  let question: unknown
  const { makeSocialCopy } = createSocialCopyJobs({
    store,
    data: '',
    generate: async (request) => {
      question = request
      return {}
    },
    draftLanguage: () => 'de',
    draftBrandName: () => 'Loma',
    now: () => observedAt,
  })
  const ask = async (title: string, body: string) => {
    const source = sourceSnapshot(store.get('post', template))
    const draft = { id: 'd', title, brand: 'Früher', slides: [{ title, body }], source }
    await makeSocialCopy(draft as unknown as Draft)
    expect(JSON.stringify(question)).not.toMatch(/cook|topf/i)
    return question
  }
  const observed = ['#kürbis', '#mealprep', '#suppe', '#küche', '#tipps']
  expect(await ask('Kürbis-Suppe', 'Meal Prep: Tipps für die Küche')).toMatchObject({
    brand: 'Loma',
    hashtagEvidence: { allowlist: observed },
  })
  const added = [{ type: 'text', text: 'Nur bis Sonntag' }]
  const sunday = { id: 'd', title: '', slides: [{ title: '', body: '', layers: added }] }
  await makeSocialCopy(sunday as unknown as Draft)
  expect(question, 'also with added texts').toMatchObject({ slides: [{ body: 'Nur bis Sonntag' }] })
  // A version with a subject of its own shares the words that fit everywhere, and no post should carry these alone.
  expect(await ask('Yoga', 'Tipps für den Alltag')).toMatchObject({ hashtagEvidence: { allowlist: [] } })
  store.close()
})
