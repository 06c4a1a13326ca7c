/*
 * Builds a fixed list of slides as plain data; nothing is drawn here. Most entries go through
 * `designed`, which turns a title, a photo name, a design and some layers into a whole `Slide` by
 * way of `slideOf`. Designs are put together by spreading shared pieces such as `TOP` or `CLASSIC`
 * first and an entry's own values after them, so the later value wins. Entries without a design or
 * with damaged data are written out by hand. The groups are joined at the end, and an entry's
 * place in that joined list is its number on the developer's page.
 */
import { ICON_NAMES } from '../../../models/slide/icons.ts'
import type { Slide, SlideDesign, SlideLayer } from '../../../models/slide/slide-types.ts'

/*
 * Slides that between them use every font, look, kind of layer, placement, crop and picture format.
 * The developer's page shows them, and a test draws each in the browser and in Node.
 */

export interface GallerySlide {
  /**
   * Serves as caption, React key and, for published pictures, the label of the canvas. It has to
   * be unique across all groups, since React tells siblings apart by key.
   */
  name: string
  /**
   * The broken entries are cast to this type, so code that draws a gallery slide can't rely on the
   * declared kinds. One has the number 42 as its body and null among its layers, and another has
   * only a title.
   */
  slide: Slide
  /** Which picture is drawn; a draft when absent. */
  format?: 'tiktok' | 'instagram'
  /**
   * Set on the entries without a design; `designed` leaves it out unless the extras name one. Any
   * string is accepted, which lets one broken slide ask for `gone`.
   */
  theme?: string
  /** For slides without a design. */
  image?: string
  /**
   * Counted from zero: 5 with a total of 6 is the last slide. `drawGallerySlide` takes 0 when it
   * is absent.
   */
  index?: number
  /**
   * Taken as 6 when absent. That default stands both in `drawGallerySlide` and in `SlideGallery`,
   * so the two have to change together or drafts and published pictures will count differently.
   */
  total?: number
  language?: string
}

/**
 * Leaves out `name` and `slide` because `designed` spreads the extras last. With those two
 * allowed, an extra could silently replace the slide that was just built.
 */
type Extras = Omit<GallerySlide, 'name' | 'slide'>

/**
 * Takes the bare name, without folder or ending: `budget-01` becomes `/ui/starter/budget-01.jpg`.
 * The leading slash makes the path start at the root of the host, whatever page shows the slide.
 */
const photo = (name: string) => `/ui/starter/${name}.jpg`
/**
 * Stickers have a folder of their own and are PNG files, a format that can keep transparent areas
 * where JPEG can't.
 */
const sticker = (name: string) => `/ui/starter/stickers/${name}.png`

/**
 * Fills in what a slide needs so that an entry names only what is special about it. Without
 * `parts` the result has no picture, no layers and a null design, which is what the themed entries
 * start from.
 */
function slideOf(title: string, body: string, parts: Partial<Slide>): Slide {
  // `parts` comes last so that its picture, design and layers replace the empty ones. A key that
  // isn't among the defaults, such as `nativeTypography`, is simply added. The layers array is new
  // on each call, so slides don't share one.
  return { schemaVersion: 2, title, body, image: '', imagePrompt: '', design: null, layers: [], ...parts }
}

/**
 * The body may be left out and becomes an empty string. A null `image` means no photo. Layers come
 * before extras, so an entry that has only extras still passes an empty array, as the `Instagram`
 * one does to reach its format.
 */
function designed(
  name: string,
  [title, body]: [string, string?],
  image: string | null,
  design: SlideDesign,
  layers: Partial<SlideLayer>[] = [],
  extras: Extras = {},
): GallerySlide {
  // The defaults stand before `...layer`, so a layer's own value wins: a sticker with `rotation:
  // -5` keeps it, while one without gets 0. Ids follow the position, so the second layer is
  // `layer-2`; they are unique within one slide and repeat from slide to slide. A key given as
  // undefined would still overwrite its default.
  const numbered = layers.map((layer, index) => ({
    id: `layer-${index + 1}`,
    visible: true,
    opacity: 1,
    rotation: 0,
    ...layer,
  }))
  // The cast tells the compiler that the layers are complete, which it can't check. A field that a
  // kind of layer needs and that has no default above, such as a frame or a colour, has to come
  // from the entry itself.
  const slide = slideOf(title, body ?? '', {
    image: image ? photo(image) : '',
    design,
    layers: numbered as SlideLayer[],
  })
  // The extras land on the gallery entry, beside the slide and not inside it. That is where the
  // format, index and total are read.
  return { name, slide, ...extras }
}

/** Title and body frames as [x, y, width, height]. */
function frames(
  title: [number, number, number, number],
  body: [number, number, number, number],
): SlideDesign {
  // Both lists are in the order x, y, width, height. All four are plain numbers, so the compiler
  // won't notice two that are swapped.
  const [titleX, titleY, titleWidth, titleHeight] = title
  const [bodyX, bodyY, bodyWidth, bodyHeight] = body
  // Always sets all eight positions. Spread it before an entry's own `bodyY`, or that value is
  // lost.
  return { titleX, titleY, titleWidth, titleHeight, bodyX, bodyY, bodyWidth, bodyHeight }
}

