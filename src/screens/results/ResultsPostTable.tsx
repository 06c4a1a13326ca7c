import './ResultsPostTable.css'
import { ArrowDown, ArrowUp, ArrowUpRight, CopyPlus } from 'lucide'
import { type JSX, memo, useDeferredValue, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useKeptState } from '../../clients/use-kept-state.ts'
import type { OpenPublication } from '../../features/frame/screen-props.ts'
import {
  formatCompact,
  formatNumber,
  formatShortDate,
  formatTimes,
} from '../../features/results/results-format.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Select } from '../../kit/Select.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { outlierBand } from '../../models/discover/outlier-score.ts'
import { MIN_BASELINE_POSTS } from '../../models/results/account-scores.ts'
import { type MakeMoreInput, makeMoreInput } from '../../models/results/insights.ts'
import {
  METRIC_KEYS,
  METRIC_LABELS,
  type MetricKey,
  metricOf,
  PLATFORM_NAMES,
  type PlatformInfos,
  type ResultPost,
} from '../../models/results/result-types.ts'
import { isImported, providesOf, type SortKey } from '../../models/results/results-model.ts'
import { postAccountName } from './results-csv.ts'
import type { ResultsSort } from './use-results-filters.ts'

const PAGE = 50
const ROW_HEIGHT = 60
/** The chart and all else above the first row take more, which leaves some for a page that is zoomed out. */
const ABOVE_HEIGHT = 300
const NO_POSTS: readonly ResultPost[] = []

interface PostTableProps {
  /** In the order of `sort`. */
  posts: readonly ResultPost[]
  platforms: PlatformInfos
  sort: ResultsSort
  onSort: (sort: ResultsSort) => void
  onOpen: OpenPublication
  onMakeMore: (input: MakeMoreInput) => void
  nowMs: number
  /** The post that a link names. */
  selectedKey: string | null
}

type Translate = (german: string, values?: TextValues) => string

/** Every post with its numbers, a page at a time. */
export function ResultsPostTable(props: PostTableProps): JSX.Element {
  const { posts, platforms, sort, onSort, onOpen, onMakeMore, nowMs, selectedKey } = props
  const { t } = useLocale()
  const selected = posts.findIndex(({ stableKey }) => stableKey === selectedKey)
  const first = Math.max(PAGE, Math.ceil((selected + 1) / PAGE) * PAGE)
  // Another list or order starts at its first page.
  const list = `${posts.length}:${sort.key}:${sort.dir}:${selected}`
  const [more, setMore] = useKeptState('results rows', { of: list, count: 0 })
  const shown = first + (more.of === list ? more.count : 0)
  const rest = posts.length - shown
  const rows = useRowsInTurn(posts.slice(0, shown), `${sort.key}:${sort.dir}:${shown}`)

  const sortBy = (key: SortKey) =>
    onSort({ key, dir: sort.key === key && sort.dir === 'desc' ? 'asc' : 'desc' })
  const header = (key: SortKey, label: string) => (
    <SortHeader key={key} label={label} dir={sort.key === key ? sort.dir : null} onSort={() => sortBy(key)} />
  )
  return (
    <section
      className="result-posts"
      aria-labelledby="results-posts"
      // The page keeps its height while rows are on their way.
      style={{ minHeight: Math.min(shown, posts.length) * ROW_HEIGHT }}
    >
      <div className="result-posts-head">
        <h2 id="results-posts">
          {t('Alle Beiträge')} <span>{formatNumber(posts.length)}</span>
        </h2>
        <SortSelect sort={sort} onSort={onSort} />
      </div>
      <table>
        <thead>
          <tr>
            {header('date', t('Beitrag'))}
            {METRIC_KEYS.map((key) => header(key, t(METRIC_LABELS[key])))}
            {header('score', '×N')}
            <th>
              <span className="visually-hidden">{t('Öffnen')}</span>
            </th>
          </tr>
        </thead>
        <tbody>
          {rows.map((post) => (
            <PostRow
              key={post.stableKey}
              isSelected={post.stableKey === selectedKey}
              {...{ post, platforms, nowMs, onOpen, onMakeMore }}
            />
          ))}
        </tbody>
      </table>
      {rest > 0 && (
        <Button
          className="result-posts-more"
          onClick={() => setMore({ of: list, count: (more.of === list ? more.count : 0) + PAGE })}
        >
          {t('Weitere {n} anzeigen', { n: Math.min(PAGE, rest) })}
        </Button>
      )}
    </section>
  )
}

