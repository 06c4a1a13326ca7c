import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Spinner } from '../../kit/Spinner.tsx'

export function PageLoading() {
  const { t } = useLocale()
  return (
    <p className="app-page-loading" role="status">
      <Spinner />
      {t('Ansicht wird geladen …')}
    </p>
  )
}