/**
 * The title runs from 0.1 to 0.3 and the body from 0.32 to 0.46, so 0.02 lies between them.
 * Entries with a short title or another gap override `bodyY` after the spread: `Serif` pulls the
 * body up to 0.21, `Underline` pushes it down to 0.35.
 */
const TOP = frames([0.08, 0.1, 0.84, 0.2], [0.08, 0.32, 0.84, 0.14])
/**
 * The title ends at 0.56 + 0.2 = 0.76, the body starts at 0.77 and ends at 0.89. This suits photos
 * whose subject is in the upper half.
 */
const BOTTOM = frames([0.08, 0.56, 0.84, 0.2], [0.08, 0.77, 0.84, 0.12])
/**
 * The body is narrower than the title but keeps the same middle: 0.08 + 0.84 / 2 and 0.12 + 0.76 /
 * 2 are both 0.5.
 */
const CENTER = frames([0.08, 0.3, 0.84, 0.24], [0.12, 0.56, 0.76, 0.14])

/**
 * Holds type settings and no positions, so it shares no key with the frames above and the two can
 * be spread in either order. An entry's own look, colour or alignment still has to follow it.
 */
const CLASSIC: SlideDesign = {
  titleTextLook: 'tiktok-classic',
  bodyTextLook: 'tiktok-classic',
  titleFontWeight: 700,
  bodyFontWeight: 700,
  titleLineHeight: 1.16,
  bodyLineHeight: 1.16,
  titleColor: '#ffffff',
  bodyColor: '#ffffff',
  titleAlign: 'center',
  bodyAlign: 'center',
}

/**
 * Starts from `CLASSIC` and replaces its look, line height and colours, while the weight of 700
 * and the centred alignment stay. Title and body get the same box and ink. `Boxes, coloured, left`
 * then sets its alignment after the spread, because the centred one would win otherwise.
 */
const boxed = (look: 'tiktok-box' | 'tiktok-bar', box: string, ink: string): SlideDesign => ({
  ...CLASSIC,
  titleTextLook: look,
  bodyTextLook: look,
  titleLineHeight: 1.3,
  bodyLineHeight: 1.3,
  titleBoxColor: box,
  bodyBoxColor: box,
  titleColor: ink,
  bodyColor: ink,
})

/**
 * One entry for each title font, named after it, mostly with the body in the same font. Where the
 * body differs, as in `Bold` or `Script`, the entry also shows a pair. `IBM Plex Mono` has no
 * photo and relies on line breaks and runs of spaces: each row of its body is 13 characters long,
 * so the amounts line up only if spaces are kept and the font has one fixed width.
 */
