import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { draftTopic } from '../../src/models/drafts/draft-presentation.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { isReportedDeleted } from '../../src/models/publishing/deletion-state.ts'
import { isSettledSince } from '../../src/models/publishing/post-steps.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import type { ResultPlatform } from '../../src/models/results/result-types.ts'
import type { AttemptedPost } from '../../src/models/results/results-state.ts'
import { mainWords } from '../../src/models/slide/slide-words.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import { instagramCodeFromUrl, tiktokIdFromUrl, withoutQuery } from './result-records.ts'

// Which channels of which publications are posts that can be measured.

/** A publication as the send history lists it, with the state of its Short. */
export type ListedPublication = Pick<
  StoredPublication,
  | 'id'
  | 'workspaceId'
  | 'draftId'
  | 'title'
  | 'youtubeChannelId'
  | 'createdAt'
  | 'completedAt'
  | 'trashedAt'
  | 'deletionReport'
  | 'error'
> & {
  channels: Partial<Record<SlideshowChannelId, ChannelState & { signal?: string }>>
  captions?: StoredPublication['captions']
  tiktokTitle?: string
  accountTargets?: Partial<Record<ResultPlatform, { profileId?: string; expectedHandle?: string }>>
  youtube?: JsonRecord
  platformPreviews?: Partial<Record<SlideshowChannelId, { images: string[] }>>
  manifest?: { format?: string; slides?: unknown[] } | null
}

interface PostBase {
  publicationId: string
  /** Follows a post through measurements, notices and the interface. */
  stableKey: string
  title: string
  format: string | null
  hook: string
  draftId: string | null
  channel: ResultPlatform
  platformId: string | null
  url: string | null
  publishedAt: string | null
  accountKey: string
  expectedHandle?: string | null
}

interface ReceiptRow extends PostBase {
  confirmed: true
  /** False where the platform's id of the post is unknown. */
  measurable: boolean
}

const SOCIAL = ['tiktok', 'instagram'] as const
const CONFIRMED: readonly unknown[] = [undefined, null, 'explicit-success', 'verified-post']
const UNCLEAR: readonly unknown[] = ['uncertain', 'blocked', 'failed']

/** The first words that people saw. */
function hookOf({ manifest }: Pick<ListedPublication, 'manifest'>): string {
  const cover = recordOf(manifest?.slides?.[0])
  const { title, body } = mainWords(cover, recordsOf(manifest?.slides))
  const first = [title, cover.headline, cover.text, body].find(
    (part) => typeof part === 'string' && part.trim(),
  )
  return oneLine(first).slice(0, 120)
}

const textOrNull = (value: unknown): string | null => (value ? String(value) : null)

function postBase(
  publication: ListedPublication,
  channel: ResultPlatform,
  platformId: string | null,
): PostBase {
  const { id, title, manifest, draftId, completedAt, accountTargets, channels } = publication
  const state = channel === 'youtube' ? undefined : channels?.[channel]
  const target = accountTargets?.[channel]
  return {
    publicationId: id,
    stableKey: `${id}:${channel}`,
    title: plainText(draftTopic({ title, slides: manifest?.slides })),
    format: textForm(manifest?.format) || null,
    hook: hookOf(publication),
    draftId: draftId || null,
    channel,
    platformId,
    url: state?.url ? withoutQuery(state.url) : null,
    publishedAt: state?.completedAt || completedAt || null,
    accountKey: target?.profileId || 'legacy',
    expectedHandle: target?.expectedHandle || null,
  }
}

const isConfirmed = (state: { status?: unknown; confirmation?: unknown } | undefined): boolean =>
  state?.status === 'published' && CONFIRMED.includes(state.confirmation)

function youtubeRow(publication: ListedPublication): ReceiptRow {
  const { expectedHandle, ...base } = postBase(publication, 'youtube', null)
  const { providerVideoId, videoUrl, updatedAt } = publication.youtube ?? {}
  const platformId = textOrNull(providerVideoId)
  return {
    ...base,
    platformId,
    url: textOrNull(videoUrl) ?? (platformId && `https://www.youtube.com/shorts/${platformId}`),
    publishedAt: textOrNull(updatedAt) ?? publication.completedAt ?? null,
    accountKey: publication.youtubeChannelId || base.accountKey,
    confirmed: true,
    measurable: platformId !== null,
  }
}