/**
 * What another choice of posts brings into the window is shown in one go with the rest of the page. New rows further
 * down follow a moment later: drawing them takes longer than everything else together.
 */
function useRowsInTurn(posts: readonly ResultPost[], order: string): readonly ResultPost[] {
  const drawn = useDeferredValue(posts, NO_POSTS)
  const drawnOrder = useDeferredValue(order)
  // Who changes the order or wants more rows looks at the table, wherever it stands.
  if (drawn === posts || drawnOrder !== order) return posts
  const known = new Set(drawn.map(({ stableKey }) => stableKey))
  // Unlike the inner height, this one can be read without a layout.
  const inView = Math.ceil((outerHeight - ABOVE_HEIGHT) / ROW_HEIGHT)
  return posts.filter(({ stableKey }, index) => index < inView || known.has(stableKey))
}

function SortHeader({
  label,
  dir,
  onSort,
}: {
  label: string
  dir: ResultsSort['dir'] | null
  onSort: () => void
}) {
  return (
    <th aria-sort={dir ? (dir === 'asc' ? 'ascending' : 'descending') : 'none'}>
      <button type="button" onClick={onSort}>
        {dir && <Icon icon={dir === 'asc' ? ArrowUp : ArrowDown} size={12} />}
        {label}
      </button>
    </th>
  )
}

function SortSelect({ sort, onSort }: Pick<PostTableProps, 'sort' | 'onSort'>) {
  const { t } = useLocale()
  const options = [
    { value: 'date:desc', label: t('Neueste zuerst') },
    { value: 'date:asc', label: t('Älteste zuerst') },
    ...METRIC_KEYS.map((key) => ({
      value: `${key}:desc`,
      label: t('Meiste {metric}', { metric: t(METRIC_LABELS[key]) }),
    })),
    { value: 'score:desc', label: t('Höchster ×N') },
  ]
  const value = `${sort.key}:${sort.dir}`
  const isListed = options.some((option) => option.value === value)
  return (
    <Select
      label={t('Sortieren nach')}
      labelHidden
      compact
      value={isListed ? value : ''}
      // Set by a column's head: the least first.
      options={isListed ? options : [{ value: '', label: '—', disabled: true }, ...options]}
      onChange={(chosen) => {
        const [key, dir] = chosen.split(':') as [SortKey, ResultsSort['dir']]
        onSort({ key, dir })
      }}
    />
  )
}

type PostRowProps = Pick<PostTableProps, 'platforms' | 'nowMs' | 'onOpen' | 'onMakeMore'> & {
  post: ResultPost
  isSelected: boolean
}

