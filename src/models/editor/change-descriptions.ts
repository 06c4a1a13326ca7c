import { deepEqual } from '../core/deep-values.ts'
import { clamp } from '../core/numbers.ts'
import type { Slide, SlideDesign, SlideLayer, TextRole } from '../slide/slide-types.ts'
import type { EditorSnapshot } from './editor-history.ts'

/** Names of steps for undo and redo; {target} is the element. */
export const CHANGE_LABELS = Object.freeze({
  move: '{target} verschieben',
  resize: '{target} skalieren',
  rotate: '{target} drehen',
  text: '{target} bearbeiten',
  color: 'Farbe von {target}',
  style: 'Stil von {target}',
  look: 'Look von {target}',
  hide: '{target} ausblenden',
  show: '{target} einblenden',
  lock: '{target} sperren',
  unlock: '{target} entsperren',
  add: '{target} hinzufügen',
  remove: '{target} löschen',
  order: 'Ebenenreihenfolge',
  'slide-add': 'Slide hinzufügen',
  'slide-remove': 'Slide löschen',
  'slide-order': 'Slides sortieren',
  image: 'Bild ändern',
  crop: 'Bildausschnitt',
  design: 'Gestaltung ändern',
  theme: 'Look ändern',
  slides: 'Mehrere Slides ändern',
  'text-design': 'Textdesign auf alle Slides',
  change: 'Änderung',
})
type ChangeAction = keyof typeof CHANGE_LABELS

/** What a step did, and what to show again when it is undone or redone. */
export interface ChangeDescription {
  action: ChangeAction
  target?: string
  slideIndex?: number
  selection?: string
}

export const LAYER_TYPE_LABELS: Readonly<Record<SlideLayer['type'], string>> = Object.freeze({
  text: 'Textebene',
  icon: 'Icon',
  line: 'Linie',
  image: 'Sticker',
})
export const ROLE_LABELS: Readonly<Record<TextRole, string>> = Object.freeze({
  title: 'Überschrift',
  body: 'Text',
})
const SEVERAL_LAYERS = 'Ebenen'

/** What a text design sets, for a title as for a body. */
export const BASE_TEXT_DESIGN_SUFFIXES = Object.freeze([
  'X',
  'Y',
  'Width',
  'Height',
  'FontStyle',
  'FontWeight',
  'FontSize',
  'Color',
  'Align',
  'TextLook',
  'BoxColor',
  'LookAmount',
  'Shadow',
  'Highlight',
  'LineHeight',
  'TextTransform',
] as const)

const TEXT_DESIGN_KEYS = new Set(
  (['title', 'body'] as const).flatMap((role) => BASE_TEXT_DESIGN_SUFFIXES.map((suffix) => role + suffix)),
)

function changedKeys(before: object | null, after: object | null): string[] {
  const [one, other] = [before ?? {}, after ?? {}] as Record<string, unknown>[]
  const keys = new Set([...Object.keys(one!), ...Object.keys(other!)])
  return [...keys].filter((key) => !deepEqual(one![key], other![key]))
}

export function describeEditorChange(before: EditorSnapshot, after: EditorSnapshot): ChangeDescription {
  const [old, now] = [before.slides, after.slides]
  if (old.length !== now.length) {
    const first = now.findIndex((slide, index) => !deepEqual(slide, old[index]))
    return now.length > old.length
      ? { action: 'slide-add', slideIndex: Math.max(0, first) }
      : { action: 'slide-remove', slideIndex: first < 0 ? now.length - 1 : clamp(first, 0, now.length - 1) }
  }
  const changed = now.flatMap((slide, index) => (deepEqual(slide, old[index]) ? [] : [index]))
  const [slideIndex] = changed
  if (slideIndex === undefined) {
    if (before.sourceImageRights !== after.sourceImageRights) return { action: 'image' }
    const isTheme = before.theme !== after.theme || before.studioImage !== after.studioImage
    return { action: isTheme ? 'theme' : 'change' }
  }
  if (changed.length === 1) return { ...describeSlideChange(old[slideIndex]!, now[slideIndex]!), slideIndex }
  const isReordered = changed.every((index) => changed.some((other) => deepEqual(now[index], old[other])))
  if (isReordered) return { action: 'slide-order', slideIndex }
  return { action: isTextDesignChange(old, now, changed) ? 'text-design' : 'slides', slideIndex }
}

