// The slide as it is stored. The strict validator decides what is written; readers stay lenient.

export type FontStyleId =
  | 'classic'
  | 'bold'
  | 'serif'
  | 'editorial'
  | 'typewriter'
  | 'handwriting'
  | 'script'
  | 'outline'
  | 'social-outline'
  | 'inter'
  | 'space-grotesk'
  | 'manrope'
  | 'oswald'
  | 'playfair-display'
  | 'libre-baskerville'
  | 'ibm-plex-mono'
  | 'dm-serif-display'
  | 'caveat'
  | 'bungee'
  | 'tiktok-sans'

export type TextLook = 'tiktok-classic' | 'tiktok-box' | 'tiktok-plain' | 'tiktok-bar'
export type TextAlign = 'left' | 'center' | 'right'
export type TextHighlight = 'none' | 'dark' | 'light'
export type TextTransform = 'none' | 'uppercase'
export type TextScale = 'compact' | 'normal' | 'large'

/** A rectangle in fractions of the 1080 x 1350 canvas. */
export interface Frame {
  x: number
  y: number
  width: number
  height: number
}

/** The two texts that a designed slide draws itself. */
export type TextRole = 'title' | 'body'

/** Centre as fractions of the image; zoom 1 means the image just covers its frame. */
export interface PhotoCrop {
  x: number
  y: number
  zoom: number
}

/** What the analysis observed about the imagery of a captured slide. */
export interface ObservedImageStyle {
  medium?: string
  technique?: string
  texture?: string
  edges?: string
  palette?: string[]
  lighting?: string
  contrast?: string
  detailLevel?: string
  composition?: string
  avoid?: string[]
  confidence?: number
  missingEvidence?: string[]
}

/** Geometry is in fractions of the 1080 x 1350 canvas, font sizes in its pixels, colours as `#rrggbb`. */
export interface SlideDesign {
  background?: string
  ink?: string
  accent?: string
  align?: 'left' | 'center'
  layout?: 'editorial' | 'glass' | 'centered'
  brandPlacement?: 'none' | 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'
  progressStyle?: 'none' | 'counter' | 'dots'
  progressCount?: number
  progressActive?: number
  imagePlacement?: 'full' | 'top' | 'bottom' | 'left' | 'right' | 'none'
  textZone?: 'top' | 'middle' | 'bottom'
  imageFocal?: 'center' | 'top' | 'bottom' | 'left' | 'right'
  overlay?: 'none' | 'light' | 'medium' | 'strong'
  fontStyle?: 'sans' | 'serif' | 'mono'
  titleFontStyle?: FontStyleId
  bodyFontStyle?: FontStyleId
  titleFontWeight?: number
  bodyFontWeight?: number
  titleLineHeight?: number
  bodyLineHeight?: number
  titleTextTransform?: TextTransform
  bodyTextTransform?: TextTransform
  titleAlign?: TextAlign
  bodyAlign?: TextAlign
  titleHighlight?: TextHighlight
  bodyHighlight?: TextHighlight
  titleColor?: string
  bodyColor?: string
  titleScale?: TextScale
  titleFontSize?: number
  bodyFontSize?: number
  textX?: number
  textY?: number
  textWidth?: number
  textHeight?: number
  titleX?: number
  titleY?: number
  titleWidth?: number
  titleHeight?: number
  bodyX?: number
  bodyY?: number
  bodyWidth?: number
  bodyHeight?: number
  titleRotation?: number
  bodyRotation?: number
  titleVisible?: boolean
  bodyVisible?: boolean
  titleOpacity?: number
  bodyOpacity?: number
  titleShadow?: boolean
  bodyShadow?: boolean
  titleUnderline?: boolean
  underlineColor?: string
  underlineWidth?: number
  imageStyle?: ObservedImageStyle
  titleTextLook?: TextLook
  bodyTextLook?: TextLook
  titleBoxColor?: string
  bodyBoxColor?: string
  titleLocked?: boolean
  bodyLocked?: boolean
  titleLookAmount?: number
  bodyLookAmount?: number
  imageCrop?: PhotoCrop
}

interface LayerFrame extends Frame {
  id: string
  visible: boolean
  opacity: number
  rotation: number
  locked?: true
  groupId?: string
}

export interface TextLayer extends LayerFrame {
  type: 'text'
  text: string
  /** A font id; stored slides may name a font this build does not know. */
  font: string
  weight: number
  size: number
  color: string
  align: TextAlign
  shadow: boolean
  look?: TextLook
  boxColor?: string
  lookAmount?: number
  lineHeight?: number
  letterSpacing?: number
  strokeWidth?: number
  strokeColor?: string
}

/** A sticker. */
export interface ImageLayer extends LayerFrame {
  type: 'image'
  src: string
  flipX?: true
  flipY?: true
  outlineWidth?: number
  outlineColor?: string
  shadow?: true
  behindText?: true
}

export interface IconLayer extends LayerFrame {
  type: 'icon'
  name: string
  color: string
  fill: string
  strokeWidth: number
  purpose?: string
}

export interface LineLayer extends LayerFrame {
  type: 'line'
  color: string
  strokeWidth: number
  cap: 'butt' | 'round' | 'square'
  purpose?: string
}

export type SlideLayer = TextLayer | ImageLayer | IconLayer | LineLayer

/** Typography of a slide without a design (an older theme slide). */
export interface NativeTypography {
  titleFontStyle?: FontStyleId
  titleFontSize?: number
  titleFontWeight?: number
  titleColor?: string
  titleAlign?: TextAlign
  bodyFontStyle?: FontStyleId
  bodyFontSize?: number
  bodyFontWeight?: number
  bodyColor?: string
  bodyAlign?: TextAlign
}

export interface Slide {
  /** Absent on slides written under version 1. */
  schemaVersion?: number
  /** May hold colour markup, as the body and the text of text layers may. */
  title: string
  body: string
  /** A local media address, or empty. */
  image: string
  imagePrompt: string
  design: SlideDesign | null
  layers: SlideLayer[]
  nativeTypography?: NativeTypography
  videoDurationSeconds?: number
  videoTransition?: string
  /** Zero-based. */
  sourceIndex?: number
  /** One-based. */
  sourceSlide?: number
  sourceWords?: number
  /** Creation job id, a colon and the slide index, while a running creation still owes the image. */
  imagePending?: string
}
