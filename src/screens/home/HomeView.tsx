import './HomeView.css'
import { type ComponentProps, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftGrid } from '../../features/drafts/DraftGrid.tsx'
import type { HomeViewProps } from '../../features/frame/screen-props.ts'
import { afterPaint } from '../../kit/after-paint.ts'
import { StartField } from './StartField.tsx'

const SHOWN_DRAFTS = 4

/** Where a brand starts: something new from one field, what was begun, and templates to begin with. */
export default function HomeView({
  brand,
  drafts,
  onDraft,
  onTemplateDraft,
  onIdea,
  onInspect,
  onNavigate,
}: HomeViewProps) {
  const { t } = useLocale()
  const recent = drafts.toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1)).slice(0, SHOWN_DRAFTS)
  return (
    <div className="home">
      <header>
        <h1 className="home-title">{t('Finden. Anpassen. Posten.')}</h1>
        <p className="home-sub">
          {t('Füg einen TikTok-Link ein, nenn eine Nische oder schreib deine Idee.')}
        </p>
        <StartField onIdea={onIdea} onInspect={onInspect} onNavigate={onNavigate} />
      </header>
      {recent.length > 0 && (
        <section aria-labelledby="home-continue">
          <header className="home-section-head">
            <h2 id="home-continue">{t('Weitermachen')}</h2>
            <button type="button" className="home-link" onClick={() => onNavigate('library')}>
              {t('Alle Beiträge')}
            </button>
          </header>
          <DraftGrid drafts={recent} onDraft={onDraft} />
        </section>
      )}
      <StarterTemplates
        compact={recent.length > 0}
        contentLanguage={brand.brandLanguage}
        brand={brand.brand}
        limit={recent.length > 0 ? 6 : 12}
        onOpen={onTemplateDraft}
      />
    </div>
  )
}

type Gallery = typeof import('../../features/starter/StarterTemplateGrid.tsx').StarterTemplateGrid
let loadedGallery: Gallery | undefined

/** The gallery with its covers follows right after the page, which shows the sooner. */
function StarterTemplates(props: ComponentProps<Gallery>) {
  const [Loaded, setLoaded] = useState(() => loadedGallery)
  useEffect(() => {
    if (loadedGallery) return
    return afterPaint(() => {
      import('../../features/starter/StarterTemplateGrid.tsx').then(
        ({ StarterTemplateGrid }) => {
          loadedGallery = StarterTemplateGrid
          setLoaded(() => StarterTemplateGrid)
        },
        () => {
          // The rest of the page works without it; the next visit tries again.
        },
      )
    })
  }, [])
  return Loaded && <Loaded {...props} />
}