function isTextDesignChange(old: Slide[], now: Slide[], changed: number[]): boolean {
  const keys = changed.flatMap((index) =>
    changedKeys(old[index]!, now[index]!).flatMap((key) =>
      key === 'design' ? changedKeys(old[index]!.design, now[index]!.design) : ['another part'],
    ),
  )
  return keys.every((key) => TEXT_DESIGN_KEYS.has(key)) && keys.some((key) => /(X|Y|Width|Height)$/.test(key))
}

function describeSlideChange(before: Slide, after: Slide): ChangeDescription {
  for (const role of ['title', 'body'] as const) {
    if ((before[role] ?? '') !== (after[role] ?? '')) return ofRole('text', role)
  }
  const designKeys = changedKeys(before.design, after.design)
  const text = describeBaseText(designKeys, after.design ?? {})
  if (text) return text
  if (before.image !== after.image) return { action: 'image' }
  if (designKeys.some((key) => ['imageCrop', 'imageFocal', 'imagePlacement'].includes(key))) {
    return { action: 'crop' }
  }
  return (
    describeLayers(before.layers ?? [], after.layers ?? []) ?? {
      action: designKeys.length > 0 ? 'design' : 'change',
    }
  )
}

function ofRole(action: ChangeAction, role: TextRole): ChangeDescription {
  return { action, target: ROLE_LABELS[role], selection: role }
}

/** The first kind that covers all changed fields. */
function kindOf(fields: string[], kinds: [ChangeAction, string[]][]): ChangeAction | undefined {
  return kinds.find(([, covered]) => fields.every((field) => covered.includes(field)))?.[0]
}

function describeBaseText(designKeys: string[], design: SlideDesign): ChangeDescription | null {
  for (const role of ['title', 'body'] as const) {
    const suffixes = designKeys.filter((key) => key.startsWith(role)).map((key) => key.slice(role.length))
    if (suffixes.length === 0) continue
    if (suffixes.includes('Visible'))
      return ofRole(design[`${role}Visible`] === false ? 'hide' : 'show', role)
    if (suffixes.includes('Locked')) return ofRole(design[`${role}Locked`] === true ? 'lock' : 'unlock', role)
    if (!designKeys.every((key) => key.startsWith('title') || key.startsWith('body'))) continue
    const isLook = suffixes.some((suffix) => ['TextLook', 'BoxColor', 'LookAmount'].includes(suffix))
    const kind = kindOf(suffixes, [
      ['move', ['X', 'Y']],
      ['resize', ['X', 'Y', 'Width', 'Height', 'FontSize']],
      ['rotate', ['Rotation']],
      ['color', ['Color']],
    ])
    return ofRole(kind ?? (isLook ? 'look' : 'style'), role)
  }
  return null
}

function describeLayers(before: SlideLayer[], after: SlideLayer[]): ChangeDescription | null {
  const missingIn = (layers: SlideLayer[]) => (layer: SlideLayer) => !layers.some(({ id }) => id === layer.id)
  const [added, removed] = [after.filter(missingIn(before)), before.filter(missingIn(after))]
  const nameOf = ([first, ...others]: SlideLayer[]) =>
    others.length > 0 ? SEVERAL_LAYERS : LAYER_TYPE_LABELS[first!.type]
  if (added.length > 0) return { action: 'add', target: nameOf(added), selection: added.at(-1)!.id }
  if (removed.length > 0) return { action: 'remove', target: nameOf(removed), selection: removed[0]!.id }
  if (after.some((layer, index) => layer.id !== before[index]?.id)) return { action: 'order' }
  const changed = after.flatMap((layer, index) => (deepEqual(layer, before[index]) ? [] : [index]))
  const [index] = changed
  if (index === undefined) return null
  if (changed.length > 1) return { action: 'style', target: SEVERAL_LAYERS }
  const layer = after[index]!
  return {
    action: layerChangeKind(before[index]!, layer),
    target: LAYER_TYPE_LABELS[layer.type],
    selection: layer.id,
  }
}

function layerChangeKind(before: SlideLayer, after: SlideLayer): ChangeAction {
  const fields = changedKeys(before, after)
  // Its frame follows what is typed.
  if (fields.includes('text')) return 'text'
  if (fields.includes('visible')) return after.visible ? 'show' : 'hide'
  if (fields.includes('locked')) return after.locked ? 'lock' : 'unlock'
  const isLook = fields.some((field) => ['look', 'boxColor', 'lookAmount'].includes(field))
  const kind = kindOf(fields, [
    ['move', ['x', 'y']],
    ['resize', ['x', 'y', 'width', 'height', 'size']],
    ['rotate', ['rotation']],
    ['color', ['color']],
  ])
  return kind ?? (isLook ? 'look' : 'style')
}