const FONTS: GallerySlide[] = [
  designed(
    'Classic',
    ['Your flat needs less than you think', 'Seven changes that cost nothing.'],
    'apartment-02',
    {
      ...TOP,
      titleFontStyle: 'classic',
      bodyFontStyle: 'classic',
      titleFontSize: 84,
      bodyFontSize: 40,
      overlay: 'light',
    },
  ),
  designed('Bold', ['Stop saving what is left', 'Save first. Spend what is left.'], 'budget-01', {
    ...TOP,
    titleFontStyle: 'bold',
    bodyFontStyle: 'classic',
    titleFontWeight: 900,
    titleFontSize: 104,
    bodyFontSize: 42,
    overlay: 'medium',
  }),
  designed('Serif', ['The quiet hour', 'A chapel, a candle and nobody asking for anything.'], 'chapel-03', {
    ...TOP,
    bodyY: 0.21,
    titleFontStyle: 'serif',
    bodyFontStyle: 'serif',
    titleFontSize: 92,
    bodyFontSize: 36,
    overlay: 'none',
  }),
  designed('Editorial', ['Letters I never sent', 'Part two'], 'roses-01', {
    ...CENTER,
    layout: 'centered',
    titleFontStyle: 'editorial',
    bodyFontStyle: 'editorial',
    titleFontSize: 140,
    titleLineHeight: 0.98,
    bodyFontSize: 52,
    overlay: 'none',
  }),
  designed('Typewriter', ['03:12 in the morning', 'The phone rang. The number was my own.'], 'storytime-02', {
    ...TOP,
    titleFontStyle: 'typewriter',
    bodyFontStyle: 'typewriter',
    titleFontSize: 68,
    bodyFontSize: 36,
    overlay: 'none',
  }),
  designed(
    'Handwriting',
    ['Things my grandmother never threw away', 'jars, buttons, Sundays'],
    'savings-01',
    {
      ...TOP,
      titleFontStyle: 'handwriting',
      bodyFontStyle: 'handwriting',
      titleFontSize: 108,
      titleLineHeight: 0.95,
      bodyFontSize: 56,
      overlay: 'light',
    },
  ),
  designed('Script', ['Forever, slowly', 'a love story in six pictures'], 'slowburn-06', {
    ...TOP,
    titleFontStyle: 'script',
    bodyFontStyle: 'serif',
    titleFontSize: 150,
    titleAlign: 'center',
    bodyAlign: 'center',
    bodyFontSize: 32,
    overlay: 'none',
  }),
  designed('Outline', ['Leg day, solved', 'Four exercises. Thirty minutes.'], 'gymtips-04', {
    ...TOP,
    titleFontStyle: 'outline',
    bodyFontStyle: 'classic',
    titleColor: '#ffe14d',
    titleFontSize: 100,
    bodyFontSize: 40,
    overlay: 'none',
  }),
  designed('Social outline', ['POV: the lake is yours until eight', 'Nobody is up yet.'], 'dates-03', {
    ...BOTTOM,
    titleFontStyle: 'social-outline',
    bodyFontStyle: 'social-outline',
    titleFontSize: 76,
    bodyFontSize: 44,
    titleAlign: 'center',
    bodyAlign: 'center',
    overlay: 'none',
  }),
  designed('Inter', ['Five tabs you can close today', 'Number three has been open since March.'], 'study-2', {
    ...TOP,
    titleFontStyle: 'inter',
    bodyFontStyle: 'inter',
    titleFontWeight: 600,
    titleFontSize: 88,
    titleLineHeight: 1.06,
    bodyFontSize: 38,
    overlay: 'medium',
  }),
  designed('Space Grotesk', ['The deep sea is mostly unmapped', 'We know the Moon better.'], 'deep-02', {
    ...TOP,
    titleFontStyle: 'space-grotesk',
    bodyFontStyle: 'space-grotesk',
    titleFontWeight: 700,
    titleFontSize: 92,
    titleLineHeight: 1,
    bodyFontSize: 40,
    overlay: 'none',
  }),
  designed('Manrope', ['Skin care in two steps', 'Clean. Protect. That is the whole list.'], 'skincare-1', {
    ...TOP,
    titleFontStyle: 'manrope',
    bodyFontStyle: 'manrope',
    titleFontWeight: 800,
    bodyFontWeight: 500,
    titleFontSize: 90,
    bodyFontSize: 40,
    overlay: 'light',
  }),
  designed('Oswald', ['Discipline is a calendar entry', 'Not a feeling.'], 'gymquote-01', {
    ...TOP,
    titleFontStyle: 'oswald',
    bodyFontStyle: 'oswald',
    titleTextTransform: 'uppercase',
    titleFontWeight: 700,
    bodyFontWeight: 400,
    titleFontSize: 124,
    titleLineHeight: 1.02,
    bodyFontSize: 50,
    overlay: 'light',
  }),
  designed(
    'Playfair Display',
    ['A week in Italy for less than rent', 'Route, beds, the one good bakery.'],
    'italy-03',
    {
      ...BOTTOM,
      titleFontStyle: 'playfair-display',
      bodyFontStyle: 'playfair-display',
      titleFontWeight: 600,
      titleFontSize: 88,
      titleLineHeight: 1.04,
      bodyFontSize: 40,
      overlay: 'medium',
    },
  ),
  designed('Libre Baskerville', ['Three books for a long train', 'All under 200 pages.'], 'books-04', {
    ...TOP,
    bodyY: 0.25,
    titleFontStyle: 'libre-baskerville',
    bodyFontStyle: 'libre-baskerville',
    titleFontWeight: 700,
    titleFontSize: 74,
    bodyFontSize: 34,
    titleColor: '#2c241b',
    bodyColor: '#2c241b',
    overlay: 'none',
  }),
  designed(
    'IBM Plex Mono',
    ['budget.txt', 'rent      820\nfood      260\ntrain      49\nfun       120'],
    null,
    {
      ...frames([0.08, 0.1, 0.84, 0.1], [0.08, 0.24, 0.84, 0.3]),
      background: '#f2efe6',
      ink: '#1d1d1b',
      titleFontStyle: 'ibm-plex-mono',
      bodyFontStyle: 'ibm-plex-mono',
      titleFontWeight: 600,
      titleFontSize: 76,
      bodyFontSize: 48,
    },
  ),
  designed(
    'DM Serif Display',
    ['Slow down before winter does it for you', 'A list for October'],
    'slowdown-02',
    {
      ...TOP,
      titleFontStyle: 'dm-serif-display',
      bodyFontStyle: 'manrope',
      titleFontSize: 100,
      titleLineHeight: 1,
      bodyFontSize: 38,
      overlay: 'light',
    },
  ),
  designed('Caveat', ['note to self:', 'drink water, call mum, [[#ffd166|say no once]]'], 'note-02', {
    ...CENTER,
    titleFontStyle: 'caveat',
    bodyFontStyle: 'caveat',
    titleFontWeight: 700,
    titleFontSize: 140,
    bodyFontSize: 72,
    bodyLineHeight: 1.05,
    overlay: 'none',
  }),
  designed('Bungee', ['Snack rank', 'From worst to best'], 'snack-03', {
    ...TOP,
    titleFontStyle: 'bungee',
    bodyFontStyle: 'bungee',
    titleColor: '#e4572e',
    bodyColor: '#2a2a2a',
    titleFontSize: 112,
    bodyFontSize: 46,
    overlay: 'none',
  }),
  designed(
    'TikTok Sans',
    ['Things that make a small room feel bigger', 'swipe for the cheap ones'],
    'nook-03',
    {
      ...CLASSIC,
      ...TOP,
      titleFontStyle: 'tiktok-sans',
      bodyFontStyle: 'tiktok-sans',
      titleFontSize: 76,
      bodyFontSize: 48,
      overlay: 'none',
    },
  ),
]

