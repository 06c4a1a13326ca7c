import type { PremiumTemplate } from '../starter-types.ts'
import { at, classic, hideBody, photoFiles, plain, planned, s, sticker, type } from '../template-blocks.ts'

/** One page of the cheat sheets: a heading, a short list and the diagram that belongs to it. */
function cheatSheet(diagram: string, ...texts: [string, string, string, string]) {
  return s(...texts, null, {
    stickerDesign: { bodyHeight: 0.36 },
    layers: [sticker(`cheat-${diagram}`, { x: 0.08, y: 0.63, w: 0.84, h: 0.3 })],
  })
}

export const FITNESS_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'gym-growth-tips',
    niche: 'fitness',
    format: 'list',
    tone: '#1f1d1b',
    photos: photoFiles('fitness-1', 'food-1', 'fitness-2', 'food-2'),
    next: planned('gymtips', 6),
    title: { en: 'Five gym tips that stuck', de: 'Fünf Gym-Tipps, die geblieben sind' },
    caption: {
      en: 'Save this for your next gym day. #gymtips #strengthtraining #progress #fitness',
      de: 'Speicher dir das für dein nächstes Training. #gymtipps #krafttraining #fortschritt #fitness',
    },
    design: {
      all: {
        ...classic('title', { size: 56, weight: 600 }),
        ...at('title', 0.07, 0.46, 0.86, 0.16),
        ...plain('body', { size: 36 }),
        ...at('body', 0.1, 0.7, 0.8, 0.1),
      },
      hook: { ...at('title', 0.05, 0.68, 0.9, 0.16), titleFontSize: 68 },
    },
    slides: [
      s('5 things that made me stronger', '', '5 Dinge, die mich stärker machen', ''),
      s(
        '1. Train on the boring days too',
        'Ten minutes still count.',
        '1. Trainiere auch ohne Lust',
        'Schon zehn Minuten zählen.',
        null,
        { design: { ...at('title', 0.1, 0.14, 0.8, 0.12), bodyY: 0.27 } },
      ),
      s(
        '2. Add the smallest plate first',
        'Small jumps add up. Big ones stall.',
        '2. Erst die kleinste Scheibe',
        'Kleine Sprünge summieren sich.',
        null,
        {
          design: {
            ...at('title', 0.1, 0.14, 0.8, 0.12),
            bodyTextLook: 'tiktok-bar',
            bodyBoxColor: '#000000',
            bodyFontSize: 36,
            ...at('body', 0.03, 0.3, 0.94, 0.1),
          },
        },
      ),
      s(
        '3. Write every set down',
        'I log mine in {brand}.',
        '3. Schreib jeden Satz auf',
        'Dafür nehme ich {brand}.',
        null,
        {
          design: {
            ...at('title', 0.14, 0.14, 0.72, 0.08),
            ...at('body', 0.14, 0.235, 0.72, 0.06),
            bodyFontSize: 40,
          },
        },
      ),
      s(
        '4. Rest like you mean it',
        'You grow between the workouts.',
        '4. Nimm die Pause ernst',
        'Du wächst zwischen den Trainings.',
        null,
        { design: { ...at('title', 0.1, 0.16, 0.8, 0.07), bodyY: 0.25 } },
      ),
      s(
        '5. Keep one plan for twelve weeks',
        'Then change one thing.',
        '5. Bleib zwölf Wochen bei einem Plan',
        'Dann ändere eine Sache.',
        null,
        { design: { ...at('title', 0.1, 0.16, 0.8, 0.12), titleFontSize: 48, bodyY: 0.28 } },
      ),
    ],
  },
  {
    id: 'flat-stomach-habits',
    niche: 'fitness',
    format: 'list',
    tone: '#1c1a19',
    textScale: 1.25,
    photos: photoFiles('fitness-1', 'fitness-2', 'food-1', 'app-1'),
    next: planned('core', 5),
    title: { en: 'Habits for a flatter stomach', de: 'Gewohnheiten für einen flacheren Bauch' },
    caption: {
      en: 'Start with the easiest one. #corestrength #healthyhabits #fitness #wellness',
      de: 'Fang mit der leichtesten an. #bauchtraining #gesundegewohnheiten #fitness #wohlbefinden',
    },
    design: {
      all: {
        ...plain('title', { size: 42, weight: 600 }),
        ...at('title', 0.1, 0.1, 0.8, 0.05),
        ...plain('body', { size: 30 }),
        ...at('body', 0.1, 0.175, 0.8, 0.14),
      },
      hook: {
        ...at('title', 0.14, 0.42, 0.72, 0.1),
        titleFontSize: 50,
        ...at('body', 0.2, 0.58, 0.6, 0.05),
        bodyFontSize: 30,
      },
    },
    slides: [
      s(
        '4 habits for a flatter stomach',
        'without a single crunch',
        '4 Gewohnheiten für einen flacheren Bauch',
        'ganz ohne Crunches',
      ),
      s(
        '1. Train your whole core',
        'Planks work the deep muscles.\n\nStart with 20 seconds.',
        '1. Trainiere die ganze Mitte',
        'Planks treffen die tiefen Muskeln.\n\nFang mit 20 Sekunden an.',
      ),
      s(
        '2. Choose still water',
        'Fizzy drinks can bloat you.\n\nKeep a glass on your desk.',
        '2. Lieber ohne Kohlensäure',
        'Sprudel kann dich aufblähen.\n\nStell ein Glas auf den Tisch.',
      ),
      s(
        '3. Move every day',
        'Ten minutes are a start.\n\nHang the rope by the door.',
        '3. Beweg dich jeden Tag',
        'Zehn Minuten sind ein Anfang.\n\nHäng das Seil an die Tür.',
      ),
      s(
        '4. Make it a streak',
        'Two weeks of ticks in {brand} are hard to break.',
        '4. Mach eine Serie daraus',
        'Jeden Tag ein Häkchen.\nDas Zählen übernimmt {brand}.',
      ),
    ],
  },
  {
    id: 'gym-cheat-sheets',
    niche: 'fitness',
    format: 'notes',
    tone: '#f6d7de',
    textScale: 1,
    photos: photoFiles('fitness-1'),
    next: planned('cheat', 1),
    title: { en: 'Gym cheat sheets', de: 'Spickzettel fürs Gym' },
    caption: {
      en: 'Save them, then look smart at the leg press. #gymgirl #cheatsheet #workouttips #legday',
      de: 'Speichern und an der Beinpresse schlau aussehen. #gymgirl #spickzettel #trainingstipps #beintraining',
    },
    design: {
      all: {
        background: '#f6d7de',
        imagePlacement: 'none',
        ...type('title', {
          font: 'playfair-display',
          weight: 600,
          size: 64,
          color: '#5b2735',
          lineHeight: 1.2,
          align: 'left',
        }),
        ...at('title', 0.08, 0.08, 0.84, 0.14),
        ...type('body', { weight: 400, size: 40, color: '#3b2a2e', lineHeight: 1.6, align: 'left' }),
        ...at('body', 0.08, 0.25, 0.84, 0.67),
      },
      hook: {
        imagePlacement: 'full',
        titleFontSize: 92,
        ...at('title', 0.08, 0.17, 0.78, 0.3),
        ...hideBody(),
      },
    },
    slides: [
      s('Gym cheat sheets for day one', '', 'Gym-Spickzettel für Tag eins', ''),
      cheatSheet(
        'leg-press-feet',
        'Leg press: your feet',
        'High: glutes, hamstrings\nLow: quads\nWide: inner thighs\nNarrow: outer quads\n\nHeels stay down.',
        'Beinpresse: die Füße',
        'Hoch: Po, Beinrückseite\nTief: Oberschenkel vorn\nBreit: Innenseite\nEng: Außenseite\n\nDie Fersen bleiben unten.',
      ),
      cheatSheet(
        'calorie-balance',
        'Calorie balance',
        'Eat more than you burn: gain\nEat less: lose\nEat the same: hold\n\nCount the week, not the day.',
        'Kalorienbilanz',
        'Mehr essen: zunehmen\nWeniger essen: abnehmen\nGleich viel: Gewicht halten\n\nEs zählt die Woche, nicht der Tag.',
      ),
      cheatSheet(
        'back-muscle-map',
        'Back day map',
        'Upper back: rows\nLats: pull-ups, pulldowns\nLower back: deadlifts\n\nPull with your elbows.',
        'Übungen für den Rücken',
        'Oben: Rudern\nLat: Klimmzüge, Latzug\nUnten: Kreuzheben\n\nZieh mit den Ellenbogen.',
      ),
      cheatSheet(
        'protein-portions',
        'Protein by eye',
        '3 eggs\n100 g cooked chicken\n120 g fish fillet\n150 g thick yoghurt\n\nOne of these at every meal.',
        'Eiweiß nach Augenmaß',
        '3 Eier\n100 g gegartes Hähnchen\n120 g Fischfilet\n150 g dicker Joghurt\n\nEins davon zu jeder Mahlzeit.',
      ),
      cheatSheet(
        'glute-map',
        'Glute day map',
        'Top: side steps\nMiddle: hip thrusts\nBelow: Romanian deadlifts\n\nHold for a second at the top.',
        'Übungen für den Po',
        'Oben: Seitschritte mit Band\nMitte: Hip Thrusts\nUnten: rumänisches Kreuzheben\n\nOben eine Sekunde halten.',
      ),
      cheatSheet(
        'rest-timer',
        'How long to rest',
        'Light weights: 1 minute\nMedium: 90 seconds\nHeavy: 3 minutes\n\nSet a timer. Scrolling takes longer.',
        'Wie lange Pause?',
        'Leichtes Gewicht: 1 Minute\nMittel: 90 Sekunden\nSchwer: 3 Minuten\n\nMit Timer. Scrollen dauert länger.',
      ),
      cheatSheet(
        'week-split',
        'One good week',
        '1 + 4: upper body\n2 + 5: legs\n6: cardio\n3 + 7: rest\n\nMissed one? Just carry on.',
        'Eine gute Woche',
        '1 + 4: Oberkörper\n2 + 5: Beine\n6: Ausdauer\n3 + 7: Pause\n\nEinen verpasst? Einfach weiter.',
      ),
      cheatSheet(
        'warmup-sequence',
        'Five-minute warm-up',
        '1. Run on the spot\n2. Band pull-aparts\n3. Slow squats\n4. Lunge and reach\n\nOne minute each, one to breathe.',
        'Fünf Minuten Aufwärmen',
        '1. Auf der Stelle laufen\n2. Band auseinanderziehen\n3. Langsame Kniebeugen\n4. Ausfallschritt, Arme hoch\n\nJe eine Minute, eine zum Atmen.',
      ),
    ],
  },
  {
    id: 'day-one-vs',
    niche: 'fitness',
    format: 'before-after',
    tone: '#d8d2ca',
    photos: photoFiles('fitness-1', 'fitness-2'),
    next: planned('beforeafter', 2),
    title: { en: 'Day one vs. day one hundred', de: 'Tag eins und Tag hundert' },
    caption: {
      en: 'Same corner, same ten minutes. #dayone #progress #homeworkout #consistency',
      de: 'Dieselbe Ecke, dieselben zehn Minuten. #tageins #fortschritt #training #dranbleiben',
    },
    design: {
      all: {
        ...type('title', { size: 58, color: '#1a1a1a', lineHeight: 1.2, align: 'left' }),
        ...at('title', 0.08, 0.14, 0.7, 0.16),
        ...hideBody(),
      },
    },
    slides: [
      s('Day 1.\nTen minutes\nfelt long.', '', 'Tag 1.\nZehn Minuten\nwaren lang.', ''),
      s('Day 100.\nTen minutes\nfeel too short.', '', 'Tag 100.\nZehn Minuten\nsind zu kurz.', '', null, {
        design: at('title', 0.18, 0.2, 0.64, 0.16),
      }),
    ],
  },
]
