/*
 * Edits the frame of one element, either through the align buttons or through four number fields.
 * Both ways end in place, which clamps the whole frame and writes it to the slide's design for the
 * title and body or to the layer otherwise. Frames are fractions of the slide throughout; only the
 * fields' limits and display are in percent.
 */
import './GeometryControls.css'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { ScrubNumberField } from '../../../kit/inspector/ScrubNumberField.tsx'
import { elementBounds, elementBox, isBaseId, layerOf } from '../../../models/editor/slide-elements.ts'
import { alignedLayerGeometry, clampLayerGeometry } from '../../../models/slide/layers.ts'
import type { Frame } from '../../../models/slide/slide-types.ts'
import { ALIGN_ACTIONS } from '../canvas/align-actions.ts'
import { useEditor } from '../editor-state.ts'

/**
 * Pairs of width and height. A title can be from 0.18 to 0.92 of the slide wide, a layer from 0.02
 * to all of it.
 */
const SMALLEST = { title: [0.18, 0.08], body: [0.18, 0.1], layer: [0.02, 0.02] } as const
const LARGEST = { title: [0.92, 0.58], body: [0.92, 0.68], layer: [1, 1] } as const

/** Place and size of an element, in percent of the slide. */
export function GeometryControls({ id }: { id: string }): JSX.Element | null {
  const { t } = useLocale()
  const { slide, commands } = useEditor()
  const found = elementBox(slide, id)
  if (!found) return null
  const layer = layerOf(slide, id)
  // The role doubles as the prefix of the design's keys; null means that the element is a layer.
  const role = isBaseId(id) ? id : null
  const options = { base: role !== null, kind: role ?? undefined }
  // Clamped before use, so fields and align buttons start from a frame within the limits even if
  // the stored one isn't.
  const box = clampLayerGeometry(found, options)
  const { left, right, top, bottom } = elementBounds(id)
  const [minWidth, minHeight] = SMALLEST[role ?? 'layer']
  const [maxWidth, maxHeight] = LARGEST[role ?? 'layer']
  const design = slide.design ?? {}
  const isHidden = role
    ? design[`${role}Visible`] === false || design[`${role}Opacity`] === 0
    : !layer?.visible || layer.opacity === 0
  // A title or body without a stored visibility or opacity counts as visible; a layer that can't
  // be found counts as hidden.
  const disabled = isHidden || found.locked

  // Takes only what changes. The rest comes from box, and clamping them together may also adjust
  // values that the caller didn't name.
  const place = (change: Partial<Frame>) => {
    const { x, y, width, height } = clampLayerGeometry({ ...box, ...change }, options)
    if (role) {
      // For the title this writes titleX, titleY, titleWidth and titleHeight in one update.
      commands.updateDesign({
        [`${role}X`]: x,
        [`${role}Y`]: y,
        [`${role}Width`]: width,
        [`${role}Height`]: height,
      })
    } else commands.updateLayer(id, { x, y, width, height })
  }
  // Short label, spoken name, key, minimum and maximum. The maximum depends on the rest of the
  // frame: with right at 1 and a width of 0.4, X ends at 0.6, which the field gets as 60.
  const fields: [string, string, keyof Frame, number, number][] = [
    ['X', 'X (%)', 'x', left, right - box.width],
    ['Y', 'Y (%)', 'y', top, bottom - box.height],
    ['↔', t('Breite (%)'), 'width', minWidth, Math.min(maxWidth, right - box.x)],
    ['↕', t('Höhe (%)'), 'height', minHeight, Math.min(maxHeight, bottom - box.y)],
  ]
  return (
    <>
      <div role="group" aria-label={t('Ebene ausrichten')} className="geometry-align">
        {ALIGN_ACTIONS.map(({ label, icon, horizontal, vertical }) => (
          <IconButton
            key={label}
            size="compact"
            icon={icon}
            label={t(label)}
            disabled={disabled}
            // One element's place, also while others are selected with it.
            onClick={() => place(alignedLayerGeometry(box, horizontal, vertical, options))}
          />
        ))}
      </div>
      <div className="geometry-fields">
        {fields.map(([label, name, key, min, max]) => (
          <ScrubNumberField
            key={key}
            label={label}
            ariaLabel={name}
            unit="%"
            scale={100}
            min={Math.round(min * 100)}
            max={Math.round(max * 100)}
            value={box[key]}
            disabled={disabled}
            seal={commands.seal}
            gesture={commands.gesture}
            onChange={(value) => place({ [key]: value })}
          />
        ))}
      </div>
    </>
  )
}
