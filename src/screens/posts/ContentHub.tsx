import { Plus } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftGrid } from '../../features/drafts/DraftGrid.tsx'
import type { ContentHubProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { PageHead } from '../../kit/PageHead.tsx'

/** Every saved slideshow of the brand. */
export default function ContentHub({
  drafts,
  onDraft,
  onCreate,
}: Pick<ContentHubProps, 'drafts' | 'onDraft' | 'onCreate'>) {
  const { t } = useLocale()
  const shown = drafts
    .filter(({ trashedAt }) => !trashedAt)
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  const create = (
    <Button look="primary" icon={Plus} onClick={() => onCreate()}>
      {t('Neue Slideshow')}
    </Button>
  )
  return (
    <>
      <PageHead title={t('Beiträge')} meta={shown.length || undefined} actions={shown.length > 0 && create} />
      {shown.length > 0 ? (
        <DraftGrid drafts={shown} onDraft={onDraft} />
      ) : (
        <EmptyState
          title={t('Noch keine Entwürfe gespeichert.')}
          text={t('Gestalte und speichere deinen ersten Beitrag.')}
          action={create}
        />
      )}
    </>
  )
}
