import type { IconLayer, ImageLayer, SlideDesign, TextLayer, TextLook } from '../slide/slide-types.ts'
import type { StarterFormatId } from './starter-formats.ts'
import type { StarterNicheId } from './starter-niches.ts'

export type StarterLanguage = 'en' | 'de'

export interface StarterText {
  readonly en: string
  readonly de: string
}

export type BasicLook = 'classic' | 'box' | 'box-dark' | 'plain' | 'notes' | 'big-words' | 'quote'

/** Design fields as templates write them: `none` takes back a look that was set for all slides. */
export type StarterDesign = Readonly<
  Omit<SlideDesign, 'titleTextLook' | 'bodyTextLook'> & {
    titleTextLook?: TextLook | 'none'
    bodyTextLook?: TextLook | 'none'
  }
>

/** An element may stand only with the template's stickers, or only in their place while one is missing. */
interface StickerSwitch {
  withStickers?: true
  withoutStickers?: true
}

type Item<Layer, Source> = Readonly<Omit<Layer, 'id' | keyof Source> & Source & StickerSwitch>

export type StarterTextItem = Item<
  TextLayer,
  {
    text: string | StarterText
    /** An emoji placed on the photo keeps its size when the template's texts are scaled. */
    fixedSize?: true
  }
>
/** `src` is filled in when the slide is built. */
export type StarterPhotoItem = Item<ImageLayer, { src?: never; photo: number }>
export type StarterStickerItem = Item<ImageLayer, { src?: never; sticker: string }>
export type StarterIconItem = Item<IconLayer, object>
export type StarterLayerItem = StarterTextItem | StarterPhotoItem | StarterStickerItem | StarterIconItem

/** May hold colour markup and the placeholder `{brand}`. */
export type SlideTexts = readonly [title: string, body: string]

export interface StarterSlide {
  readonly en: SlideTexts
  readonly de: SlideTexts
  /** Position in the template's current photos; without it, that of the slide. */
  readonly photo?: number
  readonly design?: StarterDesign
  /** Laid over everything else once all stickers of the template are there. */
  readonly stickerDesign?: StarterDesign
  readonly layers?: readonly StarterLayerItem[]
}

interface TemplateContent {
  readonly id: string
  readonly niche: StarterNicheId
  readonly format: StarterFormatId
  /** `#rrggbb`: the ground of slides that show no photo. */
  readonly tone: string
  readonly photos: readonly string[]
  /** Newer photos, which take over once all of them are there. */
  readonly next?: readonly string[]
  readonly title: StarterText
  readonly caption: StarterText
  readonly slides: readonly StarterSlide[]
  /** Where the cover's photo leaves room for its title, as [x, y, width, height]. */
  readonly coverArea?: readonly [number, number, number, number]
}

/** A template whose look names its whole design. */
export interface BasicTemplate extends TemplateContent {
  readonly look: BasicLook
  /** Where the photos begin to leave room for texts, if not right at the top. */
  readonly textTop?: number
}

/** A template with a design of its own. */
export interface PremiumTemplate extends TemplateContent {
  readonly design: {
    readonly all: StarterDesign
    readonly hook?: StarterDesign
    readonly slide?: StarterDesign
    readonly last?: StarterDesign
  }
  readonly stickerDesign?: StarterDesign
  /** Enlarges every text of the template. */
  readonly textScale?: number
}

/** A template of the joined catalogue. */
export interface StarterTemplate
  extends TemplateContent,
    Partial<Pick<PremiumTemplate, 'design' | 'stickerDesign' | 'textScale'>>,
    Partial<Pick<BasicTemplate, 'textTop'>> {
  readonly look: BasicLook | 'premium'
  readonly premium?: true
}
