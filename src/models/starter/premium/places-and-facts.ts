import type { PremiumTemplate, StarterDesign } from '../starter-types.ts'
import { at, boxed, hideBody, photoFiles, plain, planned, SHADED, s, sticker } from '../template-blocks.ts'

interface PlaceRow {
  align: 'left' | 'center'
  x: number
  y: number
  width: number
}

/** A place with one fact right below its name. */
function place(
  { align, x, y, width }: PlaceRow,
  name: [string, string],
  fact: [string, string],
  design: StarterDesign = {},
) {
  return s(name[0], fact[0], name[1], fact[1], null, {
    design: {
      ...at('title', x, y, width, 0.06),
      ...at('body', x, y + 0.07, width, 0.1),
      titleAlign: align,
      bodyAlign: align,
      ...design,
    },
  })
}

const titleAt = (y: number) => ({ design: at('title', 0.14, y, 0.72, 0.14) })

export const PLACE_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'italy-dos-donts',
    niche: 'travel',
    format: 'mistakes',
    tone: '#5a4a3a',
    coverArea: [0.08, 0.09, 0.84, 0.3],
    photos: photoFiles('travel-1', 'food-2', 'travel-2', 'evening-1'),
    next: planned('italy', 7),
    title: { en: 'Italy: dos and don’ts', de: 'Italien: Dos and Don’ts' },
    caption: {
      en: 'Drink it standing up. #italytravel #traveltips #dolcevita #italy',
      de: 'Trink ihn im Stehen. #italienreise #reisetipps #dolcevita #italien',
    },
    design: {
      all: {
        ...boxed('title', { size: 68 }),
        ...at('title', 0.14, 0.1, 0.72, 0.07),
        ...boxed('body', { size: 48 }),
        ...at('body', 0.14, 0.19, 0.72, 0.14),
      },
      hook: hideBody(),
    },
    slides: [
      s('Italy: 5 dos and don’ts', '', 'Italien: 5 Dos and Don’ts', ''),
      s(
        '1. Don’t eat lunch at three',
        'Many kitchens close at half past two.',
        '1. Nicht erst um drei essen',
        'Viele Küchen machen um halb drei zu.',
        null,
        {
          design: { ...at('title', 0.14, 0.54, 0.72, 0.07), ...at('body', 0.14, 0.63, 0.72, 0.14) },
        },
      ),
      s(
        '2. Do carry a bottle',
        'Town fountains often run with drinking water.',
        '2. Eine Flasche mitnehmen',
        'Aus vielen Brunnen kommt Trinkwasser.',
      ),
      s(
        '3. Do order at the bar',
        'Coffee costs less standing than sitting.',
        '3. Espresso an der Theke',
        'Im Stehen zahlst du weniger.',
      ),
      s(
        '4. Don’t forget to stamp',
        'Regional paper tickets, before you get on.',
        '4. Stempeln nicht vergessen',
        'Papiertickets für Regionalzüge, vor dem Einsteigen.',
      ),
      s(
        '5. Do sleep on a farm',
        'At an agriturismo, dinner grows outside your window.',
        '5. Auf einem Hof schlafen',
        'Im Agriturismo wächst das Abendessen vor dem Fenster.',
      ),
      s('Follow for more slow trips', '', 'Folg mir für mehr langsame Reisen', ''),
    ],
  },
  {
    id: 'unreal-places',
    niche: 'travel',
    format: 'list',
    tone: '#203448',
    coverArea: [0.06, 0.08, 0.88, 0.26],
    photos: photoFiles('travel-1', 'outdoor-1', 'mindful-2'),
    next: planned('places', 6),
    title: { en: 'Places that look unreal', de: 'Orte, die unwirklich aussehen' },
    caption: {
      en: 'Which one would you book first? #travelbucketlist #nature #hiddenplaces #wanderlust',
      de: 'Wohin würdest du zuerst? #reiseziele #natur #fernweh #bucketlist',
    },
    design: {
      all: {
        ...plain('title', { size: 72, weight: 700, lineHeight: 1.1, amount: 1.6 }),
        ...plain('body', { size: 48, weight: 600, amount: 1.6 }),
      },
      hook: hideBody(),
    },
    slides: [
      s('Places that look like another planet', '', 'Orte wie von einem anderen Planeten', ''),
      place(
        { align: 'left', x: 0.07, y: 0.6, width: 0.79 },
        ['Namib Desert, Namibia', 'Namib, Namibia'],
        ['Its dunes run right into the ocean.', 'Die Dünen reichen bis ans Meer.'],
      ),
      place(
        { align: 'center', x: 0.14, y: 0.1, width: 0.72 },
        ['Salar de Uyuni, Bolivia', 'Salar de Uyuni, Bolivien'],
        ['After the rain, the salt becomes a mirror.', 'Nach dem Regen wird das Salz zum Spiegel.'],
      ),
      place(
        { align: 'center', x: 0.14, y: 0.09, width: 0.72 },
        ['Zhangjiajie, China', 'Zhangjiajie, China'],
        ['Thousands of stone pillars in the mist.', 'Tausende Steinsäulen im Nebel.'],
        { ...SHADED, titleLookAmount: 2, bodyLookAmount: 2 },
      ),
      place(
        { align: 'left', x: 0.07, y: 0.64, width: 0.79 },
        ['Vatnajökull, Iceland', 'Vatnajökull, Island'],
        ['Its ice caves look different every winter.', 'Jeden Winter sehen die Eishöhlen anders aus.'],
      ),
      place(
        { align: 'left', x: 0.07, y: 0.09, width: 0.79 },
        ['Monument Valley, USA', 'Monument Valley, USA'],
        [
          'Navajo land. Wind and water left only the towers.',
          'Land der Navajo. Wind und Wasser formten die Türme.',
        ],
      ),
    ],
  },
]

