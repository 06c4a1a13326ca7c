/*
 * Builds the slide templates of the fitness niche: numbered tips on photos, cheat sheets on a
 * coloured page and a pair of slides that compare two days. Each template puts its common look
 * under design.all, and its slides bring the texts in English and German. The cheat sheets pass
 * through a helper that adds a diagram to the text, and that helper depends on the body position
 * set in the template which uses it. Everything is computed once at load, and the exported list
 * holds finished data.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  hideBody,
  photoFiles,
  plain,
  planned,
  SHADED,
  s,
  sticker,
  type,
} from '../template-blocks.ts'

/** One page of the cheat sheets: a heading, a short list and the diagram that belongs to it. */
function cheatSheet(diagram: string, ...texts: [string, string, string, string]) {
  // The four texts go on to s unchanged: English heading, English list, German heading, German
  // list. The tuple type makes a missing one a compile error. One picture serves both languages,
  // and its name gets a prefix, so 'rest-timer' asks for 'cheat-rest-timer'. The height in
  // stickerDesign makes room for the diagram: the template starts the body at 0.2, and 0.2 + 0.36
  // = 0.56 stays above the picture at 0.63, whereas the template's own height of 0.67 would reach
  // 0.87 and run into it. Moving the body in the template means working out this height again.
  return s(...texts, null, {
    stickerDesign: { bodyHeight: 0.36 },
    layers: [sticker(`cheat-${diagram}`, { x: 0.08, y: 0.63, w: 0.84, h: 0.3 })],
  })
}

/**
 * In the photo templates the number given to planned equals the number of slides: 6, 5 and 2. The
 * cheat sheets give 1 for nine slides, since their pages set imagePlacement to none and the hook
 * alone sets it back to full. The second template has no hook entry because its first slide has a
 * body line too, while the first hides the body there. {brand} in the texts is a placeholder that
 * has to stay as written in both languages. The two slides comparing days share one title box and
 * break into three lines each, so their texts line up when swiping.
 */
