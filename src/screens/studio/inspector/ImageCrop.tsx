/*
 * Lets the user choose which part of the slide's photo shows and which area of the slide it
 * covers. Presets, placement and reset all run through one `change` function, which writes to the
 * slide's design and keeps an open crop draft in step with it. The crop state found at the first
 * opening is held as the point that cancelling goes back to. It is kept in the editor state's
 * `tabCrops` map under the slide's key, so it outlives this component.
 */
import { ArrowDown, ArrowLeft, ArrowRight, ArrowUp, Dot } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import { cropFromFocal, shownCrop } from '../../../models/slide/photo-crop.ts'
import type { DesignPatch } from '../deck-operations.ts'
import { useEditor } from '../editor-state.ts'
import { CropStage } from './CropStage.tsx'
import type { FocalPreset } from './crop-presets.ts'
import { useInSight } from './use-in-sight.ts'

/**
 * CSS `object-position` values, horizontal share first: 'left' is 0% across and 50% down.
 * ImagePanel places its preview thumbnail with them.
 */
export const FOCAL_POSITIONS: Readonly<Record<FocalPreset, string>> = {
  left: '0% 50%',
  center: '50% 50%',
  right: '100% 50%',
  top: '50% 0%',
  bottom: '50% 100%',
}

const PRESETS = [
  { value: 'left', label: 'Links', icon: ArrowLeft },
  { value: 'center', label: 'Mitte', icon: Dot },
  { value: 'right', label: 'Rechts', icon: ArrowRight },
  { value: 'top', label: 'Oben', icon: ArrowUp },
  { value: 'bottom', label: 'Unten', icon: ArrowDown },
] as const

const PLACEMENTS = [
  { value: 'full', label: 'Ganzflächig' },
  { value: 'top', label: 'Oben' },
  { value: 'bottom', label: 'Unten' },
  { value: 'left', label: 'Links' },
  { value: 'right', label: 'Rechts' },
  { value: 'none', label: 'Ausblenden' },
] as const

/** Which part of the photo shows, and where on the slide it lies. */
export function ImageCrop({ onClose }: { onClose: () => void }): JSX.Element {
  const { t } = useLocale()
  const part = useInSight<HTMLElement>()
  const { slide, slideKey, state, commands } = useEditor()
  const { imageFocal = 'center', imagePlacement = 'full', imageCrop } = slide.design ?? {}
  // A start that is already stored wins over a fresh one. Otherwise a second mount on the same
  // slide would take the changed crop for the original, and cancelling would no longer undo the
  // earlier changes.
  const [start] = useState(() => state.tabCrops.get(slideKey) ?? commands.cropStart(slide))
  // `void` drops the Map that `set` returns, because an effect may return nothing but a cleanup
  // function.
  useEffect(() => void state.tabCrops.set(slideKey, start), [state.tabCrops, slideKey, start])
  // The option lists are module constants and hold the German texts, so their labels are
  // translated at render. The generic keeps the literal type of `value` for the change handlers.
  const translated = <Option extends { label: string }>(options: readonly Option[]) =>
    options.map((option) => ({ ...option, label: t(option.label) }))

  const change = (patch: DesignPatch) => {
    commands.seal()
    // A crop made by hand would keep hiding what is chosen here.
    commands.updateDesign({ imageCrop: null, ...patch })
    // The stage prefers the draft to the saved crop, so a stale draft would hide the new choice. A
    // patch without a focal point uses the present one: choosing placement 'top' while 'left' is
    // set rebuilds the draft for 'left'.
    if (state.cropDraft) commands.update({ cropDraft: cropFromFocal(patch.imageFocal ?? imageFocal) })
  }
  // The crop goes back to its start before the panel closes. Closing alone keeps what was changed,
  // which is what the accept button does.
  const cancel = () => {
    commands.cancelCrop(start)
    onClose()
  }
  // Missing design fields were filled with 'center' and 'full' above, so a slide without a design
  // counts as untouched too.
  const isUntouched = imageFocal === 'center' && imagePlacement === 'full' && !imageCrop
  return (
    <section ref={part} className="image-panel-mode" aria-label={t('Bildausschnitt')}>
      <CropStage
        image={slide.image}
        placement={imagePlacement}
        crop={state.cropDraft ?? shownCrop(slide.design ?? {})}
        focal={imageFocal}
        onFocal={(preset) => change({ imageFocal: preset })}
      />
      <SegmentedControl
        label={t('Bildausschnitt')}
        options={translated(PRESETS)}
        value={imageFocal}
        onChange={(preset) => change({ imageFocal: preset })}
      />
      <div className="image-panel-hint">
        <p className="inspector-note">{t('Ziehe den Rahmen oder wähle eine Richtung.')}</p>
        <Button
          look="plain"
          size="compact"
          disabled={isUntouched}
          onClick={() => change({ imageFocal: 'center', imagePlacement: 'full' })}
        >
          {t('Zurücksetzen')}
        </Button>
      </div>
      <h3>{t('Bildfläche')}</h3>
      <Pills
        label={t('Bildfläche')}
        options={translated(PLACEMENTS)}
        value={imagePlacement}
        onChange={(placement) => change({ imagePlacement: placement })}
      />
      {/* The crop bar on the slide has the same buttons. */}
      {!state.cropDraft && (
        <div className="image-panel-actions">
          <Button size="compact" onClick={cancel}>
            {t('Abbrechen')}
          </Button>
          <Button size="compact" look="primary" onClick={onClose}>
            {t('Ausschnitt übernehmen')}
          </Button>
        </div>
      )}
    </section>
  )
}
