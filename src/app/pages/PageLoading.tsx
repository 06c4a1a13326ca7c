import { useLocale } from '../../clients/LocaleProvider.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'

export function PageLoading() {
  const { t } = useLocale()
  return <SkeletonDecks className="app-page-loading" label={t('Ansicht wird geladen …')} />
}