export const HOME_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'dream-apartment',
    niche: 'home',
    format: 'big-words',
    tone: '#2e261f',
    coverArea: [0.06, 0.09, 0.88, 0.22],
    photos: photoFiles('home-1', 'evening-1', 'night-1'),
    next: planned('apartment', 7),
    title: { en: 'The apartment in my head', de: 'Die Wohnung in meinem Kopf' },
    caption: {
      en: 'I already know where the lamp goes. #dreamapartment #cozyhome #interior #homeinspo',
      de: 'Wo die Lampe steht, weiß ich schon. #traumwohnung #gemütlich #interior #wohnideen',
    },
    design: {
      all: { overlay: 'light', ...plain('title', { size: 68, weight: 600, amount: 2 }), ...hideBody() },
    },
    slides: [
      s('the apartment in my head', '', 'die wohnung in meinem kopf', ''),
      s('a chair that is only for reading', '', 'ein sessel nur zum lesen', '', null, titleAt(0.1)),
      s('a bath with its own window', '', 'eine wanne mit eigenem fenster', '', null, titleAt(0.46)),
      s(
        'a kitchen that gets the last sun',
        '',
        'eine küche, in die abends die sonne fällt',
        '',
        null,
        titleAt(0.09),
      ),
      s('a bed the laptop has never seen', '', 'ein bett, das keinen laptop kennt', '', null, titleAt(0.1)),
      s('a balcony for long phone calls', '', 'ein balkon für lange telefonate', '', null, titleAt(0.1)),
      s(
        'and a hallway that says: you’re home',
        '',
        'und ein flur, der sagt: da bist du ja',
        '',
        null,
        titleAt(0.1),
      ),
    ],
  },
  {
    id: 'which-one-nook',
    niche: 'home',
    format: 'compare',
    tone: '#cfc9c1',
    coverArea: [0.06, 0.08, 0.88, 0.24],
    photos: photoFiles('home-2b', 'home-1'),
    next: planned('nook', 6),
    title: { en: 'Pick your reading nook', de: 'Such dir eine Leseecke aus' },
    caption: {
      en: 'I need number five and a rainy Sunday. #readingnook #cozycorner #thisorthat #interior',
      de: 'Ich brauche Nummer fünf und einen Regensonntag. #leseecke #gemütlich #wohnen #lesen',
    },
    design: {
      all: {
        ...boxed('title', { size: 130, weight: 700 }),
        ...at('title', 0.35, 0.09, 0.3, 0.12),
        ...hideBody(),
      },
    },
    slides: [
      s('Which reading nook is yours?', '', 'Welche Leseecke ist deine?', '', null, {
        layers: [
          sticker('nook-red-circle', { x: 0.715, y: 0.27, w: 0.27, h: 0.57, rotation: -3, behind: true }),
        ],
      }),
      ...[1, 2, 3, 4, 5].map((number) => s(String(number), '', String(number), '')),
    ],
  },
]

