/*
 * Turns the wishes of an edit plan into the running order of a new slideshow and builds the parts
 * that the template can't supply. remixDeck comes first: it orders the template's slides, puts the
 * inserted ones between them and notes for these which template slide lends its look.
 * insertedRemixSlide then makes a slide out of one such insert, with words and logo from the
 * workspace where the wish names none. wishedStickers reads the same finished deck, because its
 * slide numbers are places in it. Nothing here keeps state or changes the plan it is given.
 */
import { clipText } from '../../src/models/core/clip-text.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import type {
  DeckSlot,
  EditPlan,
  InsertPurpose,
  InsertSlot,
  OverlayText,
  SourceSlot,
} from '../../src/models/remix/edit-plan.ts'
import type { StickerItem, StickerPlacement, StickerPlan } from '../../src/models/remix/sticker-plan.ts'
import { SLIDE_HEIGHT } from '../../src/models/slide/render-formats.ts'
import type { ImageLayer, SlideDesign, SlideLayer, TextLayer } from '../../src/models/slide/slide-types.ts'
import { storedSlideText } from '../../src/models/slide/stored-slide.ts'
import { normalizedTextFrames } from '../../src/models/slide/text-frames.ts'
import { publicBenefit } from '../../src/models/workspace/brand-benefit.ts'
import { ownBrandName, type Workspace } from '../../src/models/workspace/workspaces.ts'

/** Whether wishes change more than the look of all photos and the tone of all texts. */
export function changesDeck({ order, insert, slides }: Partial<EditPlan>): boolean {
  // An empty list counts like a missing one, so a plan of { order: [], insert: [] } changes
  // nothing.
  return [order, insert, slides].some((list) => Array.isArray(list) && list.length > 0)
}

/** The places of the new slideshow. An inserted slide goes along with the one that it follows. */
export function remixDeck(plan: Partial<EditPlan>, slideCount: number): DeckSlot[] {
  // Plans count slides from 1, while sourceIndex counts from 0.
  const isSlide = (number: number) => Number.isInteger(number) && number >= 1 && number <= slideCount
  // Numbers outside the template are dropped, repeated ones stay. With three slides, [3, 9, 1]
  // becomes [3, 1], which leaves slide 2 out.
  const kept = (plan.order ?? []).filter(isSlide)
  // An order without one usable number would leave an empty deck, so the template's own order
  // steps in.
  const order = kept.length > 0 ? kept : Array.from({ length: slideCount }, (_, index) => index + 1)
  const deck: DeckSlot[] = order.map((number): SourceSlot => {
    // When a slide has several wishes, the last one wins as a whole; earlier ones aren't merged
    // into it.
    const wish = plan.slides?.findLast(({ slide }) => slide === number)
    return {
      kind: 'source',
      sourceIndex: number - 1,
      textInstruction: wish?.textInstruction ?? '',
      imageDirection: wish?.imageDirection ?? '',
    }
  })
  const isInsert = (slot: DeckSlot | undefined) => slot?.kind === 'insert'
  // The sort works on a copy and is stable, so inserts with the same "after" keep the order they
  // have in the plan.
  for (const insert of (plan.insert ?? []).toSorted((a, b) => a.after - b.after)) {
    // The limit stops further inserts; it doesn't shorten the order of the template's slides.
    if (deck.length >= MAX_SLIDES) break
    // "after" names a template slide, not a place in the deck. Its place is looked up anew each
    // time, since a new order and earlier inserts move it.
    const before = deck.findIndex((slot) => slot.kind === 'source' && slot.sourceIndex === insert.after - 1)
    // With the order [3, 1], an insert after 1 goes to place 2, one after 0 to the front, and one
    // after the left-out slide 2 to the end.
    let place = insert.after === 0 ? 0 : before < 0 ? deck.length : before + 1
    // Steps past inserts that are already there; otherwise a second one after the same slide would
    // land before the first.
    while (isInsert(deck[place])) place++
    deck.splice(place, 0, { kind: 'insert', ...insert })
  }
  // Looks are given out once everything is in place, because a later insert or slide could still
  // change who stands next to whom.
  return deck.map((slot, place) => (slot.kind === 'insert' ? withStyleSource(slot, deck, place) : slot))
}

