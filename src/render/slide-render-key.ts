import type { Slide, TextRole } from '../models/slide/slide-types.ts'
import { drawnRank } from '../models/slide/text-sizing.ts'

/** Of an embedded picture, which can hold millions of characters, the ends tell enough. */
const LONGEST_WHOLE_ADDRESS = 256
const END_LENGTH = 96

const keys = new WeakMap<object, unknown>()

function shortened(_key: string, value: unknown): unknown {
  if (typeof value !== 'string' || value.length <= LONGEST_WHOLE_ADDRESS) return value
  if (!value.startsWith('data:')) return value
  return `${value.length}:${value.slice(0, END_LENGTH)}…${value.slice(-END_LENGTH)}`
}

/**
 * What tells two pictures apart, worked out once per object: slides are never changed in place. A
 * value that isn't an object is its own key.
 */
export function slideRenderKey(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (!keys.has(value)) {
    let key: unknown = value
    try {
      key = JSON.stringify(value, shortened)
    } catch {
      // Not storable: equal only to itself.
    }
    keys.set(value, key)
  }
  return keys.get(value)
}

const roleKeys = (role: TextRole) =>
  [
    'TextLook',
    'BoxColor',
    'X',
    'Y',
    'Width',
    'Height',
    'FontSize',
    'FontWeight',
    'Color',
    'Rotation',
    'Highlight',
    'Shadow',
    'Opacity',
    'Visible',
    'LineHeight',
    'TextTransform',
  ].map((key) => role + key)

/** Design keys that change only the slide's own texts. */
const BACKGROUND_TEXT_KEYS = new Set([
  ...roleKeys('title'),
  ...roleKeys('body'),
  'textX',
  'textY',
  'textWidth',
  'textHeight',
  'titleScale',
  'titleUnderline',
  'underlineWidth',
  'underlineColor',
])

/** The key of a designed slide drawn without texts and layers: typing doesn't change it. */
export function backgroundRenderKey(slide: Slide): string {
  const design = Object.entries(slide.design ?? {})
    .filter(([key]) => !BACKGROUND_TEXT_KEYS.has(key))
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return JSON.stringify(
    [slide.image || null, drawnRank(slide) !== null, Object.fromEntries(design)],
    shortened,
  )
}