export const FITNESS_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'gym-growth-tips',
    niche: 'fitness',
    format: 'list',
    tone: '#1c3ceb',
    coverArea: [0.06, 0.08, 0.88, 0.2],
    photos: photoFiles('fitness-1', 'food-1', 'fitness-2', 'food-2'),
    next: planned('gymtips', 6),
    title: { en: 'Five gym tips that stuck', de: 'Fünf Gym-Tipps, die geblieben sind' },
    caption: {
      en: 'Save this for your next gym day. #gymtips #strengthtraining #progress #fitness',
      de: 'Speicher dir das für dein nächstes Training. #gymtipps #krafttraining #fortschritt #fitness',
    },
    design: {
      all: {
        ...plain('title', { size: 80, weight: 700, lineHeight: 1.1 }),
        ...at('title', 0.14, 0.09, 0.72, 0.07),
        ...boxed('body', { size: 46, box: '#e4ff1a' }),
        ...at('body', 0.14, 0.17, 0.72, 0.1),
      },
      hook: hideBody(),
    },
    slides: [
      s('5 things that made me stronger', '', '5 Dinge, die mich stärker machen', ''),
      s(
        '1. Train on the boring days too',
        'Ten minutes still count.',
        '1. Trainiere auch ohne Lust',
        'Schon zehn Minuten zählen.',
      ),
      s(
        '2. Add the smallest plate first',
        'Small jumps add up. Big ones stall.',
        '2. Erst die kleinste Scheibe',
        'Kleine Sprünge summieren sich.',
      ),
      s(
        '3. Write every set down',
        'I log mine in {brand}.',
        '3. Schreib jeden Satz auf',
        'Dafür nehme ich {brand}.',
      ),
      s(
        '4. Rest like you mean it',
        'You grow between the workouts.',
        '4. Nimm die Pause ernst',
        'Du wächst zwischen den Trainings.',
      ),
      s(
        '5. Keep one plan for twelve weeks',
        'Then change one thing.',
        '5. Bleib zwölf Wochen bei einem Plan',
        'Dann ändere eine Sache.',
      ),
    ],
  },
  {
    id: 'flat-stomach-habits',
    niche: 'fitness',
    format: 'list',
    tone: '#1c1a19',
    coverArea: [0.24, 0.2, 0.5, 0.44],
    photos: photoFiles('fitness-1', 'fitness-2', 'food-1', 'app-1'),
    next: planned('core', 5),
    title: { en: 'Habits for a flatter stomach', de: 'Gewohnheiten für einen flacheren Bauch' },
    caption: {
      en: 'Start with the easiest one. #corestrength #healthyhabits #fitness #wellness',
      de: 'Fang mit der leichtesten an. #bauchtraining #gesundegewohnheiten #fitness #wohlbefinden',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 76, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.07),
        ...plain('body', { size: 48, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.165, 0.72, 0.1),
      },
    },
    slides: [
      s(
        '4 habits for a flatter stomach',
        'without a single crunch',
        '4 Wege zum flachen Bauch',
        'ganz ohne Crunches',
      ),
      s(
        '1. Train your whole core',
        'Planks work the deep muscles.\nStart with 20 seconds.',
        '1. Trainiere die ganze Mitte',
        'Planks treffen die tiefen Muskeln.\nFang mit 20 Sekunden an.',
      ),
      s(
        '2. Choose still water',
        'Fizzy drinks can bloat you.\nKeep a glass on your desk.',
        '2. Lieber ohne Kohlensäure',
        'Sprudel kann dich aufblähen.\nStell ein Glas auf den Tisch.',
      ),
      s(
        '3. Move every day',
        'Ten minutes are a start.\nHang the rope by the door.',
        '3. Beweg dich jeden Tag',
        'Zehn Minuten sind ein Anfang.\nHäng das Seil an die Tür.',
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
    tone: '#fbc3d1',
    coverArea: [0.08, 0.1, 0.78, 0.38],
    photos: photoFiles('fitness-1'),
    next: planned('cheat', 1),
    title: { en: 'Gym cheat sheets', de: 'Spickzettel fürs Gym' },
    caption: {
      en: 'Save them, then look smart at the leg press. #gymgirl #cheatsheet #workouttips #legday',
      de: 'Speichern und an der Beinpresse schlau aussehen. #gymgirl #spickzettel #trainingstipps #beintraining',
    },
    design: {
      all: {
        background: '#fbc3d1',
        imagePlacement: 'none',
        ...type('title', {
          font: 'playfair-display',
          weight: 600,
          size: 76,
          color: '#5b2735',
          lineHeight: 1.2,
          align: 'left',
        }),
        ...at('title', 0.08, 0.08, 0.84, 0.14),
        ...type('body', { weight: 500, size: 46, color: '#3b1a24', lineHeight: 1.42, align: 'left' }),
        ...at('body', 0.08, 0.2, 0.84, 0.67),
      },
      hook: {
        imagePlacement: 'full',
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
    tone: '#fec20f',
    coverArea: [0.07, 0.12, 0.52, 0.5],
    photos: photoFiles('fitness-1', 'fitness-2'),
    next: planned('beforeafter', 2),
    title: { en: 'Day one vs. day one hundred', de: 'Tag eins und Tag hundert' },
    caption: {
      en: 'Same corner, same ten minutes. #dayone #progress #homeworkout #consistency',
      de: 'Dieselbe Ecke, dieselben zehn Minuten. #tageins #fortschritt #training #dranbleiben',
    },
    design: {
      all: {
        ...type('title', { size: 100, weight: 700, color: '#1a1a1a', lineHeight: 1.08, align: 'left' }),
        ...at('title', 0.07, 0.12, 0.6, 0.4),
        ...hideBody(),
      },
    },
    slides: [
      s('Day 1.\nTen minutes\nfelt long.', '', 'Tag 1.\nZehn Minuten\nwaren lang.', ''),
      s('Day 100.\nTen minutes\nfeel too short.', '', 'Tag 100.\nZehn Minuten\nsind zu kurz.', ''),
    ],
  },
]
