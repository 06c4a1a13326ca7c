import './PageLoading.css'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Skeleton, SkeletonDecks } from '../../kit/Skeleton.tsx'

const STYLE_TILES = 6

/** Stands in for a page in its own form: most show cards, the studio an idea's form or a slide. */
export function PageLoading({ form = 'cards' }: { form?: 'cards' | 'idea' | 'slide' }) {
  const { t } = useLocale()
  const label = t('Ansicht wird geladen …')
  if (form === 'cards') return <SkeletonDecks className="app-page-loading" label={label} />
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
