import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import type { PageId } from '../../models/navigation/app-pages.ts'
import { PAGE_TITLES } from '../navigation/page-titles.ts'

/** Stands for a page whose screen this version does not have yet, and says so. */
export function ComingPage({ page, onHome }: { page: PageId; onHome: () => void }) {
  const { t } = useLocale()
  return (
    <>
      <PageHead title={t(PAGE_TITLES[page])} />
      <EmptyState
        title={t('Diese Seite ist noch nicht fertig.')}
        text={t('Deine Slideshows findest du auf der Startseite.')}
        action={<Button onClick={onHome}>{t('Zur Startseite')}</Button>}
      />
    </>
  )
}
