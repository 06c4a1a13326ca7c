import { moveItem } from '../../kit/move-item.ts'
import { LAYER_TYPE_LABELS, ROLE_LABELS } from '../../models/editor/change-descriptions.ts'
import type { Slide, SlideLayer } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'

export interface LayerRow {
  id: string
  /** The slide's own title or body, which has no place in the order. */
  base: boolean
  type: SlideLayer['type']
  label: string
  preview: string
  visible: boolean
  locked: boolean
  /** The picture of a sticker. */
  src?: string
}

/** The slide's own texts, then its layers from front to back. */
export function layerRows({ design, layers, ...slide }: Slide): LayerRow[] {
  const roles = design ? (['title', 'body'] as const) : []
  return [
    ...roles.map((role) => ({
      id: role,
      base: true,
      type: 'text' as const,
      label: ROLE_LABELS[role],
      preview: plainText(slide[role]).trim(),
      visible: design?.[`${role}Visible`] !== false,
      locked: design?.[`${role}Locked`] === true,
    })),
    ...layers.toReversed().map((layer) => ({
      id: layer.id,
      base: false,
      type: layer.type,
      label: LAYER_TYPE_LABELS[layer.type],
      preview: layer.type === 'text' ? plainText(layer.text).trim() : '',
      visible: layer.visible,
      locked: layer.locked === true,
      ...(layer.type === 'image' && { src: layer.src }),
    })),
  ]
}

/** Moves a layer into a gap between the rows, which show the front first. */
export function moveLayerInRows(layers: SlideLayer[], id: string, slot: number): SlideLayer[] {
  const rows = layers.toReversed()
  const moved = moveItem(
    rows,
    rows.findIndex((layer) => layer.id === id),
    slot,
  )
  return moved === rows ? layers : moved.toReversed()
}
