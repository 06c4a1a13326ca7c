import { type JSX, Suspense } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { lazyPart } from '../../../clients/lazy-part.ts'
import { useEditor } from '../editor-state.ts'

export const { Part: StickerPanel, load: loadStickerPanel } = lazyPart(() => import('./StickerPanel.tsx'))

/** The sticker panel, which loads when it is first needed. */
export function StickerTab(): JSX.Element {
  const { t } = useLocale()
  const { canAddLayer, commands } = useEditor()
  return (
    <div>
      {!canAddLayer && <p className="inspector-note">{t('Diese Slide hat schon 20 Ebenen.')}</p>}
      <Suspense fallback={null}>
        <StickerPanel disabled={!canAddLayer} onInsert={(item, on) => commands.insertSticker(item, { on })} />
      </Suspense>
    </div>
  )
}
