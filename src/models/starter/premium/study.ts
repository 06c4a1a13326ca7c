/*
 * Declares three photo slideshows in English and German as plain data, with two helpers that build
 * recurring kinds of slide. In each entry design.all holds the look its slides share, design.hook
 * adjusts the first slide, and a slide's own design wins over both when premiumSlideDesign merges
 * them. The first two templates pair each text with a photo by slide position, while the collage
 * turns the slide image off and brings its photos as layers. Reordering slides therefore changes
 * which photo goes with which text, and the numbers written into the titles must be kept in step
 * by hand.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import { at, boxed, hideBody, photoCell, photoFiles, plain, planned, SHADED, s } from '../template-blocks.ts'

/** A reset and how to do it, with the pair of boxes at a height where the photo has room. */
function reset(y: number, ...texts: [string, string, string, string]) {
  // The body starts 0.082 below the title's top, as in the template's shared design, because the
  // textScale of 1.6 enlarges both boxes afterwards. The title's 0.045 becomes 0.072, so with the
  // 0.005 gap that scaledDesign wants it needs y + 0.077, just short of the body. A tighter
  // distance would make scaledDesign push the body down. At y = 0.5 the scaled body runs from
  // 0.582 to 0.902, within the 0.95 limit.
  return s(...texts, null, {
    design: { ...at('title', 0.1, y, 0.8, 0.045), ...at('body', 0.1, y + 0.082, 0.8, 0.2) },
  })
}

/** Four photos in two rows, with the name of a method across them. */
function collage(slideIndex: number, en: string, de: string) {
  // Top left corners as fractions of the slide, row by row. With cells of 0.5 by 0.5 they meet in
  // the middle and leave no gap, so corners and cell size have to change together.
  const corners = [
    [0, 0],
    [0.5, 0],
    [0, 0.5],
    [0.5, 0.5],
  ] as const
  // Slide 0 asks for photos 0 to 3 and slide 4 for 16 to 19, which uses up the 20 planned ones.
  // While the four files in photos are shown instead, photoAt wraps the position, so 16 comes back
  // to 0 and each slide repeats the same four.
  const layers = corners.map(([x, y], cell) => photoCell(4 * slideIndex + cell, { x, y, w: 0.5, h: 0.5 }))
  // Both bodies stay empty because the template hides them; the whole message, line breaks
  // included, is the title.
  return s(en, '', de, '', null, { layers })
}

/**
 * The number given to planned matches what the slides use: 8 and 7 at one photo per slide, 20 for
 * five collages of four. Adding or removing a slide means changing that number, any count in the
 * hook's texts and, in the collage, the slideIndex arguments.
 */
