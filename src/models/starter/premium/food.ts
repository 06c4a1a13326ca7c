/*
 * Builds the slide templates of the food niche: recipes, plates with labelled ingredients, and
 * snacks on a white page. Helper functions turn compact data, such as a recipe or a list of names
 * with their points on a photo, into slides or layers, so the templates themselves stay short.
 * Those helpers count on the look of the template around them, for instance on the body being
 * hidden unless a slide shows it. Positions are fractions between 0 and 1, and every text is given
 * in English and German.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  hideBody,
  layer,
  photoCell,
  photoFiles,
  plain,
  planned,
  s,
  sticker,
  type,
} from '../template-blocks.ts'

/**
 * The data for the two slides that dish makes. Nothing is calculated from it, so after a change to
 * a quantity in the texts the figures have to be worked out anew by hand.
 */
interface Recipe {
  /**
   * Must begin with one digit, a full stop and a space. The photo slide shows the name as it is,
   * and the recipe page cuts off the first three characters: '2. Skyr berry jars' becomes 'Skyr
   * berry jars'. With '10. ' in front, a space would be left over at the start.
   */
  name: [en: string, de: string]
  /** What one portion is packed in. */
  portion: [en: string, de: string]
  /** Worked out from the quantities. */
  figures: string
  /**
   * The English body of the recipe page: the ingredients one to a line, an empty line, then the
   * numbered steps. The line breaks are part of the layout.
   */
  en: string
  /**
   * The German body, built the same way. It shares the box and the size of the English one, so the
   * longer of the two decides whether a recipe fits.
   */
  de: string
}

/**
 * The text colour of the whole meal prep template, used both in its shared design and on the
 * recipe pages that dish lays out.
 */
const GREEN_INK = '#0b1a12'

/** A dish on its photo, then its recipe on a page. */
function dish(photo: number, { name, portion, figures, en, de }: Recipe) {
  // Returns two slides, so callers spread the result into their list: three dishes and the opening
  // slide make seven. Both get the same photo index, though the recipe page shows no picture. That
  // page stacks three blocks, the title from 0.09 to 0.16, the label from 0.22 to 0.30 and the
  // body from 0.33 to 0.83, so a taller block needs the ones below moved. The label is put
  // together from portion and figures: 'box' and '600 kcal · 28 g' give 'Per box, about' and, on
  // the next line, '600 kcal · 28 g protein'.
  return [
    s(name[0], '', name[1], '', photo),
    s(name[0].slice(3), en, name[1].slice(3), de, photo, {
      design: {
        imagePlacement: 'none',
        ...type('title', { weight: 700, size: 68, color: GREEN_INK, lineHeight: 1.1, align: 'left' }),
        ...at('title', 0.07, 0.09, 0.79, 0.07),
        bodyVisible: true,
        ...type('body', { weight: 500, size: 42, color: GREEN_INK, lineHeight: 1.36, align: 'left' }),
        ...at('body', 0.07, 0.33, 0.79, 0.5),
      },
      layers: [
        layer(`Per ${portion[0]}, about\n${figures} protein`, `Pro ${portion[1]} etwa\n${figures} Eiweiß`, {
          look: 'tiktok-box',
          box: '#2f6b4a',
          size: 40,
          align: 'left',
          x: 0.06,
          y: 0.22,
          w: 0.8,
          h: 0.08,
        }),
      ],
    }),
  ]
}

/** An ingredient by name, at the point of the photo where it lies. */
type Ingredient = [en: string, de: string, cx: number, cy: number]

/**
 * The first ingredient becomes the slide's title and the others become layers, which is why one is
 * required and the rest may be none. The points are centres, while the boxes need their upper left
 * corner, so half the width of 0.38 and about half the height come off: toast at (0.36, 0.5) gets
 * its box at (0.17, 0.47). A cx below 0.19 or above 0.81 would push the box over the edge. The
 * layers repeat the title's size of 52 so that all labels look alike.
 */
function plate(first: Ingredient, ...others: Ingredient[]) {
  const [en, de, cx, cy] = first
  return s(en, '', de, '', null, {
    design: at('title', cx - 0.19, cy - 0.03, 0.38, 0.055),
    layers: others.map(([en, de, cx, cy]) =>
      layer(en, de, {
        look: 'tiktok-box',
        box: '#ffffff',
        color: '#000000',
        size: 52,
        x: cx - 0.19,
        y: cy - 0.03,
        w: 0.38,
        h: 0.055,
      }),
    ),
  })
}

/**
 * The place of a snack photo that has the page to itself below the title: from 0.05 to 0.95 across
 * and from 0.22 to 0.94 down.
 */
const DISH_FRAME = { x: 0.05, y: 0.22, w: 0.9, h: 0.72 }