export const FACT_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'science-cant-explain',
    niche: 'facts',
    format: 'list',
    tone: '#1b1b1d',
    coverArea: [0.08, 0.14, 0.84, 0.42],
    photos: photoFiles('night-1', 'selfgrowth-2', 'mindful-2'),
    next: planned('mystery', 7),
    title: { en: 'Things science can’t fully explain', de: 'Was die Forschung nicht ganz erklären kann' },
    caption: {
      en: 'Number two is still being filmed. #science #mystery #didyouknow #unexplained',
      de: 'Nummer zwei wird bis heute gefilmt. #wissenschaft #rätsel #wusstestdu #ungeklärt',
    },
    design: {
      all: {
        ...plain('title', { size: 84, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.12, 0.72, 0.08),
        ...plain('body', { size: 54, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.2, 0.72, 0.2),
      },
      hook: hideBody(),
    },
    slides: [
      s('6 things science can’t fully explain', '', '6 Dinge, die niemand ganz erklären kann', ''),
      s(
        '1. Dark matter',
        '“It holds galaxies together. Nobody has seen it.”',
        '1. Dunkle Materie',
        '„Hält Galaxien zusammen. Gesehen hat sie niemand.“',
      ),
      s(
        '2. Hessdalen lights',
        '“Lights over a valley in Norway. Still debated.”',
        '2. Hessdalen-Lichter',
        '„Lichter über Norwegen. Bis heute umstritten.“',
      ),
      s(
        '3. Nazca lines',
        '“Huge drawings in the desert. We can only guess why.”',
        '3. Nazca-Linien',
        '„Riesige Bilder im Sand. Wozu? Unklar.“',
      ),
      s(
        '4. Ball lightning',
        '“Seen for centuries. Hardly ever on camera.”',
        '4. Kugelblitze',
        '„Schon ewig gesehen, fast nie gefilmt.“',
      ),
      s(
        '5. Milky seas',
        '“Whole seas glow at night. What starts it is unclear.”',
        '5. Milchmeere',
        '„Ganze Meere leuchten nachts. Warum, ist unklar.“',
      ),
      s(
        '6. Time',
        '“It only runs forward. Physics debates why.”',
        '6. Zeit',
        '„Sie läuft nur vorwärts. Warum, ist noch offen.“',
      ),
    ],
  },
  {
    id: 'deepest-places',
    niche: 'facts',
    format: 'list',
    tone: '#0d2233',
    coverArea: [0.08, 0.36, 0.84, 0.42],
    photos: photoFiles('travel-1', 'mindful-2', 'evening-1'),
    next: planned('deep', 8),
    title: { en: 'How deep the ocean goes', de: 'Wie tief das Meer ist' },
    caption: {
      en: 'I stopped breathing at 3,800 meters. #ocean #deepsea #didyouknow #facts',
      de: 'Bei 3.800 Metern habe ich die Luft angehalten. #ozean #tiefsee #wusstestdu #fakten',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 100, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.09),
        ...plain('body', { size: 54, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.185, 0.72, 0.14),
      },
      hook: hideBody(),
    },
    slides: [
      s('How deep does the ocean go?', '', 'Wie tief ist das Meer?', ''),
      s('40 meters', 'Recreational divers turn around here.', '40 Meter', 'Hier kehren Hobbytaucher um.'),
      s('200 meters', 'Hardly any daylight left.', '200 Meter', 'Kaum noch Tageslicht.'),
      s(
        '1,000 meters',
        'Sperm whales hunt here in the dark.',
        '1.000 Meter',
        'Hier jagen Pottwale im Dunkeln.',
      ),
      s(
        '2,000 meters',
        'Many animals make their own light.',
        '2.000 Meter',
        'Viele Tiere machen ihr eigenes Licht.',
      ),
      s('3,800 meters', 'The Titanic lies this deep.', '3.800 Meter', 'So tief liegt die Titanic.', null, {
        layers: [sticker('deep-red-ellipse', { x: 0.22, y: 0.355, w: 0.28, h: 0.151 })],
      }),
      s(
        '5,000 meters',
        'The deepest hot springs on record.',
        '5.000 Meter',
        'Die tiefsten heißen Quellen, die wir kennen.',
      ),
      s(
        '10,900 meters',
        'The bottom. More people have been to space.',
        '10.900 Meter',
        'Der Grund. Im All waren mehr Menschen.',
      ),
    ],
  },
]