/**
 * Varies how the letters are set off from the photo. The look amounts go to both sides of 1, with
 * 1.5 and 1.6 on titles and 0.4 on a body. In `Coloured words` the colours are part of the text
 * itself: one span names a single colour, the other two colours parted by a slash. The text is
 * passed on with its brackets, so whatever draws it has to take them out.
 */
const LOOKS: GallerySlide[] = [
  designed('Outlined caption, strong', ['This is your sign to book it', 'Window seat. Always.'], 'travel-1', {
    ...CLASSIC,
    ...CENTER,
    titleFontSize: 88,
    bodyFontSize: 52,
    titleLookAmount: 1.5,
    overlay: 'none',
  }),
  designed(
    'Boxes, white',
    ['What I eat in a week when I cannot be bothered', 'four boxes, one pan'],
    'mealprep-02',
    {
      ...boxed('tiktok-box', '#ffffff', '#000000'),
      ...TOP,
      titleFontSize: 70,
      bodyFontSize: 44,
      overlay: 'none',
    },
  ),
  designed('Boxes, coloured, left', ['Red flags in a rental contract', 'Read page four twice'], 'flags-01', {
    ...boxed('tiktok-box', '#fe2c55', '#ffffff'),
    ...BOTTOM,
    titleAlign: 'left',
    bodyAlign: 'left',
    titleFontSize: 74,
    bodyFontSize: 44,
    bodyLookAmount: 0.4,
    overlay: 'none',
  }),
  designed('Shadowed caption', ['the north in february', 'minus eleven, no wind'], 'freeze-02', {
    ...CLASSIC,
    ...CENTER,
    titleTextLook: 'tiktok-plain',
    bodyTextLook: 'tiktok-plain',
    titleLookAmount: 1.6,
    titleFontSize: 92,
    bodyFontSize: 48,
    overlay: 'none',
  }),
  designed('Bar', ['She left the light on for nine years', 'part 1 of 3'], 'freeze-07', {
    ...boxed('tiktok-bar', '#000000', '#ffffff'),
    ...TOP,
    titleFontSize: 72,
    bodyFontSize: 44,
    overlay: 'none',
  }),
  designed(
    'Coloured words',
    [
      'Save [[#ffd166|40 euros]] a month without [[#ff6b6b/#3a0d0d|giving up coffee]]',
      'The fourth one is boring. It works.',
    ],
    'spending-04',
    {
      ...TOP,
      titleFontStyle: 'manrope',
      bodyFontStyle: 'manrope',
      titleFontWeight: 800,
      titleFontSize: 82,
      bodyFontSize: 40,
      overlay: 'light',
    },
  ),
]

/**
 * Covers where the photo and the text go, and what is drawn around them. The two entries with the
 * photo at the side set no frames, so placing their text is left to the renderer; with the photo
 * above or below, the frames keep the text to the other half. Index and total are given where
 * progress is shown: `Rank` has index 2, the third slide, which fits its `#3`. The last entry has
 * a title of one 34-letter word with no space to wrap at.
 */
