import { type JSX, useEffect, useState } from 'react'
import {
  type ApiChannel,
  type ChannelPostRecord,
  readChannelPosts,
  reportChannelPostFound,
  reportChannelPostMissing,
} from '../../clients/api-channels-client.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { displayDate } from '../../models/drafts/draft-presentation.ts'
import { CHANNEL_CAPABILITIES } from '../../models/publishing/channel-capabilities.ts'
import { ownPostsPage } from '../../models/publishing/channel-pages.ts'
import type { HistoryGroup } from '../../models/publishing/publication-history.ts'
import { channelPostStatus } from '../../models/status/publication-status.ts'

/** A later try of the same slideshow tells how the channel stands. */
export const isOver = (post: ChannelPostRecord, posts: readonly ChannelPostRecord[]): boolean =>
  posts.some(
    ({ draftId, channel, createdAt }) =>
      draftId && draftId === post.draftId && channel === post.channel && createdAt > post.createdAt,
  )

/** The posts on channels that the service itself posts to; null while nobody knows of any. */
export function useOtherChannelPosts(workspaceId: string) {
  const [posts, setPosts] = useState<readonly ChannelPostRecord[]>([])
  async function read(): Promise<void> {
    const answer = await readChannelPosts().catch(() => null)
    const tries = answer?.posts?.filter(({ status }) => status !== 'dry-run') ?? []
    // Of a refused one, nothing went out.
    if (answer) setPosts(tries.filter((post) => post.status !== 'blocked' || !isOver(post, tries)))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: each brand has its own
  useEffect(() => void read(), [workspaceId])
  useChangesOf(['channel-post'], () => void read())
  return { posts, read }
}

/** Under which filter of the page a post is found. */
export function channelPostGroup({ status, deletionReport }: ChannelPostRecord): HistoryGroup {
  if (deletionReport || status === 'blocked') return 'history'
  if (status === 'sending') return 'progress'
  return status === 'published' ? 'published' : 'review'
}

/** Where the page shows a post. */
export const channelPostPlace = (id: string): string => `channel-post-${id}`

/** What went to Bluesky, Pinterest and LinkedIn. */
export function OtherChannelPosts({
  posts,
  drawn = posts.length,
  titleOf,
  toDraft,
  onChanged,
}: {
  posts: readonly ChannelPostRecord[]
  /** How many of them; all when absent. */
  drawn?: number
  titleOf: (draftId: string) => string
  /** Opens the slideshow, to send it there again; none when it is gone, or was sent there since. */
  toDraft: (post: ChannelPostRecord) => (() => void) | undefined
  onChanged: () => Promise<void>
}): JSX.Element {
  const { t } = useLocale()
  const [running, setRunning] = useState<{ id: string; isThere: boolean } | null>(null)
  const isRunning = (id: string, isThere: boolean) => running?.id === id && running.isThere === isThere
  async function report({ id, status }: ChannelPostRecord, isThere: boolean): Promise<void> {
    const seen = status === 'uncertain' ? status : 'published'
    setRunning({ id, isThere })
    try {
      await (isThere ? reportChannelPostFound(id) : reportChannelPostMissing(id, seen))
    } catch (error) {
      showToast({ tone: 'error', message: messageOf(error) })
    }
    // Until the list knows, the post would ask the same again.
    await onChanged()
    setRunning(null)
  }
  return (
    <section className="sent-section">
      <h2>
        {t('Weitere Kanäle')} <span>{posts.length}</span>
      </h2>
      <ul>
        {posts.slice(0, drawn).map((post) => {
          const { id, channel, status, receipt, error, createdAt, draftId = '', deletionReport } = post
          const wasSent = status === 'published' || status === 'uncertain'
          const mayBeOut = !deletionReport && wasSent
          const openDraft = status === 'blocked' || deletionReport ? toDraft(post) : undefined
          const ownPosts = mayBeOut && !receipt?.url ? ownPostsPage(channel, post) : ''
          const address = (!deletionReport && receipt?.url) || ownPosts
          const mayReport = wasSent && mayAsk(`channel-posts/${id}/deleted`)
          return (
            <li key={id} id={channelPostPlace(id)} className="sent-row">
              <div className="sent-main">
                <ChannelLogo id={channel as ApiChannel} small />
                <div className="sent-text">
                  <h3>{post.title || titleOf(draftId) || t('Gespeicherter Beitrag')}</h3>
                  <p>
                    {CHANNEL_CAPABILITIES[channel].label} · {displayDate(createdAt)}
                  </p>
                  {error?.message && !deletionReport && (
                    <p>
                      {t(error.message)}
                      {!mayAsk('channel-posts') && <> {t('Weiter geht es in Radarez auf deinem Mac.')}</>}
                    </p>
                  )}
                </div>
                <span className="sent-status">
                  <StatusChip size="sm" status={channelPostStatus(post)} />
                </span>
                <div className="sent-actions">
                  {address && (
                    <a
                      className={`button button-${status === 'uncertain' ? 'plain' : 'neutral'} button-compact`}
                      href={address}
                      target="_blank"
                      rel="noreferrer"
                    >
                      {status === 'uncertain'
                        ? t('Auf {platform} prüfen', { platform: CHANNEL_CAPABILITIES[channel].label })
                        : t('Ansehen')}
                    </a>
                  )}
                  {openDraft && (
                    <Button size="compact" onClick={openDraft}>
                      {t('Entwurf öffnen')}
                    </Button>
                  )}
                  {mayReport && (deletionReport || status === 'uncertain') && (
                    <Button
                      look={deletionReport ? 'plain' : 'neutral'}
                      size="compact"
                      busy={isRunning(id, true)}
                      onClick={() => void report(post, true)}
                    >
                      {t('Dort zu finden')}
                    </Button>
                  )}
                  {mayReport && !deletionReport && (
                    <Button
                      look={status === 'uncertain' ? 'neutral' : 'plain'}
                      size="compact"
                      busy={isRunning(id, false)}
                      onClick={() => void report(post, false)}
                    >
                      {t(status === 'uncertain' ? 'Dort nicht zu finden' : 'Dort gelöscht')}
                    </Button>
                  )}
                </div>
              </div>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
