import { copyFile, mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { DocumentStore } from '../../server/core/document-store.ts'
import { normalizeAccount, normalizePost } from '../../src/models/research/captured-records.ts'

const photos = fileURLToPath(new URL('../../public/ui/starter', import.meta.url))

const captions = [
  '6 things I do before I open my inbox (number 4 took me years) #morningroutine #calm',
  '5:40. No alarm. A day in my life in the woods behind my house #morningroutine #vlog',
  'I stopped snoozing for 100 days and kept a log #morningroutine #mystory',
  'You deserve a morning that is yours. Daily reminder #morningroutine #quotes',
  'Myth: you need 5 am. What sleep researchers say about early birds #morningroutine',
  'POV: you went to bed on time and the morning routine does itself #pov',
  'Why does water taste better at seven? The science of a morning routine #science',
  'Morning light, no words #aesthetic #morningroutine',
  'Before and after: my morning routine in March vs now #glowup',
  'This app plans my morning routine for me, link in bio #productivityapp',
]
const creators = [
  'slowdesk',
  'northcabin',
  'ana.writes',
  'paperbirds',
  'sleepnotes',
  'lento.studio',
  'quietkitchen',
]
const PICTURES = 24
const dayMs = 86_400_000

/** The platform's ids begin with the second in which a post was made. */
const idOf = (postedMs: number, place: number) =>
  String((BigInt(Math.floor(postedMs / 1000)) << 32n) + BigInt(place))

/** Measured posts of a few creators, as the research worker leaves them, with pictures of their own. */
export async function saveCapturedPosts(
  { store, data }: { store: Pick<DocumentStore, 'put'>; data: string },
  count: number,
  { now = Date.now(), workspaceId = 'main' } = {},
): Promise<string[]> {
  const folder = join(data, 'media')
  await mkdir(folder, { recursive: true })
  const names = (await readdir(photos)).filter((name) => name.endsWith('.jpg')).sort()
  const pictures = Array.from({ length: PICTURES }, (_, place) => `captured-${place}.jpg`)
  await Promise.all(
    pictures.map((picture, place) =>
      copyFile(join(photos, names[Math.floor((place * names.length) / PICTURES)]!), join(folder, picture)),
    ),
  )
  const observedAt = new Date(now).toISOString()
  for (const [place, handle] of creators.entries()) {
    const sample = Array.from({ length: 12 }, (_, row) => ({
      id: idOf(now - (20 + row) * dayMs, 1000 * place + row),
      views: 4000 * (place + 1) + 500 * row,
    }))
    const account = normalizeAccount(
      {
        handle,
        followers: 9000 * (place + 1) ** 2,
        views: 90_000 * (place + 1),
        slideshowShare: 60 + place,
        niche: 'morning routine',
        raw: { baselineSample: sample, baselineCapturedAt: observedAt },
      },
      { source: 'chrome' },
    )
    store.put('account', { ...account, workspaceId, workspaceIds: [workspaceId] })
  }
  return Array.from({ length: count }, (_, place) => {
    const id = idOf(now - (1 + (place % 60)) * dayMs, place)
    const handle = creators[place % creators.length]!
    const caption = captions[place % captions.length]!
    const part = 1 + Math.floor(place / captions.length)
    const views = Math.round(2_400_000 / (1 + place) ** 0.7)
    const slides = 3 + (place % 10)
    const post = normalizePost(
      {
        url: `https://www.tiktok.com/@${handle}/photo/${id}`,
        type: 'photo',
        caption: part === 1 ? caption : caption.replace(' #', `, vol. ${part} #`),
        views,
        likes: Math.round(views / 9),
        saves: Math.round(views / 14),
        shares: Math.round(views / 60),
        hashtags: caption.match(/#\w+/g) ?? [],
        raw: { viewsMetricKind: 'profile-grid', viewsObservedAt: observedAt },
      },
      { source: 'chrome', now: () => observedAt },
    )
    store.put('post', {
      ...post,
      workspaceId,
      workspaceIds: [workspaceId],
      slideCount: slides,
      files: Array.from({ length: slides }, (_, slide) => ({
        index: slide + 1,
        url: `/media/${pictures[(place + slide) % PICTURES]}`,
      })),
    })
    return id
  })
}