/**
 * The first argument is the index of the photo. Leaving out the frame gives the large one, and
 * snackRow passes a smaller one to make room below.
 */
function snackPhoto(photo: number, frame = DISH_FRAME) {
  return photoCell(photo, frame)
}

/** A dish with a row of ingredients below, or alone and larger while the row's picture is missing. */
function snackRow(photo: number, name: string) {
  // The photo is in the list twice, in two sizes, and the opposite flags decide which one counts,
  // so both must stay. The large frame reaches down to 0.94 and would collide with the row at 0.7
  // to 0.9, while the smaller one ends at 0.72. The name of the row's picture is passed in full,
  // without a prefix being added.
  return [
    { ...snackPhoto(photo), withoutStickers: true as const },
    { ...snackPhoto(photo, { x: 0.16, y: 0.2, w: 0.68, h: 0.52 }), withStickers: true as const },
    sticker(name, { x: 0.08, y: 0.7, w: 0.84, h: 0.2 }),
  ]
}

/**
 * Some texts state numbers that the slides have to keep: '3 recipes' goes with three calls of
 * dish, and 'six plates' with six calls of plate. In the snack template the pages set
 * imagePlacement to none and pass null as their photo, and the picture comes in as a layer
 * instead, with the indexes 1 to 4 written out. Inserting a snack in the middle therefore means
 * renumbering the ones after it, or giving it an index out of order.
 */
