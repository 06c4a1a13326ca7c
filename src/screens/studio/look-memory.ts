import { deepEqual } from '../../models/core/deep-values.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { isBaseId } from '../../models/editor/slide-elements.ts'
import { createSlideKeys } from '../../models/editor/slide-keys.ts'
import { type SlideGround, withoutBox } from '../../models/editor/word-color.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { isBoxedLook, lookLineHeight, TIKTOK_DEFAULT_BOX } from '../../models/slide/text-looks.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { storable, withLayer, withTextStyle } from './deck-operations.ts'
import { FRAME } from './element-texts.ts'
import type { OpenDeck } from './open-deck.ts'

/** What a look sets beside itself. */
const ROLE_FIELDS = ['FontStyle', 'FontWeight', 'LineHeight', 'Color', 'Align', 'Shadow', 'Highlight']
const LAYER_FIELDS = ['font', 'weight', 'color', 'align', 'shadow']
const isOfFont = (field: string) => /font|weight/i.test(field)
const colorOf = (fields: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(fields).filter(([field]) => /color$/i.test(field)))
const ROLES: readonly TextRole[] = ['title', 'body']

interface TextStyle {
  id: string
  look: unknown
  fields: JsonRecord
  /** How strong the look is, and its box. */
  strength: JsonRecord
}

interface Remembered {
  /** Without a look. */
  plain: JsonRecord
  /** With each look that was tried: an undo leads back to an earlier one. */
  looked: readonly Pick<TextStyle, 'look' | 'fields'>[]
}

export interface LookMemory {
  /** `isExact`: what a text had with its look before stays away. */
  settle(slides: readonly Slide[], changed: Slide[], options?: { isExact?: boolean }): Slide[]
  /** Whether a text has just been given back as it was with its look. */
  hasReturned(): boolean
}

const hasNewFont = (was: TextStyle, { fields }: TextStyle) =>
  Object.keys(fields).some((field) => isOfFont(field) && fields[field] !== was.fields[field])

/** Whether nobody has asked for another strength or box than the text had. A white one is what texts are offered. */
const isAsLeft = (left: TextStyle, now: TextStyle) =>
  Object.entries(now.strength).every(([field, value]) =>
    [undefined, TIKTOK_DEFAULT_BOX, left.strength[field]].includes(value as string | undefined),
  )

/** What each slide was before, as far as nothing but looks and fonts have made it what it is. */
const trails = new WeakMap<Slide, readonly Slide[]>()

/** Its frames were fitted again once its font was there, which is no change of its own. */
export function followRefit(before: Slide, after: Slide): void {
  const trail = trails.get(before)
  if (trail) trails.set(after, trail.with(trail.indexOf(before), after))
}

/**
 * A look replaces font, colour and alignment of its text. While the deck is open, taking it off brings them back,
 * except for what was changed since. Whoever tries another look and returns has the text as it was.
 */
export function createLookMemory(deck: OpenDeck, groundAt: (index: number) => SlideGround): LookMemory {
  const keys = createSlideKeys()
  const memory = new Map<string, Remembered>()
  /** Each text with the looks that it had before, as it was left. */
  const left = new Map<string, ReadonlyMap<unknown, TextStyle>>()
  let hasReturned = false
  deck.follow(keys.follow)

  /** With other frames around the same texts, a planned post would wait for its owner. */
  function withOwnFrames(before: Slide, after: Slide): Slide {
    const trail = trails.get(before) ?? [before]
    const earlier = trail.find((slide) => deepEqual(withoutFrames(slide), withoutFrames(after)))
    trails.set(earlier ?? after, earlier ? trail : [...trail, after])
    return earlier ?? after
  }

  function leave(text: string, was: TextStyle, now: TextStyle): void {
    // Another font takes the look off, and is meant to stay.
    if (!now.look && hasNewFont(was, now)) left.delete(text)
    else if (was.look) left.set(text, new Map(left.get(text)).set(was.look, was))
  }

  function settle(key: number, before: Slide, after: Slide, ground: SlideGround, isExact: boolean): Slide {
    const earlier = new Map(textStyles(before).map((style) => [style.id, style]))
    let settled = after
    for (const now of textStyles(after)) {
      const { id, look, fields } = now
      const was = earlier.get(id)
      const known = memory.get(`${key} ${id}`)
      if (!was) continue
      const last = isExact || look === was.look ? undefined : left.get(`${key} ${id}`)?.get(look)
      leave(`${key} ${id}`, was, now)
      const back = last && isAsLeft(last, now) ? last : null
      if (back) {
        hasReturned = true
        settled = withFields(settled, id, { ...back.fields, ...back.strength })
      }
      if (look) {
        // Templates come with a shadow or an outline. Their colour can be read without it, but not that of a box.
        const plain = was.look ? (known?.plain ?? (isBoxedLook(was.look) ? null : was.fields)) : was.fields
        // The letters of a box are made for it, and go with it.
        const own = back && isBoxedLook(look) ? { ...fields, ...colorOf(back.fields) } : fields
        const looked = [...(known?.looked ?? []), { look, fields: own }]
        if (plain) memory.set(`${key} ${id}`, { plain, looked })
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
      } else settled = withUsualLines(was, now, withoutBox(before, settled, id, ground))
    }
    return settled
  }

  return {
    settle(slides, changed, { isExact = false } = {}) {
      hasReturned = false
      const places = keys.follow(slides)
      return changed.map((after, index) => {
        const before = slides[index]
        if (!before || before === after) return after
        const settled = storable(before, settle(places[index]!, before, after, groundAt(index), isExact))
        return withOwnFrames(before, settled)
      })
    },
    hasReturned: () => hasReturned,
  }
}

/** A look for all slides, without the texts that have it already: they stay as they are. */
export function keepLooks(slides: readonly Slide[], changed: Slide[]): Slide[] {
  return changed.map((after, index) => {
    const looks = new Map(textStyles(after).map(({ id, look }) => [id, look]))
    const kept = textStyles(slides[index]!).filter(({ id, look }) => look && looks.get(id) === look)
    return kept.reduce(
      (slide, { id, fields, strength }) => withFields(slide, id, { ...fields, ...strength }),
      after,
    )
  })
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
      strength: fieldsOf(base, [`${role}LookAmount`, `${role}BoxColor`]),
    })),
    ...layers.flatMap((layer) =>
      layer.type === 'text'
        ? [
            {
              id: layer.id,
              look: layer.look,
              fields: fieldsOf({ ...layer }, LAYER_FIELDS),
              strength: fieldsOf({ ...layer }, ['lookAmount', 'boxColor']),
            },
          ]
        : [],
    ),
  ]
}

/** A look sets the distance of its lines, which nobody could change back without it. Another font leaves it alone. */
function withUsualLines(was: TextStyle, now: TextStyle, slide: Slide): Slide {
  const { id, look, fields } = now
  const field = `${id}LineHeight`
  const isOfLook = was.look && !look && isBaseId(id) && fields[field] === lookLineHeight(was.look)
  // The frame follows the look.
  const usual = { [field]: undefined, [`${id}TextLook`]: undefined }
  return isOfLook && !hasNewFont(was, now) ? withFields(slide, id, usual) : slide
}

function withoutFrames({ design, ...slide }: Slide): object {
  const fields = Object.entries(design ?? {}).filter(([name]) => !FRAME.test(name))
  return { ...slide, design: Object.fromEntries(fields) }
}

function withFields(slide: Slide, id: string, fields: JsonRecord): Slide {
  return isBaseId(id) ? withTextStyle(slide, fields, measureContext()) : withLayer(slide, id, fields)
}
