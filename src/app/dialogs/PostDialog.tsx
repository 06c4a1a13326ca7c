import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useChangesOf } from '../../clients/use-changes.ts'
import { AiKeyNotice } from '../../features/ai/AiKeyNotice.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Fold } from '../../kit/Fold.tsx'
import { Select } from '../../kit/Select.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { discoveryCardTitle } from '../../models/discover/post-title.ts'
import { displayDate } from '../../models/drafts/draft-presentation.ts'
import { OriginalPreview } from '../../screens/remix/OriginalPreview.tsx'
import { useAppState } from '../controller/app-store.ts'
import type { AppController, AppDialog } from '../controller/app-types.ts'

const FORMATS = [
  'Unsortiert',
  'How-to',
  'Fehler & Lösung',
  'Liste',
  'Checkliste',
  'Vorher / Nachher',
  'Story',
]

interface PostDialogProps {
  app: AppController
  dialog: Extract<AppDialog, { kind: 'post' }>
}

/** On a phone, the button that was pressed stands far above it. */
const showOnce = (banner: HTMLElement | null) => banner?.scrollIntoView({ block: 'nearest' })

/** A captured post, large, with what the brand has noted about it. */
export function PostDialog({ app, dialog: { post, loading } }: PostDialogProps) {
  const { t } = useLocale()
  const busy = useAppState(app, (state) => state.busy)
  const error = useAppState(app, (state) => state.error)
  const { commands } = app
  const format = textForm(post.format) || 'Unsortiert'
  useChangesOf(['post'], () => void commands.followPost())
  const hasSlides = Array.isArray(post.slides) && post.slides.length > 0
  return (
    <OriginalPreview
      post={post}
      title={textForm(recordOf(post.blueprint).title) || discoveryCardTitle(post) || t('Slideshow')}
      busy={busy || loading}
      remixDisabled={busy || loading}
      onClose={commands.closeDialog}
      onCapture={(source) => void commands.captureOriginals(source)}
      onRemix={() => void commands.startAdaptation(post)}
    >
      {loading && (
        <p role="status">
          <Spinner /> {t('Originale und Details werden geladen …')}
        </p>
      )}
      {error && (
        <div ref={showOnce}>
          <ErrorBanner title={t(error)} />
        </div>
      )}
      {!runsOnPhone() && <AiKeyNotice images compact />}
      <Fold title={t('Beschreibung & Details')} className="original-more">
        <div>
          <p>{textForm(post.caption) || t('Keine Beschreibung vorhanden.')}</p>
          <Select
            label={t('In deiner Sammlung einordnen')}
            disabled={loading}
            value={format}
            options={[...new Set([...FORMATS, format])].map((value) => ({ value, label: t(value) }))}
            onChange={(next) => void commands.setPostFormat(post, next)}
          />
          <p>
            {t('Gesehen am')} {displayDate(textForm(post.observedAt))}.{' '}
            {t('Nutze für deine Version eigene Bilder und Texte.')}
          </p>
          <Button
            size="compact"
            disabled={busy || loading || !hasSlides}
            onClick={() => void commands.downloadOriginals(post)}
          >
            {t('Originale herunterladen')}
          </Button>
        </div>
      </Fold>
    </OriginalPreview>
  )
}