export const FOOD_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'protein-meal-prep',
    niche: 'food',
    format: 'routine',
    tone: '#eef3e6',
    coverArea: [0.06, 0.08, 0.88, 0.26],
    photos: photoFiles('food-2', 'food-1'),
    next: planned('mealprep', 4),
    title: { en: 'High-protein meal prep', de: 'Meal Prep mit viel Eiweiß' },
    caption: {
      en: 'Cook on Sunday, thank yourself on Wednesday. #mealprep #highprotein #easyrecipes #lunchideas',
      de: 'Sonntag kochen, Mittwoch freuen. #mealprep #eiweißreich #einfacherezepte #mittagessen',
    },
    design: {
      all: {
        ...type('title', { weight: 700, size: 92, color: GREEN_INK, lineHeight: 1.1 }),
        ...at('title', 0.07, 0.09, 0.86, 0.2),
        ...hideBody(),
      },
      hook: {
        bodyVisible: true,
        ...type('body', { weight: 600, size: 50, color: GREEN_INK, lineHeight: 1.2 }),
      },
    },
    slides: [
      s(
        'High-protein meal prep',
        '3 recipes for the whole week',
        'Meal Prep mit viel Eiweiß',
        '3 Rezepte für die ganze Woche',
        0,
      ),
      ...dish(1, {
        name: ['1. Egg and chickpea bowl', '1. Bowl mit Ei und Kichererbsen'],
        portion: ['box', 'Box'],
        figures: '600 kcal · 28 g',
        en: '60 g rice (dry)\n120 g chickpeas (tin)\n2 eggs\n¼ avocado\n100 g cherry tomatoes\n\n1. Boil the rice and the eggs.\n2. Fry the chickpeas with paprika.\n3. Pack it all. Slice the avocado fresh.',
        de: '60 g Reis (trocken)\n120 g Kichererbsen (Dose)\n2 Eier\n¼ Avocado\n100 g Kirschtomaten\n\n1. Reis und Eier kochen.\n2. Kichererbsen mit Paprika anbraten.\n3. Alles einpacken. Avocado frisch schneiden.',
      }),
      ...dish(2, {
        name: ['2. Skyr berry jars', '2. Skyr im Glas mit Beeren'],
        portion: ['jar', 'Glas'],
        figures: '350 kcal · 28 g',
        en: '200 g skyr\n80 g berries\n30 g granola\n10 g almonds\n\n1. Spoon the skyr into a jar.\n2. Add the berries and close it.\n3. Granola and almonds go on top when you eat.',
        de: '200 g Skyr\n80 g Beeren\n30 g Granola\n10 g Mandeln\n\n1. Skyr ins Glas löffeln.\n2. Beeren dazu, Deckel drauf.\n3. Granola und Mandeln erst beim Essen darüber.',
      }),
      ...dish(3, {
        name: ['3. Mix-and-match bowl', '3. Baukasten-Bowl'],
        portion: ['bowl', 'Bowl'],
        figures: '525 kcal · 25 g',
        en: '70 g rice (dry)\n150 g chickpeas (tin)\n150 g broccoli\n100 g cherry tomatoes\n40 g skyr with lemon\n\n1. Boil the rice, steam the broccoli.\n2. Keep everything in its own bowl.\n3. Mix a new lunch every day.',
        de: '70 g Reis (trocken)\n150 g Kichererbsen (Dose)\n150 g Brokkoli\n100 g Kirschtomaten\n40 g Skyr mit Zitrone\n\n1. Reis kochen, Brokkoli dämpfen.\n2. Alles in eigenen Schalen aufheben.\n3. Jeden Tag neu mischen.',
      }),
    ],
  },
  {
    id: 'eat-like-an-adult',
    niche: 'food',
    format: 'pov',
    tone: '#e9e7e4',
    coverArea: [0.08, 0.09, 0.84, 0.32],
    photos: photoFiles('food-1', 'food-2'),
    next: planned('plate', 7),
    title: { en: 'Eating like an adult', de: 'Essen wie Erwachsene' },
    caption: {
      en: 'Dinner used to be cereal. #whatieat #simplefood #adulting #dinnerideas',
      de: 'Früher war das hier Müsli. #wasichesse #einfachkochen #erwachsenwerden #abendessen',
    },
    design: {
      all: { ...boxed('title', { size: 52 }), ...hideBody() },
      hook: {
        ...plain('title', { size: 100, weight: 700, amount: 1.6 }),
        bodyVisible: true,
        ...plain('body', { size: 50, weight: 600, amount: 1.6 }),
      },
    },
    slides: [
      s(
        'POV: you eat like an adult now',
        'six plates, no recipe',
        'POV: Du isst jetzt erwachsen',
        'sechs Teller, kein Rezept',
      ),
      plate(
        ['Toast', 'Toast', 0.36, 0.5],
        ['Avocado', 'Avocado', 0.66, 0.43],
        ['Eggs', 'Eier', 0.66, 0.68],
        ['Tomatoes', 'Tomaten', 0.4, 0.79],
      ),
      plate(
        ['Spaghetti', 'Spaghetti', 0.44, 0.71],
        ['Basil', 'Basilikum', 0.6, 0.5],
        ['Tomatoes', 'Tomaten', 0.34, 0.58],
      ),
      plate(
        ['Rice', 'Reis', 0.36, 0.52],
        ['Broccoli', 'Brokkoli', 0.67, 0.5],
        ['Salmon', 'Lachs', 0.53, 0.74],
      ),
      plate(
        ['Greens', 'Salat', 0.33, 0.47],
        ['Radishes', 'Radieschen', 0.66, 0.42],
        ['Eggs', 'Eier', 0.62, 0.7],
        ['Cucumber', 'Gurke', 0.37, 0.8],
      ),
      plate(['Soup', 'Suppe', 0.3, 0.43], ['Cream', 'Sahne', 0.44, 0.61], ['Toast', 'Toast', 0.66, 0.81]),
      plate(
        ['Pancakes', 'Pancakes', 0.53, 0.68],
        ['Butter', 'Butter', 0.53, 0.5],
        ['Berries', 'Beeren', 0.5, 0.81],
      ),
    ],
  },
  {
    id: 'snack-ideas-white',
    niche: 'food',
    format: 'list',
    tone: '#ffffff',
    coverArea: [0.08, 0.09, 0.84, 0.3],
    photos: photoFiles('food-1', 'food-2'),
    next: planned('snack', 5),
    title: { en: 'Snacks for four o’clock', de: 'Snacks für vier Uhr' },
    caption: {
      en: 'The drawer with the biscuits can stay shut. #snackideas #healthysnacks #easysnacks #officelife',
      de: 'Die Keksschublade bleibt heute zu. #snackideen #gesundesnacks #schnellesessen #büro',
    },
    design: {
      all: {
        // The white of the photos, so that their edges don't show on the page.
        background: '#fcfbf9',
        imagePlacement: 'none',
        ...type('title', { weight: 700, size: 68, color: '#1a1a1a', lineHeight: 1.1 }),
        ...at('title', 0.14, 0.09, 0.72, 0.14),
        ...hideBody(),
      },
      hook: { imagePlacement: 'full' },
    },
    slides: [
      s('Snacks for the four o’clock slump', '', 'Snacks fürs Nachmittagstief', ''),
      s('Carrots + hummus', '', 'Möhren + Hummus', '', null, {
        layers: [snackPhoto(1)],
      }),
      s('Yoghurt, or make it dessert', '', 'Joghurt, gern auch als Nachtisch', '', null, {
        layers: snackRow(2, 'snack-row-chocolate-yogurt-raspberry'),
      }),
      s('Two eggs, a handful of tomatoes', '', 'Zwei Eier, eine Handvoll Tomaten', '', null, {
        layers: [snackPhoto(3)],
      }),
      s('Chocolate orange or banana toast', '', 'Orange mit Schoko oder Bananentoast', '', null, {
        layers: snackRow(4, 'snack-row-toast-peanut-butter-banana'),
      }),
    ],
  },
]