const ofBrand = (publications: readonly ListedPublication[], workspaceId: string) =>
  publications.filter((each) => !each.deletionReport && belongsToWorkspace(each, workspaceId))

/** Every post of it that a platform has confirmed, and those since deleted. */
function confirmedPosts(publication: ListedPublication): ReceiptRow[] {
  const rows: ReceiptRow[] = []
  for (const channel of SOCIAL) {
    const state = publication.channels?.[channel]
    if (!isConfirmed(state)) continue
    const platformId = channel === 'tiktok' ? tiktokIdFromUrl(state?.url) : instagramCodeFromUrl(state?.url)
    const base = postBase(publication, channel, platformId)
    rows.push({ ...base, confirmed: true, measurable: platformId !== null })
  }
  if (isConfirmed(publication.youtube)) rows.push(youtubeRow(publication))
  return rows
}

/** When its person, or the platform, said that the post is gone. */
function deletedAt(publication: ListedPublication, { channel }: ReceiptRow): string | null {
  const { deletionReport, youtube, channels } = publication
  if (deletionReport) return deletionReport.reportedAt
  if (!isReportedDeleted(publication, channel)) return null
  return channel === 'youtube'
    ? textForm(recordOf(youtube?.deletionReport).reportedAt)
    : (channels[channel]?.deletedAt ?? null)
}

/** Every post that a platform has confirmed. */
export function displayablePosts(
  publications: readonly ListedPublication[],
  workspaceId = 'main',
): ReceiptRow[] {
  return ofBrand(publications, workspaceId).flatMap((publication) =>
    confirmedPosts(publication).filter((row) => deletedAt(publication, row) === null),
  )
}

/** Those that are gone, though a platform's earlier list still names them. */
export function deletedPosts(
  publications: readonly ListedPublication[],
  workspaceId: string,
): (ReceiptRow & { reportedAt: string })[] {
  return publications
    .filter((publication) => belongsToWorkspace(publication, workspaceId))
    .flatMap((publication) =>
      confirmedPosts(publication).flatMap((row) => {
        const reportedAt = deletedAt(publication, row)
        return reportedAt === null ? [] : { ...row, reportedAt }
      }),
    )
}

export function measurablePosts(
  publications: readonly ListedPublication[],
  workspaceId = 'main',
): (ReceiptRow & { platformId: string })[] {
  return displayablePosts(publications, workspaceId).filter(
    (row): row is ReceiptRow & { platformId: string } => row.platformId !== null,
  )
}

/** Sends whose outcome a person has to look at. They count as no posts. */
export function attemptedPosts(
  publications: readonly ListedPublication[],
  workspaceId = 'main',
): (PostBase & AttemptedPost)[] {
  const own = ofBrand(publications, workspaceId)
  return own.flatMap((publication) => {
    const attempts = [...SOCIAL, 'youtube' as const].flatMap((channel) => {
      const state: JsonRecord = recordOf(
        channel === 'youtube' ? publication.youtube : publication.channels?.[channel],
      )
      if (!UNCLEAR.includes(state.status)) return []
      return {
        ...postBase(publication, channel, null),
        status: String(state.status),
        confirmation: textOrNull(state.confirmation ?? state.signal),
        error: textOrNull(state.error ?? publication.error),
        reviewRequired: true as const,
      }
    })
    // Whoever put it away, or sent it anew since, has looked.
    const isSettled = attempts.length > 0 && (publication.trashedAt || isSettledSince(publication, own))
    return isSettled ? [] : attempts
  })
}

/** The post's first slide as it lies on this computer. */
export function localPreviewOf(
  { platformPreviews = {} }: Pick<ListedPublication, 'platformPreviews'>,
  channel: ResultPlatform,
): string | null {
  const order = channel === 'instagram' ? (['instagram', 'tiktok'] as const) : SOCIAL
  const images = order.map((id) => platformPreviews[id]?.images).find((list) => list?.length)
  const first = images?.[0] ?? ''
  return /^\/(?!\/)[\w./%-]+$/.test(first) ? first : null
}
