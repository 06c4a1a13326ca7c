// What free wishes for an own version come to.

export const OVERLAY_FONTS = Object.freeze([
  'script',
  'handwriting',
  'bold',
  'classic',
  'serif',
  'tiktok-sans',
] as const)

export interface OverlayText {
  text: string
  font: (typeof OVERLAY_FONTS)[number]
  /** In degrees. */
  rotation: number
  /** In pixels of a slide that is 1080 wide. */
  size: number
  fullWidth: boolean
}

export const INSERT_PURPOSES = Object.freeze(['logo-payoff', 'cta', 'custom'] as const)
export type InsertPurpose = (typeof INSERT_PURPOSES)[number]

/** A wish for one slide of the template; its number begins at 1. */
export interface SlideWish {
  slide: number
  textInstruction: string
  imageDirection: string
}

export type SlideInsert = {
  /** The slide of the template that it follows; 0 comes before the first. */
  after: number
  purpose: InsertPurpose
  title: string
  body: string
  imageDirection: string
  sticker: string
  useLogo: boolean
  overlay: OverlayText | null
}

export type EditPlan = {
  /** For the photos of every slide, in English. */
  imageDirection: string
  /** For the words of every slide, in English. */
  textDirection: string
  slides: SlideWish[]
  /** Numbers of the template's slides; one that is missing goes. Empty when nothing moves. */
  order: number[]
  insert: SlideInsert[]
}

export type InterpretedPlan = EditPlan & {
  /** `fallback` was read from keywords, because no model answered in time. */
  source: 'ai' | 'fallback'
  /** The wishes as they were written. */
  text: string
}

export type SourceSlot = {
  kind: 'source'
  /** Position in the template, from 0. */
  sourceIndex: number
  textInstruction: string
  imageDirection: string
}

export type InsertSlot = SlideInsert & {
  kind: 'insert'
  /** The slide of the template whose photos it resembles. */
  styleSourceIndex?: number
  /** Its words were approved and stay as they are, even empty ones. */
  approved?: boolean
}

/** A place in the finished slideshow. */
export type DeckSlot = SourceSlot | InsertSlot