const LAYOUTS: GallerySlide[] = [
  designed(
    'Glass panel',
    ['Three rules for a calm desk', 'One screen. One notebook. Nothing that blinks.'],
    'rules-05',
    {
      ...frames([0.13, 0.17, 0.74, 0.3], [0.13, 0.5, 0.74, 0.2]),
      layout: 'glass',
      ink: '#ffffff',
      titleFontStyle: 'space-grotesk',
      bodyFontStyle: 'inter',
      titleFontSize: 92,
      bodyFontSize: 42,
      progressStyle: 'dots',
      progressCount: 5,
      brandPlacement: 'top-left',
    },
    [],
    { index: 1, total: 5 },
  ),
  designed(
    'Photo on the left, glass panel',
    ['Pack light', 'Two shirts, one pair of shoes, a book you will finish.'],
    'fashion-1',
    {
      layout: 'glass',
      imagePlacement: 'left',
      background: '#2d3a35',
      ink: '#f6f1e7',
      titleFontStyle: 'playfair-display',
      titleFontSize: 92,
      bodyFontSize: 38,
      overlay: 'none',
    },
  ),
  designed(
    'Photo on the right',
    ['Brew it cooler', 'Ninety degrees. Boiling water burns the leaves.'],
    'collage-07',
    {
      imagePlacement: 'right',
      imageFocal: 'right',
      background: '#efe6d8',
      ink: '#33261a',
      accent: '#a1481f',
      titleFontStyle: 'dm-serif-display',
      titleFontSize: 92,
      titleLineHeight: 1,
      bodyFontSize: 38,
      overlay: 'none',
    },
  ),
  designed(
    'Photo above',
    ['Plate method', 'Half vegetables, a quarter protein, a quarter grains.'],
    'plate-04',
    {
      ...frames([0.08, 0.44, 0.84, 0.12], [0.08, 0.57, 0.84, 0.2]),
      imagePlacement: 'top',
      background: '#1f3b2d',
      titleFontStyle: 'manrope',
      bodyFontStyle: 'manrope',
      titleFontWeight: 800,
      titleFontSize: 92,
      bodyFontSize: 44,
      overlay: 'none',
      brandPlacement: 'bottom-right',
      progressStyle: 'counter',
    },
    [],
    { index: 2, total: 6 },
  ),
  designed('Photo below', ['Before the fog lifts', 'Six bridges worth an early alarm.'], 'places-04', {
    ...frames([0.08, 0.12, 0.84, 0.2], [0.08, 0.35, 0.84, 0.14]),
    imagePlacement: 'bottom',
    imageFocal: 'bottom',
    background: '#d9dee0',
    ink: '#1b2a33',
    titleFontStyle: 'libre-baskerville',
    titleFontSize: 88,
    bodyFontSize: 40,
    overlay: 'none',
    brandPlacement: 'top-right',
  }),
  designed(
    'Rank',
    ['#3 Lisbon, if you can climb', 'Hills, tiles and a tram that is always full.'],
    'italy-07',
    {
      ...frames([0.08, 0.17, 0.84, 0.2], [0.08, 0.39, 0.84, 0.14]),
      titleFontStyle: 'oswald',
      bodyFontStyle: 'manrope',
      titleFontWeight: 600,
      titleFontSize: 96,
      bodyFontSize: 40,
      titleShadow: true,
      bodyShadow: true,
      overlay: 'medium',
      progressStyle: 'dots',
      brandPlacement: 'bottom-left',
    },
    [],
    { index: 2, total: 7 },
  ),
  designed('Underline', ['One habit at a time', 'Pick the smallest. Keep it for a month.'], 'paper-01', {
    ...TOP,
    ink: '#26302b',
    accent: '#26302b',
    titleFontStyle: 'manrope',
    titleFontWeight: 800,
    bodyFontStyle: 'manrope',
    titleFontSize: 92,
    bodyFontSize: 42,
    titleUnderline: true,
    underlineColor: '#e58a5a',
    underlineWidth: 0.28,
    overlay: 'none',
    bodyY: 0.35,
  }),
  designed('Plates, tilted', ['Wrong answers only', 'What is in the box?'], 'rabbit-04', {
    ...frames([0.11, 0.15, 0.78, 0.065], [0.25, 0.79, 0.5, 0.05]),
    layout: 'centered',
    titleFontStyle: 'inter',
    bodyFontStyle: 'inter',
    titleFontWeight: 700,
    titleHighlight: 'light',
    titleColor: '#111418',
    titleRotation: -4,
    titleFontSize: 76,
    bodyHighlight: 'dark',
    bodyRotation: 3,
    bodyFontSize: 44,
    overlay: 'none',
  }),
  designed('Half transparent', ['breathe', 'in for four, out for six'], 'mindful-1', {
    ...CENTER,
    layout: 'centered',
    titleFontStyle: 'manrope',
    titleFontWeight: 400,
    titleOpacity: 0.7,
    bodyOpacity: 0.85,
    titleFontSize: 140,
    bodyFontSize: 42,
    overlay: 'strong',
    background: '#3c4a5c',
  }),
  designed(
    'Long German words',
    [
      'Donaudampfschifffahrtsgesellschaft',
      'Wärmepumpenförderungsantrag: so füllst du ihn in zwanzig Minuten aus.',
    ],
    'places-03',
    {
      ...BOTTOM,
      titleFontStyle: 'inter',
      titleFontWeight: 700,
      titleFontSize: 120,
      bodyFontSize: 40,
      overlay: 'medium',
    },
  ),
]

/**
 * Two ways to choose the part of a photo that stays visible: `imageCrop` with a point and a zoom,
 * and `imageFocal` with a side. The crop is shown both behind the text and beside it. `collage-07`
 * also appears among the layouts without a crop, so the two can be compared.
 */
