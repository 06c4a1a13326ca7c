import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ResourceLibraryProps } from '../../features/frame/screen-props.ts'
import { StarterTemplateGrid } from '../../features/starter/StarterTemplateGrid.tsx'
import { PageHead } from '../../kit/PageHead.tsx'

/** Everything a slideshow can be made from. */
export default function ResourceLibrary({ brand, onDraft }: Pick<ResourceLibraryProps, 'brand' | 'onDraft'>) {
  const { t } = useLocale()
  return (
    <>
      <PageHead title={t('Vorlagen')} />
      <StarterTemplateGrid contentLanguage={brand.brandLanguage} brand={brand.brand} onOpen={onDraft} />
    </>
  )
}
