import './HomeView.css'
import { Plus } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftGrid } from '../../features/drafts/DraftGrid.tsx'
import type { HomeViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'

const SHOWN_DRAFTS = 8

export default function HomeView({ drafts, onDraft, onCreate, onNavigate }: HomeViewProps) {
  const { t } = useLocale()
  const recent = drafts.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)).slice(0, SHOWN_DRAFTS)
  return (
    <div className="home">
      <h1 className="home-title">{t('Finden. Anpassen. Posten.')}</h1>
      {recent.length === 0 ? (
        <EmptyState
          title={t('Noch keine Entwürfe gespeichert.')}
          text={t('Gestalte und speichere deinen ersten Beitrag.')}
          action={
            <Button look="primary" icon={Plus} onClick={() => onCreate()}>
              {t('Ersten Beitrag erstellen')}
            </Button>
          }
        />
      ) : (
        <section aria-labelledby="home-continue">
          <header className="home-section-head">
            <h2 id="home-continue">{t('Weiterarbeiten')}</h2>
            <button type="button" className="home-link" onClick={() => onNavigate('library')}>
              {t('Alle Beiträge')}
            </button>
          </header>
          <DraftGrid drafts={recent} onDraft={onDraft} />
        </section>
      )}
    </div>
  )
}