const CROPS: GallerySlide[] = [
  designed('Cropped to a detail', ['The cup', 'Everything else can wait.'], 'collage-07', {
    ...TOP,
    imageCrop: { x: 0.5, y: 0.42, zoom: 1.5 },
    titleFontStyle: 'dm-serif-display',
    titleFontSize: 110,
    bodyFontSize: 42,
    overlay: 'light',
  }),
  designed(
    'Cropped beside the text',
    ['Look closer', 'The corner of a picture is often the better picture.'],
    'hobbies-05',
    {
      imagePlacement: 'left',
      imageCrop: { x: 0.5, y: 0.62, zoom: 1.6 },
      background: '#20262b',
      titleFontStyle: 'space-grotesk',
      titleFontWeight: 700,
      titleFontSize: 88,
      bodyFontSize: 38,
      overlay: 'none',
    },
  ),
  designed('Focus left', ['Left side first', 'The photo keeps its left edge.'], 'home-2a', {
    imagePlacement: 'right',
    imageFocal: 'left',
    background: '#e9e2d6',
    ink: '#2d2a26',
    titleFontStyle: 'manrope',
    titleFontWeight: 800,
    titleFontSize: 80,
    bodyFontSize: 38,
    overlay: 'none',
  }),
]

/**
 * Like the two helpers after it, returns an unfinished layer: id, visibility, opacity and rotation
 * are added by `designed`. A layer used outside of it would lack them.
 */
const text = (frame: [number, number, number, number], value: string, rest: Partial<SlideLayer>) => {
  const [x, y, width, height] = frame
  // `rest` is spread last, so it could also replace the frame or the text. The cast keeps the
  // compiler from checking the combination, so a misfit between the kind and its fields shows only
  // when drawn.
  return { type: 'text', x, y, width, height, text: value, ...rest } as Partial<SlideLayer>
}

/**
 * `name` is the bare file name of a sticker; photos have another folder and ending and can't be
 * used here. Without `rest` the sticker is drawn from its frame and the defaults of `designed`
 * alone.
 */
const picture = (frame: [number, number, number, number], name: string, rest: Partial<SlideLayer> = {}) => {
  const [x, y, width, height] = frame
  return { type: 'image', x, y, width, height, src: sticker(name), ...rest } as Partial<SlideLayer>
}

/**
 * The frame gives the place and length, while the thickness comes from `strokeWidth` in `rest`.
 * The three lines of the `Lines` entry share a frame height of 0.02 with strokes of 10, 3 and 24.
 */
const line = (frame: [number, number, number, number], rest: Partial<SlideLayer>) => {
  const [x, y, width, height] = frame
  return { type: 'line', x, y, width, height, ...rest } as Partial<SlideLayer>
}

/** Icons of one colour in rows of four. */
const iconGrid = (names: readonly string[], color: string, fill: string): Partial<SlideLayer>[] =>
  names.map((name, index) => ({
    type: 'icon',
    name,
    color,
    fill,
    strokeWidth: 1.5,
    x: 0.1 + (index % 4) * 0.21,
    y: 0.22 + Math.floor(index / 4) * 0.15,
    width: 0.17,
    height: 0.11,
  }))

/**
 * The first entry has an empty title and body, so only its layers carry text. The icon pages split
 * one list at 20, so each icon is on exactly one page. In `iconGrid` the icon at index 5 sits in
 * column 1 of row 1, at x 0.1 + 0.21 = 0.31 and y 0.22 + 0.15 = 0.37. Twenty icons fill five rows
 * and end at 0.93. A list of more than 40 names would start a sixth row on the second page that
 * ends at 1.08, so it needs a third page.
 */