function withStyleSource(slot: InsertSlot, deck: readonly DeckSlot[], place: number): InsertSlot {
  const isSource = (other: DeckSlot) => other.kind === 'source'
  // The closest template slide before it wins, even if one behind it is nearer; an insert at the
  // front takes the first that follows.
  const nearest = deck.slice(0, place).findLast(isSource) ?? deck.slice(place).find(isSource)
  return nearest ? { ...slot, styleSourceIndex: nearest.sourceIndex } : slot
}

/** A slide that stands for none of the template. It keeps its own words. */
export interface InsertedSlide {
  title: string
  body: string
  image: ''
  imagePrompt: string
  design: SlideDesign
  layers: SlideLayer[]
  sourceIndex: null
  sourceSlide: null
  /**
   * Variants have no text for this slide, so choosing another variant must leave its words alone.
   */
  textIndex: null
  inserted: InsertPurpose
  styleSourceIndex?: number
  stickerWish?: string
}

interface InsertRequest {
  entry: Pick<InsertSlot, 'purpose'> & Partial<InsertSlot>
  /** The slide whose look it takes. */
  neighbour?: { design?: SlideDesign | null } | null
  /** In the finished slideshow, from 0. */
  position: number
  workspace: Pick<Workspace, 'brand' | 'benefit' | 'cta' | 'website' | 'logo'>
  /** Words the request for its photo. */
  imagePrompt: (photo: { subject: string; design: SlideDesign | null }) => string
}

export function insertedRemixSlide(request: InsertRequest): InsertedSlide {
  const { entry, position, workspace, imagePrompt } = request
  const look = request.neighbour?.design ?? null
  // Takes just a single file name directly below /media/. For anything else the slide is made as
  // if no logo had been wished for.
  const logo = entry.useLogo && /^\/media\/[\w.-]+$/.test(workspace.logo ?? '') ? workspace.logo : null
  const { title, body } = insertedTexts(entry, workspace)
  // A wished image direction wins. Otherwise a logo asks for a background that is empty where
  // logoLayer puts it.
  const subject =
    entry.imageDirection ||
    (logo
      ? 'a calm, softly lit background with an empty area in the upper middle'
      : 'a calm background that fits the deck')
  return {
    title,
    body,
    image: '',
    imagePrompt: imagePrompt({ subject, design: look }),
    design: insertedDesign(look, { title, body, isLow: Boolean(logo) }),
    layers: [
      ...(logo ? [logoLayer(logo, position)] : []),
      ...(entry.overlay ? [overlayLayer(entry.overlay, position)] : []),
    ],
    sourceIndex: null,
    sourceSlide: null,
    textIndex: null,
    inserted: entry.purpose,
    ...(entry.styleSourceIndex !== undefined && { styleSourceIndex: entry.styleSourceIndex }),
    ...(entry.sticker && { stickerWish: entry.sticker }),
  }
}

