import './PageLoading.css'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Skeleton, SkeletonDecks } from '../../kit/Skeleton.tsx'
import type { PageId } from '../../models/navigation/app-pages.ts'

const STYLE_TILES = 6
const ROWS = 6

type PageForm = 'cards' | 'rows' | 'board' | 'chart' | 'idea' | 'slide'

/** All other pages show cards. */
const FORMS: Partial<Record<PageId, PageForm>> = {
  plan: 'board',
  results: 'chart',
  'published-library': 'rows',
  settings: 'rows',
  help: 'rows',
}

/** Stands in for a page in its own form. */
export function PageLoading({
  page,
  form = FORMS[page ?? 'workspace'] ?? 'cards',
}: {
  page?: PageId
  form?: PageForm
}) {
  const { t } = useLocale()
  const label = t('Ansicht wird geladen …')
  if (form !== 'idea' && form !== 'slide') {
    return (
      <div className={`page-loading page-loading-${form}`}>
        <Skeleton className="page-loading-title" />
        <Skeleton className="page-loading-sub" />
        {form === 'cards' ? (
          <SkeletonDecks label={label} />
        ) : (
          <div role="status" aria-label={label} className="page-loading-content">
            {form !== 'rows' && <Skeleton className="page-loading-block" />}
            {form !== 'board' &&
              Array.from({ length: form === 'rows' ? ROWS : 2 }, (_, index) => (
                <Skeleton key={index} className="page-loading-row" />
              ))}
          </div>
        )}
      </div>
    )
  }
  return (
    <div role="status" aria-label={label} className={`studio-loading studio-loading-${form}`}>
      {form === 'idea' && (
        <div className="studio-loading-main">
          <Skeleton className="studio-loading-title" />
          <Skeleton className="studio-loading-field" />
          <div className="studio-loading-tiles">
            {Array.from({ length: STYLE_TILES }, (_, index) => (
              <Skeleton key={index} className="skeleton-slide" />
            ))}
          </div>
        </div>
      )}
      <div className="studio-loading-stage">
        <Skeleton className="skeleton-slide" />
      </div>
    </div>
  )
}