const LAYERS: GallerySlide[] = [
  designed('Text layers', ['', ''], 'note-01', { overlay: 'none', background: '#1b1512' }, [
    text([0.08, 0.08, 0.84, 0.1], 'before line heights', { font: 'manrope', weight: 700, size: 64 }),
    text([0.08, 0.2, 0.84, 0.12], 'wide, light, spaced', {
      font: 'inter',
      weight: 400,
      size: 56,
      letterSpacing: 0.12,
      lineHeight: 1.3,
    }),
    text([0.08, 0.32, 0.84, 0.14], 'outlined words', {
      font: 'bold',
      weight: 900,
      size: 104,
      color: '#ffd166',
      strokeWidth: 0.08,
      strokeColor: '#7a2e1d',
      lineHeight: 1.1,
      align: 'center',
    }),
    text([0.08, 0.47, 0.84, 0.12], 'tight and [[#7fd8be|coloured]]', {
      font: 'playfair-display',
      weight: 700,
      size: 84,
      letterSpacing: -0.03,
      lineHeight: 1,
    }),
    text([0.08, 0.6, 0.84, 0.1], 'with a soft shadow', {
      font: 'caveat',
      weight: 700,
      size: 84,
      shadow: true,
      align: 'right',
    }),
    text([0.15, 0.72, 0.7, 0.08], 'a box of its own', {
      font: 'inter',
      weight: 700,
      size: 52,
      look: 'tiktok-box',
      boxColor: '#f7d046',
      color: '#000000',
      align: 'center',
    }),
    text([0.15, 0.83, 0.7, 0.08], 'a bar across the frame', {
      font: 'inter',
      weight: 700,
      size: 44,
      look: 'tiktok-bar',
      boxColor: '#3496f0',
      color: '#ffffff',
      align: 'center',
    }),
  ]),
  designed(
    'Stickers',
    ['Muscles, mapped', 'Save it for leg day.'],
    'cheat-01',
    {
      ...TOP,
      titleFontStyle: 'manrope',
      titleFontWeight: 800,
      titleFontSize: 88,
      bodyFontSize: 42,
      titleColor: '#3b1d2a',
      bodyColor: '#3b1d2a',
      overlay: 'none',
    },
    [
      picture([0.06, 0.44, 0.42, 0.34], 'cheat-glute-map', { outlineWidth: 14, shadow: true, rotation: -5 }),
      picture([0.52, 0.44, 0.42, 0.34], 'cheat-back-muscle-map', {
        outlineWidth: 14,
        outlineColor: '#fe2c55',
        flipX: true,
        rotation: 4,
      }),
      picture([0.3, 0.78, 0.4, 0.16], 'cheat-rest-timer', { shadow: true }),
    ],
  ),
  designed(
    'Sticker behind the text',
    ['Your week in the stars', 'Leo: rest. Virgo: also rest.'],
    'zodiac-01',
    {
      ...frames([0.1, 0.56, 0.8, 0.18], [0.1, 0.75, 0.8, 0.1]),
      layout: 'centered',
      titleFontStyle: 'playfair-display',
      titleFontSize: 88,
      bodyFontSize: 44,
      overlay: 'none',
    },
    [
      picture([0.2, 0.1, 0.6, 0.48], 'zodiac-badge-leo', { behindText: true }),
      {
        type: 'icon',
        name: 'sparkles',
        color: '#f4d58d',
        fill: 'none',
        strokeWidth: 1.2,
        x: 0.78,
        y: 0.08,
        width: 0.12,
        height: 0.1,
      },
    ],
  ),
  designed(
    'Icons',
    ['Every icon, part one', ''],
    null,
    {
      ...frames([0.08, 0.08, 0.84, 0.1], [0.08, 0.9, 0.84, 0.05]),
      background: '#f4efe6',
      ink: '#2a2f2c',
      titleFontStyle: 'manrope',
      titleFontWeight: 800,
      titleFontSize: 72,
    },
    iconGrid(ICON_NAMES.slice(0, 20), '#2a2f2c', 'none'),
  ),
  designed(
    'Icons, filled',
    ['Every icon, part two', ''],
    null,
    {
      ...frames([0.08, 0.08, 0.84, 0.1], [0.08, 0.9, 0.84, 0.05]),
      background: '#243b53',
      titleFontStyle: 'manrope',
      titleFontWeight: 800,
      titleFontSize: 72,
    },
    iconGrid(ICON_NAMES.slice(20), '#f4efe6', '#e07a5f'),
  ),
  designed(
    'Lines',
    ['Signed, sealed', 'A contract is a conversation written down.'],
    null,
    {
      ...frames([0.12, 0.2, 0.76, 0.14], [0.12, 0.42, 0.76, 0.2]),
      background: '#fbf7ef',
      ink: '#272320',
      titleFontStyle: 'playfair-display',
      bodyFontStyle: 'libre-baskerville',
      titleFontSize: 100,
      bodyFontSize: 40,
    },
    [
      line([0.12, 0.36, 0.3, 0.02], { color: '#b4532a', strokeWidth: 10, cap: 'round' }),
      line([0.12, 0.72, 0.76, 0.02], { color: '#272320', strokeWidth: 3, cap: 'butt' }),
      line([0.6, 0.8, 0.24, 0.02], { color: '#b4532a', strokeWidth: 24, cap: 'square', rotation: -8 }),
    ],
  ),
]

/**
 * Written out by hand because `designed` always sets a design, and these need it to stay null so
 * that the theme decides. For the same reason the photo is the entry's `image` and not the slide's
 * own. Some add `nativeTypography`, which changes the title's font without a design. The indexes
 * take in the first and the last slide of six.
 */
