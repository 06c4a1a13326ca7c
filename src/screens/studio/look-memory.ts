import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { isBaseId } from '../../models/editor/slide-elements.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { withDesign, withLayer } from './deck-operations.ts'
import type { OpenDeck } from './open-deck.ts'

/** What a look sets beside itself. */
const ROLE_FIELDS = ['FontStyle', 'FontWeight', 'LineHeight', 'Color', 'Align', 'Shadow', 'Highlight']
const LAYER_FIELDS = ['font', 'weight', 'color', 'align', 'shadow']
const ROLES: readonly TextRole[] = ['title', 'body']

interface TextStyle {
  id: string
  hasLook: boolean
  fields: JsonRecord
}

interface Remembered {
  /** Without a look. */
  plain: JsonRecord
  /** With the look that it has now. */
  looked: JsonRecord
}

export type LookMemory = (slides: readonly Slide[], changed: Slide[]) => Slide[]

/**
 * A look replaces font, colour and alignment of its text. While the deck is open, taking it off brings them back,
 * except for what was changed since.
 */
export function createLookMemory(deck: OpenDeck): LookMemory {
  const keys = createSlideKeys()
  const memory = new Map<string, Remembered>()
  deck.follow(keys.follow)

  function settle(key: number, before: Slide, after: Slide): Slide {
    const earlier = new Map(textStyles(before).map((style) => [style.id, style]))
    let settled = after
    for (const { id, hasLook, fields } of textStyles(after)) {
      const was = earlier.get(id)
      const known = memory.get(`${key} ${id}`)
      if (!was) continue
      if (hasLook) {
        const plain = was.hasLook ? known?.plain : was.fields
        if (plain) memory.set(`${key} ${id}`, { plain, looked: fields })
      } else if (was.hasLook && known) {
        const untouched = Object.keys(fields).filter((field) => fields[field] === known.looked[field])
        settled = withFields(
          settled,
          id,
          Object.fromEntries(untouched.map((field) => [field, known.plain[field]])),
        )
      }
    }
    return settled
  }

  return (slides, changed) => {
    const places = keys.follow(slides)
    return changed.map((after, index) => {
      const before = slides[index]
      return before && before !== after ? settle(places[index]!, before, after) : after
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
      hasLook: Boolean(base[`${role}TextLook`]),
      fields: fieldsOf(
        base,
        ROLE_FIELDS.map((field) => `${role}${field}`),
      ),
    })),
    ...layers.flatMap((layer) =>
      layer.type === 'text'
        ? [{ id: layer.id, hasLook: Boolean(layer.look), fields: fieldsOf({ ...layer }, LAYER_FIELDS) }]
        : [],
    ),
  ]
}

function withFields(slide: Slide, id: string, fields: JsonRecord): Slide {
  return isBaseId(id) ? withDesign(slide, fields, measureContext()) : withLayer(slide, id, fields)
}