const PostRow = memo(function PostRow({
  post,
  isSelected,
  platforms,
  nowMs,
  onOpen,
  onMakeMore,
}: PostRowProps) {
  const { t } = useLocale()
  const row = useRef<HTMLTableRowElement>(null)
  const { channel, publicationId, draftId, url, score } = post
  const title = post.title || post.hook || t('Beitrag ohne Titel')
  const platform = PLATFORM_NAMES[channel]

  useEffect(() => {
    if (!isSelected) return
    row.current?.scrollIntoView({ block: 'center' })
    row.current?.focus({ preventScroll: true })
  }, [isSelected])

  const facts = [
    `${platform}${post.isShort ? ' Shorts' : ''}`,
    postAccountName(post, platforms),
    formatShortDate(post.publishedAt, nowMs),
  ]
  return (
    <tr ref={row} tabIndex={-1} aria-current={isSelected || undefined}>
      <td className="result-post">
        <div>
          <ResultThumb post={post} />
          <div className="result-post-text">
            {publicationId ? (
              <button
                type="button"
                className="result-post-title"
                title={t('Veröffentlichung öffnen')}
                onClick={() => onOpen(publicationId)}
              >
                {title}
              </button>
            ) : (
              <span className="result-post-title">{title}</span>
            )}
            <p className="result-post-facts">
              {facts.filter(Boolean).join(' · ')}
              <SourceBadge post={post} />
              {post.measurable === false && (
                <span className="result-post-fact">{t('Bestätigt · keine Plattform-ID')}</span>
              )}
            </p>
          </div>
        </div>
      </td>
      {METRIC_KEYS.map((key) => (
        <MetricCell key={key} post={post} metric={key} platforms={platforms} />
      ))}
      <td data-label="×N">
        <span className="times-badge" data-band={outlierBand(score)} title={scoreHint(post, t)}>
          {formatTimes(score)}
        </span>
      </td>
      <td className="result-post-actions">
        {draftId && (
          <IconButton
            icon={CopyPlus}
            size="compact"
            iconSize={16}
            label={t('Mehr davon')}
            onClick={() => onMakeMore(makeMoreInput(post))}
          />
        )}
        {url && (
          <Tooltip label={t('Auf {platform} öffnen', { platform })}>
            <a
              className="icon-button icon-button-compact"
              href={url}
              target="_blank"
              rel="noopener noreferrer"
              aria-label={t('Auf {platform} öffnen', { platform })}
            >
              <Icon icon={ArrowUpRight} size={16} />
            </a>
          </Tooltip>
        )}
      </td>
    </tr>
  )
})

function MetricCell({
  post,
  metric,
  platforms,
}: {
  post: ResultPost
  metric: MetricKey
  platforms: PlatformInfos
}) {
  const { t } = useLocale()
  const value = metricOf(post, metric)
  const label = t(METRIC_LABELS[metric])
  if (value !== undefined) {
    return (
      <td data-label={label} title={formatNumber(value)}>
        {formatCompact(value)}
      </td>
    )
  }
  const isGiven = providesOf(platforms, post.channel).includes(metric)
  const reason = t(isGiven ? 'Keine Daten von {platform}' : 'Wird von {platform} nicht geliefert.', {
    platform: PLATFORM_NAMES[post.channel],
  })
  return (
    <td data-label={label} title={reason} className="result-missing">
      <span aria-hidden="true">—</span>
      <span className="visually-hidden">{reason}</span>
    </td>
  )
}

function SourceBadge({ post }: { post: ResultPost }) {
  const { t } = useLocale()
  return isImported(post) ? (
    <span
      className="result-post-fact"
      title={t('Von der Plattform importiert, nicht mit Radarez veröffentlicht')}
    >
      {t('Importiert')}
    </span>
  ) : (
    <span className="result-post-fact">Radarez</span>
  )
}

function ResultThumb({ post: { thumbnail, channel } }: { post: ResultPost }) {
  const [failed, setFailed] = useState('')
  const src = thumbnail && /^\/(?!\/)/.test(thumbnail) ? thumbnail : ''
  const hasPicture = src !== '' && failed !== src
  return (
    <span className="result-thumb" aria-hidden="true">
      {hasPicture && <ThumbnailImage src={src} sizes="40px" onError={() => setFailed(src)} />}
      <ChannelLogo id={channel} small={hasPicture} />
    </span>
  )
}

function scoreHint({ score, scoreReason, channel }: ResultPost, t: Translate): string {
  if (isFiniteNumber(score)) {
    return t('Aufrufe ÷ Median deiner anderen Beiträge auf {platform}', { platform: PLATFORM_NAMES[channel] })
  }
  if (scoreReason === 'young') return t('Jünger als 48 Stunden – noch kein fairer Vergleich')
  if (scoreReason === 'few-posts') {
    return t('Ab {n} anderen Beiträgen mit Aufrufen auf dieser Plattform', { n: MIN_BASELINE_POSTS })
  }
  return t('Noch keine Aufrufe')
}
