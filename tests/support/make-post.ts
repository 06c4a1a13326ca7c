import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import type { InstagramMediaType } from '../../src/models/publishing/preview-targets.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { type Outcome, sendAsDesktop } from './desktop-in-page.ts'
import { aReviewedRequest, aSlidePicture } from './publishing.ts'
import type { RunningService } from './start-service.ts'

type Reviewed = Pick<StoredPublication, 'id' | 'reviewToken'>

interface PostOptions {
  /** A slideshow of its own when missing. */
  draftId?: string
  channels?: readonly string[]
  /** By channel; those of the brand when missing. */
  accounts?: JsonRecord
  /** When it was to be planned for; it never gets there by itself. */
  wantedAt?: string
  instagramMediaType?: InstagramMediaType
  /** What the platforms make of it; without that, it stays prepared. */
  sent?: Record<'tiktok' | 'instagram', Outcome>
}

const expectedHandle = 'loma.mornings'
const accountTargets: JsonRecord = {
  tiktok: { profileId: 'own-tiktok', expectedHandle },
  instagram: { profileId: 'own-instagram', expectedHandle },
}
/** One that no other post has. Titles may name no year, and one in forty of these ids does. */
export const newTitle = (): string => `Kaffee ${crypto.randomUUID().replaceAll('2', 'z')}`

/** The first two are those of a request that names none. */
let pictures = 2

/** Brings a post into a state in the way it gets there: reviewed, claimed, and reported on. */
export async function makePost(
  service: RunningService,
  title: string,
  {
    draftId,
    channels = ['tiktok', 'instagram'],
    accounts = accountTargets,
    wantedAt,
    instagramMediaType,
    sent,
  }: PostOptions = {},
): Promise<{ draftId: string; post: Reviewed }> {
  const ask = async (path: string, body: unknown) => {
    const reply = await service.request(path, { body })
    if (reply.status >= 300) throw new Error(reply.body.error)
    return reply.body
  }
  const slides = [{ title }, { title: 'Try it tomorrow' }]
  const ownId = draftId ?? (await ask('/api/drafts', { title, brand: 'Loma', slides })).id
  const request = await aReviewedRequest({
    draftId: ownId,
    tiktokTitle: title,
    channels,
    images: [await aSlidePicture(++pictures), await aSlidePicture(++pictures)],
    accountTargets: Object.fromEntries(channels.map((channel) => [channel, accounts[channel]])),
  })
  const post = await ask('/api/publications', {
    ...request,
    wantedAt,
    ...(instagramMediaType && { instagramMediaType }),
  })
  if (sent) await sendAsDesktop(service, { ...sendRequest(post, 'main'), publicationId: post.id }, sent)
  return { draftId: ownId, post }
}

/** Plans a reviewed post for so many days from now. */
export async function planPost(
  service: RunningService,
  { id, reviewToken }: Reviewed,
  days = 1,
): Promise<ScheduleJob> {
  const slotAt = new Date(Date.now() + days * 86_400_000).toISOString()
  const wish = { publicationId: id, reviewToken, slotAt, idempotencyKey: `plan-${id}-${days}` }
  const { status, body } = await service.request('/api/schedule/jobs', { body: wish })
  if (status !== 201) throw new Error(body.error)
  return body.job
}
