import { join } from 'node:path'
import sharp from 'sharp'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { Publication } from '../../src/models/publishing/publication-types.ts'
import type { SlideDesign } from '../../src/models/slide/slide-types.ts'
import { weekStart } from '../../src/screens/plan/week-model.ts'

interface PlanTarget {
  data: string
  root: string
  post: <Reply>(path: string, workspace: string, body: object) => Promise<Reply>
  /** Gives the address of a starter photo. */
  upload: (photo: string, workspace: string) => Promise<string>
  design: SlideDesign
  /** Each of the posts' slides is of one colour: encoding photos takes ten seconds of computing. */
  inPlainColours?: boolean
}

type Page = [text: string, photo: string]
const DECKS: [cover: Page, second: Page][] = [
  [
    ['My phone sleeps in another room', 'apartment-05'],
    ['I bought an alarm clock', 'collage-19'],
  ],
  [
    ['Nobody tells you this about cold water', 'deep-01'],
    ['After ten seconds it is quiet', 'deep-04'],
  ],
  [
    ['One bag. Ten days.', 'carry-on-week-01'],
    ['Roll, never fold', 'carry-on-week-02'],
  ],
  [
    ['What changed when I read before bed', 'collage-05'],
    ['I wake up before the alarm', 'collage-20'],
  ],
  [
    ['Sit down for your coffee', 'collage-07'],
    ['Ten minutes, no phone', 'late-09'],
  ],
  [
    ['You do not need to get up at five', 'dusk-02'],
    ['You need to go to bed at ten', 'apartment-02'],
  ],
  [
    ['A slow Sunday by the water', 'late-06'],
    ['Nothing planned until four', 'late-08'],
  ],
  [
    ['Breakfast in under ten minutes', 'full-till-lunch-03'],
    ['Last night, in a glass', 'full-till-lunch-04'],
  ],
]

const captionOf = (title: string) =>
  `${title}. Save this for the next quiet morning, and tell me which one you try first.`

/** Fills a week: posts that wait for a time, planned ones, one that went out and one that missed its time. */
export async function planDemoPosts(target: PlanTarget): Promise<void> {
  const { data, root, post, upload, design, inPlainColours } = target
  const week = { weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: Intl.DateTimeFormat().resolvedOptions().timeZone }
  await post('/api/schedule/rhythm', 'main', { channel: 'tiktok', times: ['09:00', '18:00'], ...week })
  await post('/api/schedule/rhythm', 'main', { channel: 'instagram', times: ['18:00'], ...week })

  const jobs: string[] = []
  for (const [index, pages] of DECKS.entries()) {
    const [[title]] = pages
    const slides = await Promise.all(
      pages.map(async ([text, photo]) => ({
        title: text,
        body: '',
        image: await upload(photo, 'main'),
        design,
      })),
    )
    const draft = await post<{ id: string }>('/api/drafts', 'main', {
      title,
      brand: 'Loma Skin',
      language: 'en',
      theme: 'photo',
      slides,
    })
    const image = async ([, photo]: Page, slide: number) => {
      const size = { width: 1080, height: 1920 }
      const colour = { r: 20 * index, g: 90 * slide, b: 120 }
      const picture = inPlainColours
        ? sharp({ create: { ...size, channels: 3, background: colour } })
        : sharp(join(root, 'public/ui/starter', `${photo}.jpg`)).resize(size)
      const bytes = await picture.png().toBuffer()
      return `data:image/png;base64,${bytes.toString('base64')}`
    }
    const publication = await post<{ id: string; reviewToken: string }>('/api/publications', 'main', {
      draftId: draft.id,
      channels: index % 3 === 1 ? ['tiktok'] : ['tiktok', 'instagram'],
      captions: { tiktok: captionOf(title), instagram: captionOf(title) },
      tiktokTitle: title,
      images: await Promise.all(pages.map(image)),
      rightsConfirmed: true,
      contentReviewed: true,
      accountsConfirmed: true,
      instagramMusicOptional: true,
      transport: 'desktop',
      accountTargets: {
        instagram: { profileId: 'ig-1', expectedHandle: 'loma.mornings' },
        tiktok: { profileId: 'tt-1', expectedHandle: 'loma.mornings' },
      },
    })
    if (index < 3) continue
    const { job } = await post<{ job: { id: string } }>('/api/schedule/jobs', 'main', {
      publicationId: publication.id,
      reviewToken: publication.reviewToken,
      slotAt: new Date(Date.now() + index * 17 * 3_600_000).toISOString(),
      idempotencyKey: `demo-plan-${index}`,
      timezone: week.timezone,
    })
    jobs.push(job.id)
  }
  // No route lets time pass.
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  const change = (id: string | undefined, state: ScheduleJob['state'], hour: number) => {
    const job = id && store.get<ScheduleJob>('schedule-job', id)
    const publication = job && store.get<Publication>('publication', job.publicationId)
    if (!job || !publication) return
    // On a Monday morning, that time is yet to come.
    const passed = Math.min(weekStart().getTime() + hour * 3_600_000, Date.now() - 60_000)
    const slotAt = new Date(passed).toISOString()
    store.put('schedule-job', { ...job, state, slotAt })
    if (state === 'missed') return store.put('publication', { ...publication, scheduledAt: slotAt })
    const url = 'https://www.tiktok.com/@loma.mornings/photo/7512345678901234567'
    const tiktok = { status: 'published', url, confirmation: 'explicit-success', updatedAt: slotAt }
    store.put('publication', { ...publication, status: 'published', updatedAt: slotAt, channels: { tiktok } })
  }
  change(jobs.at(-1), 'sent', 19)
  change(jobs.at(-2), 'missed', 9)
  store.close()
}
