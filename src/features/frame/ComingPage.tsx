/*
 * Shows a translated title, a short notice and one button that leads back to the start page.
 */
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { PageHead } from '../../kit/PageHead.tsx'

interface ComingPageProps {
  /** German. */
  title: string
  /**
   * Replaces the default way home, for a caller that has its own navigation.
   */
  onHome?: () => void
}

/**
 * Changing the hash moves to another address without loading the document again.
 */
const toStartPage = () => {
  location.hash = 'workspace'
}

/** Stands for a screen that this version does not have yet, and says so. */
export function ComingPage({ title, onHome = toStartPage }: ComingPageProps) {
  const { t } = useLocale()
  return (
    <>
      <PageHead title={t(title)} />
      <EmptyState
        title={t('Diese Seite ist noch nicht fertig.')}
        text={t('Deine Slideshows findest du auf der Startseite.')}
        action={<Button onClick={onHome}>{t('Zur Startseite')}</Button>}
      />
    </>
  )
}
