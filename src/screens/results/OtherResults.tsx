import { type JSX, useCallback, useEffect, useState } from 'react'
import {
  type ApiChannelConnection,
  readApiChannels,
  readChannelMetrics,
  readChannelPosts,
} from '../../clients/api-channels-client.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useChangesOf } from '../../clients/use-changes.ts'
import type { OpenPublication } from '../../features/frame/screen-props.ts'
import { formatNumber } from '../../features/results/results-format.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { messageOf } from '../../models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../models/core/json.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import {
  API_CHANNELS,
  type ApiChannelId,
  CHANNEL_CAPABILITIES,
} from '../../models/publishing/channel-capabilities.ts'
import { PLATFORM_NAMES } from '../../models/results/result-types.ts'
import type { AttemptedPost } from '../../models/results/results-state.ts'
import { CHANNEL_SETTINGS } from './ResultsNotes.tsx'

const SHOWN_ATTEMPTS = 3
const ATTEMPT_STATES: Readonly<Record<string, string>> = {
  uncertain: 'Ungeklärt · auf Plattform prüfen',
  failed: 'Fehlgeschlagen · prüfen',
}

/** Sends that may or may not have become posts. */
export function AttemptedPublications({
  attempted,
  onOpen,
}: {
  attempted: readonly AttemptedPost[]
  onOpen: OpenPublication
}): JSX.Element | null {
  const { t } = useLocale()
  if (attempted.length === 0) return null
  const more = attempted.length - SHOWN_ATTEMPTS
  return (
    <section className="results-more" aria-labelledby="results-attempts">
      <h2 id="results-attempts">{t('Veröffentlichungen prüfen')}</h2>
      <p>{t('Diese Versuche sind nicht als veröffentlicht bestätigt und haben keine Kennzahlen.')}</p>
      <ul>
        {attempted
          .slice(0, SHOWN_ATTEMPTS)
          .map(({ stableKey, publicationId, channel, title, hook, status }) => (
            <li key={stableKey}>
              <ChannelLogo id={channel} />
              <div>
                <h3>{title || hook || t('Beitrag')}</h3>
                <p>
                  {PLATFORM_NAMES[channel]} · {t(ATTEMPT_STATES[status] ?? status)}
                </p>
              </div>
              <Button size="compact" onClick={() => onOpen(publicationId)}>
                {t('Prüfen')}
              </Button>
            </li>
          ))}
      </ul>
      {more > 0 && (
        <a href="#published-library">{t('+{count} weitere im Versandverlauf', { count: more })}</a>
      )}
    </section>
  )
}

const METRIC_LABELS: Readonly<Record<string, string>> = {
  likes: 'Likes',
  reposts: 'Reposts',
  replies: 'Antworten',
  quotes: 'Zitate',
  impressions: 'Impressionen',
  saves: 'Gespeichert',
  pinClicks: 'Pin-Klicks',
  outboundClicks: 'Link-Klicks',
}

interface ApiChannelsRead {
  connections: Partial<Record<ApiChannelId, ApiChannelConnection>>
  posts: JsonRecord[]
}

/** Bluesky, Pinterest and LinkedIn: their numbers are asked for when somebody wants them. */
export function ApiChannelNumbers(): JSX.Element | null {
  const { t } = useLocale()
  const [read, setRead] = useState<ApiChannelsRead | null>(null)
  const [numbers, setNumbers] = useState<Partial<Record<string, JsonRecord>>>({})
  const [loading, setLoading] = useState<ApiChannelId | null>(null)
  const [failure, setFailure] = useState({ asked: '', text: '' })

  const readAll = useCallback(() => {
    Promise.all([readApiChannels(), readChannelPosts()])
      .then(([{ channels = {} }, { posts }]) => setRead({ connections: channels, posts: recordsOf(posts) }))
      .catch(() => {
        // Nothing is known of these channels, so nothing is shown.
      })
  }, [])
  useEffect(readAll, [readAll])
  useChangesOf(['api-channel-connection', 'channel-post'], readAll)

  async function load(channel: ApiChannelId): Promise<void> {
    const asked = askedOf(channel)
    setLoading(channel)
    setFailure({ asked: '', text: '' })
    try {
      const answer = await readChannelMetrics(channel)
      setNumbers((known) => ({ ...known, [asked]: answer }))
    } catch (error) {
      setFailure({ asked, text: messageOf(error) })
    } finally {
      setLoading(null)
    }
  }

  const countOf = (channel: ApiChannelId) =>
    (read?.posts ?? []).filter(
      (post) => post.channel === channel && post.status === 'published' && !post.deletionReport,
    ).length
  /** Another account or a further post has other numbers. */
  const askedOf = (channel: ApiChannelId) =>
    `${channel} ${read?.connections[channel]?.accountId} ${countOf(channel)}`
  const shown = API_CHANNELS.filter((id) => read?.connections[id]?.status === 'connected' || countOf(id) > 0)
  if (shown.length === 0) return null
  return (
    <section className="results-more" aria-labelledby="results-other-channels">
      <h2 id="results-other-channels">{t('Weitere Kanäle')}</h2>
      <ul>
        {shown.map((channel) => {
          const { label, metrics } = CHANNEL_CAPABILITIES[channel]
          const posts = countOf(channel)
          const known = numbers[askedOf(channel)]
          const status = read?.connections[channel]?.status
          return (
            <li key={channel}>
              <ChannelLogo id={channel} />
              <div>
                <h3>{label}</h3>
                <p>{t('{n} Beiträge', { n: posts })}</p>
              </div>
              {metrics.length === 0 ? (
                <p>{t('Zahlen für diesen Kanal gibt es noch nicht')}</p>
              ) : status !== 'connected' ? (
                <a className="button button-neutral button-compact" href={CHANNEL_SETTINGS}>
                  {t(status === 'reauth' ? 'Neu verbinden' : 'Verbinden')}
                </a>
              ) : known ? (
                <ChannelNumbers metrics={metrics} answer={known} />
              ) : (
                <Button
                  size="compact"
                  busy={loading === channel}
                  disabled={posts === 0}
                  onClick={() => void load(channel)}
                >
                  {t('Zahlen laden')}
                </Button>
              )}
            </li>
          )
        })}
      </ul>
      {shown.some((channel) => askedOf(channel) === failure.asked) && <ErrorBanner title={t(failure.text)} />}
    </section>
  )
}

function ChannelNumbers({ metrics, answer }: { metrics: readonly string[]; answer: JsonRecord }) {
  const { t } = useLocale()
  const posts = Object.values(recordOf(answer.posts)).map(recordOf)
  /** What the channel told of no post is unknown, not 0. */
  const sumOf = (metric: string) => {
    const known = posts.map((post) => post[metric]).filter(isFiniteNumber)
    return known.length > 0 ? formatNumber(known.reduce((sum, value) => sum + value, 0)) : '—'
  }
  const { followers } = recordOf(answer.account)
  return (
    <p className="results-channel-numbers">
      {metrics.map((metric) => (
        <span key={metric}>
          <b>{sumOf(metric)}</b> {t(METRIC_LABELS[metric] ?? metric)}
        </span>
      ))}
      {isFiniteNumber(followers) && (
        <span>
          <b>{formatNumber(followers)}</b> {t('Follower')}
        </span>
      )}
    </p>
  )
}