const LEGACY: GallerySlide[] = [
  {
    name: 'Paper theme',
    slide: slideOf(
      'A minute that belongs to you',
      'Put the phone down. Look out of the window until something moves.',
      {},
    ),
    theme: 'paper',
    index: 0,
    total: 6,
    language: 'en',
  },
  {
    name: 'Blue theme',
    slide: slideOf(
      'Was du heute weglassen kannst',
      'Eine Nachricht, eine Besorgung und einen Termin, der eine E-Mail war.',
      { nativeTypography: { titleFontStyle: 'space-grotesk', titleFontWeight: 700, titleFontSize: 88 } },
    ),
    theme: 'blue',
    index: 2,
    total: 6,
    language: 'de',
  },
  {
    name: 'Dark theme with a picture',
    slide: slideOf('Light for short days', 'Sit by the window before nine.', {
      nativeTypography: { titleFontStyle: 'dm-serif-display', titleFontSize: 110 },
    }),
    theme: 'dark',
    image: photo('night-1'),
    index: 5,
    total: 6,
    language: 'en',
  },
  {
    name: 'Photo theme',
    slide: slideOf('Vor dem ersten Blick aufs Handy', 'Drei Atemzüge. Ein Satz. Dann der Tag.', {
      nativeTypography: { titleFontStyle: 'libre-baskerville', titleFontWeight: 700 },
    }),
    theme: 'photo',
    image: photo('chapel-05'),
    index: 1,
    total: 6,
    language: 'de',
  },
]

/**
 * Each entry sets `format`, which sends it through `PublishedPicture` on the developer's page and
 * picks the drawing function in `drawGallerySlide`. They cover a full photo, a placed photo with a
 * sticker and a theme without a design, so a published picture is tried with more than one kind of
 * slide. Those that give no index or total are drawn as the first of six.
 */
const FORMATS: GallerySlide[] = [
  designed(
    '9:16, photo across',
    ['Sunrise costs nothing', 'Except the alarm.'],
    'fitness-1',
    {
      ...CLASSIC,
      ...CENTER,
      titleFontSize: 92,
      bodyFontSize: 50,
      overlay: 'none',
    },
    [],
    { format: 'tiktok' },
  ),
  designed(
    '9:16, photo above',
    ['Soup weather', 'One pot, twenty minutes.'],
    'plate-06',
    {
      ...frames([0.08, 0.44, 0.84, 0.12], [0.08, 0.58, 0.84, 0.1]),
      imagePlacement: 'top',
      background: '#c8643c',
      titleFontStyle: 'dm-serif-display',
      titleFontSize: 110,
      bodyFontSize: 48,
      overlay: 'none',
    },
    [picture([0.56, 0.72, 0.36, 0.2], 'snack-row-toast-peanut-butter-banana', { outlineWidth: 12 })],
    { format: 'tiktok' },
  ),
  {
    name: '9:16, photo theme',
    slide: slideOf('Begin again', 'Every morning is a small door.', {}),
    theme: 'photo',
    image: photo('chapel-06'),
    index: 5,
    total: 6,
    language: 'en',
    format: 'tiktok',
  },
  designed(
    'Instagram',
    ['Moodboard: late autumn', ''],
    'core-01',
    {
      ...CENTER,
      layout: 'centered',
      titleFontStyle: 'editorial',
      titleFontSize: 130,
      overlay: 'light',
    },
    [],
    { format: 'instagram' },
  ),
]

/** What older builds, imports and accidents have left in stored drafts. */
const BROKEN: GallerySlide[] = [
  {
    name: 'Values of the wrong kind',
    slide: {
      title: 'Still readable',
      body: 42,
      image: photo('places-01'),
      design: {
        titleFontSize: 'huge',
        bodyFontSize: Number.NaN,
        titleX: '0.5',
        overlay: 'toString',
        titleColor: 'url(x)',
        layout: 7,
        titleTextLook: 'neon',
        progressStyle: 'dots',
        progressCount: 'many',
      },
      layers: [
        null,
        'text',
        { type: 'video' },
        { type: 'text', text: 'a layer without a frame', size: '9' },
        { type: 'line', x: 2, y: -1, strokeWidth: -4 },
      ],
    } as unknown as Slide,
  },
  {
    name: 'Far too much of everything',
    slide: {
      title: 'Endless'.repeat(300),
      body: 'word '.repeat(2000),
      image: '',
      design: {
        background: '#20303a',
        titleFontSize: 1e9,
        bodyFontSize: 4000,
        titleLineHeight: 90,
        titleRotation: 1e7,
      },
      layers: Array.from({ length: 400 }, () => ({
        type: 'icon',
        name: 'nope',
        color: '#ffffff',
        x: 0.8,
        y: 0.05,
        width: 0.1,
        height: 0.1,
      })),
    } as unknown as Slide,
  },
  {
    name: 'Nothing but a title',
    slide: { title: 'Untitled no more' } as Slide,
    theme: 'gone',
    index: 0,
    total: 1,
  },
]

/**
 * The order matters, as `?slide=` counts through this list from zero. The 20 fonts take 0 to 19,
 * so `?slide=20` opens the first look and `?slide=26` the glass panel. An entry added to a group
 * moves the number of each one after it, and links kept from before then open another slide.
 */
export const GALLERY_SLIDES: readonly GallerySlide[] = [
  ...FONTS,
  ...LOOKS,
  ...LAYOUTS,
  ...CROPS,
  ...LAYERS,
  ...LEGACY,
  ...BROKEN,
  ...FORMATS,
]
