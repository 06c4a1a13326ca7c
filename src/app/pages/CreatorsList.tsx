import './CreatorsList.css'
import { useDeferredValue } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Chip, type ChipTone } from '../../kit/Chip.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'
import { compactNumber, percentText } from '../../models/core/display-values.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { type AccountVerdict, verdict } from '../../models/research/account-verdict.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { useBrandPart } from '../controller/use-brand-part.ts'

const VERDICTS: Readonly<Record<AccountVerdict['status'], { label: string; tone: ChipTone }>> = {
  passed: { label: 'Passt', tone: 'success' },
  near: { label: 'Fast passend', tone: 'attention' },
  failed: { label: 'Passt nicht', tone: 'neutral' },
  unknown: { label: 'Noch offen', tone: 'neutral' },
}

const countOf = (value: unknown) => (typeof value === 'number' ? value : null)

/** Most searches visit nobody's profile: then only the posts that they found tell of their creators. */
function withFound(measured: readonly JsonRecord[], posts: readonly JsonRecord[]): JsonRecord[] {
  const known = new Set(measured.map(({ id }) => id))
  const fitting = posts.filter(({ raw }) => recordOf(recordOf(raw).relevance).status !== 'mismatch')
  const byCreator = Map.groupBy(fitting, ({ handle }) => textForm(handle))
  const found = [...byCreator].filter(([handle]) => handle && !known.has(handle.toLowerCase()))
  const seen = found.map(([handle, own]) => {
    const { niche, observedAt } = own[0]!
    const views = own.reduce((sum, post) => sum + (countOf(post.views) ?? 0), 0) || null
    const sourceUrl = `https://www.tiktok.com/@${handle}`
    return { id: handle.toLowerCase(), handle, niche, observedAt, views, windowDays: 0, sourceUrl }
  })
  return [...measured, ...seen]
}

/** The creators whose posts the brand's searches have found. */
export function CreatorsList({ app }: { app: AppController }) {
  const { t } = useLocale()
  const measured = useBrandPart(app, 'accounts')
  const posts = useBrandPart(app, 'posts')
  const filters = useAppState(app, (state) => state.filters)
  const search = useDeferredValue(useAppState(app, (state) => state.creatorSearch))
  if (!measured || !posts) return <SkeletonDecks label={t('Konten werden geladen …')} />

  const accounts = withFound(measured, posts)
  const wanted = search.trim().toLowerCase()
  const shown = accounts
    .filter(({ handle, displayName, niche }) =>
      [handle, displayName, niche].map(textForm).join(' ').toLowerCase().includes(wanted),
    )
    .sort((a, b) => (countOf(b.views) ?? -1) - (countOf(a.views) ?? -1))
  if (shown.length === 0) {
    const hasAny = accounts.length > 0
    return (
      <EmptyState
        title={t(hasAny ? 'Keine passenden Konten' : 'Noch keine Creator')}
        text={t(
          hasAny
            ? 'Passe Suchbegriff oder Filter an.'
            : 'Creator erscheinen hier, sobald deine Suchen Vorlagen gefunden haben.',
        )}
        action={
          hasAny && (
            <Button onClick={() => app.update({ creatorSearch: '' })}>{t('Filter zurücksetzen')}</Button>
          )
        }
      />
    )
  }
  return (
    <ul className="creators">
      {shown.map((account) => (
        <li key={textForm(account.id)}>
          <CreatorRow
            account={account}
            rating={verdict(account, filters)}
            onOpen={() => app.commands.openDialog({ kind: 'account', account, tab: 'posts' })}
          />
        </li>
      ))}
    </ul>
  )
}

interface CreatorRowProps {
  account: JsonRecord
  rating: AccountVerdict
  onOpen: () => void
}

function CreatorRow({ account, rating, onOpen }: CreatorRowProps) {
  const { t } = useLocale()
  const handle = textForm(account.handle)
  const initial = (handle || textForm(account.displayName)).replace(/^@/, '')[0] ?? '?'
  const share = countOf(account.slideshowShare)
  const facts = [
    textForm(account.niche) || t('Ohne Nische'),
    t('{count} Follower', { count: compactNumber(countOf(account.followers)) }),
    share !== null && t('{v0} % Slideshows', { v0: share }),
    t('{count} Aufrufe', { count: compactNumber(countOf(account.views)) }),
  ]
  const { label, tone } = VERDICTS[rating.status]
  return (
    <>
      <span className="creator-initial" aria-hidden="true">
        {initial.toUpperCase()}
      </span>
      <button type="button" className="creator-name" onClick={onOpen}>
        @{handle}
        <small>{facts.filter(Boolean).join(' · ')}</small>
      </button>
      <Chip tone={tone}>
        {t(label)}
        {rating.status === 'near' && ` · ${percentText(rating.margin)}`}
      </Chip>
      <Button size="compact" onClick={onOpen}>
        {t('Slideshows zeigen')}
      </Button>
    </>
  )
}