export const STUDY_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'frozen-day-resets',
    niche: 'study',
    format: 'list',
    tone: '#22201e',
    coverArea: [0.06, 0.08, 0.88, 0.26],
    textScale: 1.6,
    photos: photoFiles('outdoor-1', 'travel-1', 'food-2', 'evening-1'),
    next: planned('freeze', 8),
    title: { en: 'Resets for a frozen day', de: 'Neustarts für eingefrorene Tage' },
    caption: {
      en: 'Pick one. Just one. #procrastination #focus #studymotivation #reset',
      de: 'Nimm eins. Nur eins. #aufschieben #fokus #lernmotivation #neustart',
    },
    design: {
      all: {
        ...boxed('title', { size: 34, weight: 500, box: '#000000', color: '#ffffff' }),
        ...at('title', 0.1, 0.17, 0.8, 0.045),
        ...boxed('body', { size: 32, weight: 500, box: '#000000', color: '#ffffff' }),
        ...at('body', 0.1, 0.252, 0.8, 0.2),
      },
      hook: {
        titleFontWeight: 700,
        bodyFontSize: 30,
      },
    },
    slides: [
      s(
        '7 resets for a frozen day',
        'when you can’t start anything',
        '7 Neustarts für eingefrorene Tage',
        'wenn du nicht in Gang kommst',
      ),
      s(
        '1. Daylight first',
        'Five minutes outside or at the window.',
        '1. Erst mal Tageslicht',
        'Fünf Minuten raus oder ans Fenster.',
      ),
      reset(
        0.3,
        '2. Make something hot',
        'While it brews, do nothing else.',
        '2. Mach dir was Heißes',
        'Solange es zieht, tust du nichts.',
      ),
      reset(
        0.3,
        '3. Pick the smallest task',
        'So small that it feels silly.',
        '3. Nimm die kleinste Aufgabe',
        'So klein, dass es albern wirkt.',
      ),
      reset(
        0.3,
        '4. Walk around the block',
        'No headphones. Then back to the desk.',
        '4. Einmal um den Block',
        'Ohne Kopfhörer.\nDann wieder hinsetzen.',
      ),
      reset(
        0.45,
        '5. Write one bad sentence',
        'That breaks the ice. You can fix it later.',
        '5. Schreib einen schlechten Satz',
        'Das bricht das Eis. Besser wird er später.',
      ),
      reset(
        0.3,
        '6. Clear one surface',
        'The desk. Not the whole house.',
        '6. Räum eine Fläche frei',
        'Den Schreibtisch. Nicht die Wohnung.',
      ),
      reset(
        0.5,
        '7. Let it thaw',
        'Some days start at four. They still count.',
        '7. Lass es tauen',
        'Manche Tage beginnen um vier. Sie zählen auch.',
      ),
    ],
  },
  {
    id: 'sharper-hobbies',
    niche: 'study',
    format: 'list',
    tone: '#2450c4',
    coverArea: [0.06, 0.08, 0.88, 0.24],
    photos: photoFiles('study-2', 'selfgrowth-2', 'night-1', 'study-1'),
    next: planned('hobbies', 7),
    title: { en: 'Hobbies that make you sharper', de: 'Hobbys, die den Kopf schärfen' },
    caption: {
      en: 'Which one have you always wanted to try? #hobbies #offline #learnsomethingnew #focus',
      de: 'Welches wolltest du schon immer probieren? #hobbys #offline #neueslernen #fokus',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 84, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.08),
        ...plain('body', { size: 50, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.17, 0.72, 0.1),
      },
      hook: { overlay: 'none', ...hideBody() },
    },
    slides: [
      s('6 hobbies that make you sharper', '', '6 Hobbys, die den Kopf schärfen', ''),
      s('1. Piano', 'Two hands, two jobs, one song.', '1. Klavier', 'Jede Hand ihr Job, zusammen ein Lied.'),
      s(
        '2. Painting',
        'You start to see colors in shadows.',
        '2. Malen',
        'Du siehst auf einmal Farben im Schatten.',
      ),
      s(
        '3. Pottery',
        'Nobody scrolls with clay on their hands.',
        '3. Töpfern',
        'Mit Ton an den Händen scrollt niemand.',
      ),
      s('4. Film photography', '36 shots. Make them count.', '4. Analoge Fotos', '36 Bilder. Jedes zählt.'),
      s('5. Plants', 'Patience, with a watering can.', '5. Pflanzen', 'Geduld mit Gießkanne.'),
      s('6. Drawing', 'Ten minutes of really looking.', '6. Zeichnen', 'Zehn Minuten wirklich hinsehen.'),
    ],
  },
  {
    id: 'study-methods-collage',
    niche: 'study',
    format: 'list',
    tone: '#ffffff',
    coverArea: [0.1, 0.34, 0.8, 0.32],
    photos: photoFiles('study-1', 'study-2', 'night-1', 'selfgrowth-2'),
    next: planned('collage', 20),
    title: { en: 'Study methods for every problem', de: 'Lernmethoden für jedes Problem' },
    caption: {
      en: 'Match the method to the problem. #studymethods #studytips #activerecall #exams',
      de: 'Zu jedem Problem die Methode. #lernmethoden #lerntipps #lernen #prüfungen',
    },
    design: {
      all: {
        background: '#ffffff',
        imagePlacement: 'none',
        ...boxed('title', { size: 68, weight: 700 }),
        ...at('title', 0.14, 0.4, 0.72, 0.2),
        ...hideBody(),
      },
    },
    slides: [
      collage(0, 'How to study what won’t stick', 'Was hilft, wenn nichts sitzt?'),
      collage(1, 'Teach it out loud\nfor\nreally getting it', 'Laut erklären\nfür\nechtes Verstehen'),
      collage(2, 'Question cards\nfor\nremembering it', 'Karteikarten\nfür\nWissen, das bleibt'),
      collage(
        3,
        '25 minutes on, 5 off\nfor\ngetting started',
        '25 Minuten, 5 Pause\nfür\neinen leichten Start',
      ),
      collage(4, 'Mind maps\nfor\nthe big picture', 'Mindmaps\nfür\nden Überblick'),
    ],
  },
]
