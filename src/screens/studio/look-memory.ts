import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { isBaseId } from '../../models/editor/slide-elements.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import { type SlideGround, withoutBox } from '../../models/editor/word-color.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { isBoxedLook } from '../../models/slide/text-looks.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { withLayer, withTextStyle } from './deck-operations.ts'
import type { OpenDeck } from './open-deck.ts'

/** What a look sets beside itself. */
const ROLE_FIELDS = ['FontStyle', 'FontWeight', 'LineHeight', 'Color', 'Align', 'Shadow', 'Highlight']
const LAYER_FIELDS = ['font', 'weight', 'color', 'align', 'shadow']
const isOfFont = (field: string) => /font|weight/i.test(field)
const ROLES: readonly TextRole[] = ['title', 'body']

interface TextStyle {
  id: string
  look: unknown
  fields: JsonRecord
}

interface Remembered {
  /** Without a look. */
  plain: JsonRecord
  /** With each look that was tried: an undo leads back to an earlier one. */
  looked: readonly Omit<TextStyle, 'id'>[]
}

export type LookMemory = (slides: readonly Slide[], changed: Slide[]) => Slide[]

/**
 * A look replaces font, colour and alignment of its text. While the deck is open, taking it off brings them back,
 * except for what was changed since.
 */
export function createLookMemory(deck: OpenDeck, groundAt: (index: number) => SlideGround): LookMemory {
  const keys = createSlideKeys()
  const memory = new Map<string, Remembered>()
  deck.follow(keys.follow)

  function settle(key: number, before: Slide, after: Slide, ground: SlideGround): Slide {
    const earlier = new Map(textStyles(before).map((style) => [style.id, style]))
    let settled = after
    for (const { id, look, fields } of textStyles(after)) {
      const was = earlier.get(id)
      const known = memory.get(`${key} ${id}`)
      if (!was) continue
      if (look) {
        // Templates come with a shadow or an outline. Their colour can be read without it, but not that of a box.
        const plain = was.look ? (known?.plain ?? (isBoxedLook(was.look) ? null : was.fields)) : was.fields
        if (plain) memory.set(`${key} ${id}`, { plain, looked: [...(known?.looked ?? []), { look, fields }] })
      } else if (was.look && known) {
        const shown = known.looked.filter((looked) => looked.look === was.look)
        const isChanged = (field: string) => shown.every((looked) => looked.fields[field] !== fields[field])
        // Another weight is chosen for the font that shows.
        const hasOwnFont = Object.keys(fields).some((field) => isOfFont(field) && isChanged(field))
        const untouched = Object.keys(fields).filter(
          (field) => !isChanged(field) && !(hasOwnFont && isOfFont(field)),
        )
        settled = withFields(
          settled,
          id,
          Object.fromEntries(untouched.map((field) => [field, known.plain[field]])),
        )
      } else settled = withoutBox(before, settled, id, ground)
    }
    return settled
  }

  return (slides, changed) => {
    const places = keys.follow(slides)
    return changed.map((after, index) => {
      const before = slides[index]
      return before && before !== after ? settle(places[index]!, before, after, groundAt(index)) : after
    })
  }
}

function textStyles({ design, layers }: Slide): TextStyle[] {
  const fieldsOf = (record: JsonRecord, names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, record[name]]))
  const base = recordOf(design)
  return [
    ...ROLES.map((role) => ({
      id: role,
      look: base[`${role}TextLook`],
      fields: fieldsOf(
        base,
        ROLE_FIELDS.map((field) => `${role}${field}`),
      ),
    })),
    ...layers.flatMap((layer) =>
      layer.type === 'text'
        ? [{ id: layer.id, look: layer.look, fields: fieldsOf({ ...layer }, LAYER_FIELDS) }]
        : [],
    ),
  ]
}

function withFields(slide: Slide, id: string, fields: JsonRecord): Slide {
  return isBaseId(id) ? withTextStyle(slide, fields, measureContext()) : withLayer(slide, id, fields)
}
