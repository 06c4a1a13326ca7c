import { isRecord } from '../core/json.ts'
import { isColor } from '../slide/colors.ts'
import type { IconLayer } from '../slide/slide-types.ts'

// The small icon that a generated deck may put into a corner of a slide.

/** The only icons that generated decks use. */
export const GENERATED_ICON_NAMES = Object.freeze([
  'heart',
  'sparkles',
  'shieldCheck',
  'circleCheck',
  'sun',
  'leaf',
] as const)
export type GeneratedIconName = (typeof GENERATED_ICON_NAMES)[number]

const SIZE = 0.1
const NEAR = 0.08
const FAR = 0.82

const placements = new Map<unknown, { x: number; y: number }>([
  ['top-left', { x: NEAR, y: NEAR }],
  ['top-right', { x: FAR, y: NEAR }],
  ['bottom-left', { x: NEAR, y: FAR }],
  ['bottom-right', { x: FAR, y: FAR }],
])

export type IconPlacement = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

/** The wish for an icon, from an AI answer or from the words of a slide. */
export interface IconSpec {
  name: GeneratedIconName
  placement: IconPlacement
  purpose?: string
}

/** Turns a wish into a layer. A wrong name or corner gives no icon rather than another one. */
export function iconLayerFromSpec(
  spec: unknown,
  index = 0,
  { color }: { color?: unknown } = {},
): IconLayer | null {
  if (!isRecord(spec)) return null
  const name = GENERATED_ICON_NAMES.find((known) => known === spec.name)
  const corner = placements.get(spec.placement)
  if (!name || !corner) return null
  return {
    id: `generated-icon-${index + 1}`,
    type: 'icon',
    name,
    ...corner,
    width: SIZE,
    height: SIZE,
    visible: true,
    opacity: 1,
    rotation: 0,
    color: isColor(color) ? color : '#202923',
    fill: 'none',
    strokeWidth: 1.8,
    purpose: String(spec.purpose ?? '').slice(0, 120),
  }
}