function insertedTexts(
  entry: InsertRequest['entry'],
  { brand, benefit, cta, website }: InsertRequest['workspace'],
): { title: string; body: string } {
  // Approved words are final: a field left empty isn't filled from the workspace.
  if (entry.approved) {
    return { title: storedSlideText(entry.title, 'title'), body: storedSlideText(entry.body, 'body') }
  }
  const title = oneLine(entry.title)
  const body = oneLine(entry.body)
  const name = ownBrandName(brand)
  const address = oneLine(website)
    .replace(/^https?:\/\//i, '')
    .replace(/^www\./i, '')
    .replace(/\/+$/, '')
  const spare = {
    'logo-payoff': { title: name, body: publicBenefit(benefit) },
    cta: { title: address || name, body: cta },
    custom: { title: '', body: '' },
  }[entry.purpose]
  const heading = title || clipText(oneLine(spare.title), 70)
  // A spare body moves up into the title when there is neither a heading nor a body of its own. A
  // logo slide without a brand name thus shows the benefit as its title.
  const text = body || clipText(oneLine(spare.body), 150)
  // Without a title, its storyboard couldn't be approved.
  return heading || body ? { title: heading, body: text } : { title: text, body: '' }
}

function insertedDesign(
  look: SlideDesign | null,
  { title, body, isLow }: { title: string; body: string; isLow: boolean },
): SlideDesign {
  // The neighbour's look comes first so that the fields below it win. A low text zone keeps the
  // title beneath the logo, which ends at 0.4 of the height.
  const design: SlideDesign = {
    ...look,
    textZone: isLow ? 'bottom' : 'middle',
    titleY: isLow ? 0.56 : 0.38,
    titleVisible: title !== '',
    bodyVisible: body !== '',
  }
  // With one text there is nothing to overlap, so a bodyY taken from the neighbour may stay.
  if (!title || !body) return design
  // Where its neighbour has the smaller text, this one may have its logo.
  const frame = normalizedTextFrames(design).title
  // The body starts 0.02 below the title's frame: a title at 0.56 with a height of 0.12 puts it at
  // 0.70. The cap of 0.9 keeps its start on the slide.
  return { ...design, bodyY: Math.min(frame.y + frame.height + 0.02, 0.9) }
}

function logoLayer(src: string, position: number): ImageLayer {
  // Position and size are shares of the slide. 0.3 plus half of 0.4 centres the box horizontally.
  return {
    id: `brand-logo-${position + 1}`,
    type: 'image',
    src,
    x: 0.3,
    y: 0.2,
    width: 0.4,
    height: 0.2,
    visible: true,
    opacity: 1,
    rotation: 0,
  }
}

function overlayLayer(overlay: OverlayText, position: number): TextLayer {
  const { text, font, size, rotation, fullWidth } = overlay
  const width = fullWidth ? 1 : 0.8
  // Lines are estimated from the length, not measured: 40 characters at 18 a line count as 3, at
  // full width with 22 a line as 2.
  const lines = Math.ceil(text.length / (fullWidth ? 22 : 18))
  // The bounds keep a box for very short text and stop long text from taking more than 0.4 of the
  // height.
  const height = clamp((size * 1.35 * lines) / SLIDE_HEIGHT, 0.06, 0.4)
  return {
    id: `overlay-text-${position + 1}`,
    type: 'text',
    text,
    font,
    size,
    weight: font === 'bold' ? 800 : 400,
    color: '#ffffff',
    align: 'center',
    shadow: true,
    x: (1 - width) / 2,
    y: 0.5 - height / 2,
    width,
    height,
    visible: true,
    opacity: 1,
    rotation,
  }
}

/** The stickers that inserted slides ask for. They go before those of the template. */
export function wishedStickers(deck: readonly DeckSlot[]): Pick<StickerPlan, 'items' | 'placements'> {
  // "slide" is the place in the whole deck, from 0, so an insert at place 3 gets the key "wish-4".
  // The key ties an item to its placement.
  const wishes = deck.flatMap((slot, slide) =>
    slot.kind === 'insert' && slot.sticker
      ? [{ slide, key: `wish-${slide + 1}`, description: slot.sticker }]
      : [],
  )
  const box = { x: 0.2, y: 0.18, w: 0.6, h: 0.42 }
  return {
    items: wishes.map(
      ({ key, description }): StickerItem => ({
        key,
        kind: 'sticker',
        description,
        color: null,
        local: false,
        sourceIndex: null,
        crop: box,
        priority: 99,
        wished: true,
      }),
    ),
    placements: wishes.map(
      ({ slide, key }): StickerPlacement => ({ slide, key, ...box, rotation: 0, placement: 'over' }),
    ),
  }
}
