/*
 * Holds five slide sets as data, with English and German copy together, and exports them as one
 * read-only list. The block helpers run while the module loads, so an entry is finished before an
 * importer sees it. Within an entry, `design.all` sets the shared look, `design.hook` adjusts it
 * for the opening, and a slide's own `design` covers its exceptions. Spread order matters, since a
 * later key replaces an earlier one. The note set maps language pairs to slides and picks a tilt
 * by position: the third pair, index 2, gets -1, so a fourth pair needs a fourth angle.
 */
import type { PremiumTemplate, StarterDesign } from '../starter-types.ts'
import { at, hideBody, photoFiles, plain, planned, SHADED, s, sticker, type } from '../template-blocks.ts'

/** White letters get lost in white fog. */
const INK_IN_FOG: StarterDesign = {
  titleTextLook: 'none',
  titleColor: '#17232d',
  bodyTextLook: 'none',
  bodyColor: '#17232d',
  overlay: 'none',
}

/**
 * Overrides two title settings and nothing else, so a slide that uses it keeps the font, size,
 * position and hidden body of its set. `titleShadow: false` is needed because `learned-too-late`
 * turns the shadow on for the whole set; with the dark blue alone, the shadow would stay on behind
 * dark letters. Slides 1, 4, 7 and 12 of that set use it. INK_IN_FOG also sets the body colour,
 * the text looks and the overlay, so the two are not interchangeable: in `signs-slow-down` the
 * body is visible and the overlay starts as `light`.
 */
const DARK_ON_SKY: StarterDesign = { titleColor: '#1c2b45', titleShadow: false }

/** Mindset and wellness. */
export const MINDSET_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'learned-too-late',
    niche: 'mindset',
    format: 'lessons',
    tone: '#23408f',
    coverArea: [0.08, 0.09, 0.84, 0.26],
    photos: photoFiles('mindful-2', 'travel-1', 'selfgrowth-1', 'outdoor-1'),
    next: planned('late', 12),
    title: { en: 'Things I learned too late', de: 'Was ich zu spät gelernt habe' },
    caption: {
      en: 'The lit window made me pick up the phone. #lifelessons #growth #slowliving #selfreflection #quotes',
      de: 'Beim hellen Fenster habe ich zum Telefon gegriffen. #lebensweisheit #wachstum #slowliving #selbstreflexion #zitate',
    },
    design: {
      all: {
        ...type('title', { font: 'libre-baskerville', weight: 400, size: 64, lineHeight: 1.28 }),
        titleShadow: true,
        ...at('title', 0.14, 0.1, 0.72, 0.2),
        ...hideBody(),
      },
    },
    slides: [
      s('Things I learned too late', '', 'Was ich zu spät gelernt habe', '', null, { design: DARK_ON_SKY }),
      s(
        'Not every silence needs an answer from me.',
        '',
        'Nicht jede Stille braucht eine Antwort von mir.',
        '',
      ),
      s(
        'Nobody watched me that closely. They all had their own weather.',
        '',
        'So genau sah niemand hin. Alle hatten ihr eigenes Wetter.',
        '',
      ),
      s('A bare season is not a dead one.', '', 'Kahl heißt nicht tot. Kahl heißt Winter.', '', null, {
        design: DARK_ON_SKY,
      }),
      s(
        'Visit the people you love while the chair is still taken.',
        '',
        'Besuch die Menschen, die du liebst, solange der Stuhl besetzt ist.',
        '',
      ),
      s(
        'Getting lost taught me more than any plan did.',
        '',
        'Verlaufen hat mir mehr beigebracht als jeder Plan.',
        '',
        null,
        { design: at('title', 0.14, 0.66, 0.72, 0.18) },
      ),
      s(
        'Small steps look like nothing until you turn around.',
        '',
        'Kleine Schritte sehen nach nichts aus, bis du dich umdrehst.',
        '',
        null,
        { design: DARK_ON_SKY },
      ),
      s(
        'Calm is not boring. Calm was what I was looking for.',
        '',
        'Ruhe ist nicht langweilig. Sie hat mir gefehlt.',
        '',
      ),
      s('A slow morning is not a wasted one.', '', 'Ein langsamer Morgen ist kein verlorener.', ''),
      s(
        'You only ever need to see the next few meters.',
        '',
        'Du musst nur die nächsten Meter sehen.',
        '',
        null,
        { design: { background: '#06140c', overlay: 'medium' } },
      ),
      s('Some things stand because they bend.', '', 'Manches bleibt stehen, weil es sich biegt.', ''),
      s(
        'It was never too late.\nI only thought so.',
        '',
        'Es war nie zu spät. Ich dachte das nur.',
        '',
        null,
        {
          design: DARK_ON_SKY,
        },
      ),
    ],
  },
  {
    id: 'not-the-goal',
    niche: 'mindset',
    format: 'compare',
    tone: '#3052d6',
    coverArea: [0.07, 0.1, 0.86, 0.4],
    photos: photoFiles('home-1', 'evening-1'),
    next: planned('goal', 2),
    title: { en: 'What the goal really was', de: 'Worum es eigentlich ging' },
    caption: {
      en: 'What do you want time for? #enough #slowliving #goals #mindset',
      de: 'Wofür hättest du gern Zeit? #genug #slowliving #ziele #mindset',
    },
    design: {
      all: {
        ...plain('title', { size: 100, weight: 600, amount: 2 }),
        ...at('title', 0.08, 0.1, 0.84, 0.2),
        ...hideBody(),
      },
    },
    slides: [
      s('This was never the goal.', '', 'Das hier war nie das Ziel.', ''),
      s('Having time for this was.', '', 'Zeit für das hier schon.', '', null, { design: SHADED }),
    ],
  },
  {
    id: 'discipline-rules',
    niche: 'mindset',
    format: 'list',
    tone: '#d22f37',
    coverArea: [0.06, 0.08, 0.88, 0.28],
    photos: photoFiles('home-1', 'home-2b', 'selfgrowth-2'),
    next: planned('rules', 8),
    title: { en: 'Rules for days without motivation', de: 'Regeln für Tage ohne Motivation' },
    caption: {
      en: 'Number seven is the one that saved me. #discipline #habits #motivation #selfimprovement',
      de: 'Nummer sieben hat mich gerettet. #disziplin #gewohnheiten #motivation #selbstentwicklung',
    },
    design: {
      all: {
        ...plain('title', { font: 'oswald', size: 88, lineHeight: 1.1, upper: true, amount: 2 }),
        ...at('title', 0.1, 0.09, 0.8, 0.08),
        ...plain('body', { size: 46, weight: 600, amount: 2 }),
        ...at('body', 0.1, 0.175, 0.8, 0.12),
      },
      hook: {
        ...plain('title', { size: 50, weight: 700 }),
        titleTextTransform: 'none',
        ...hideBody(),
      },
    },
    slides: [
      s('7 rules for days without motivation', '', '7 Regeln für Tage ohne Motivation', ''),
      s(
        '1. Shoes by the door',
        'Put them out tonight.\nTomorrow you only have to step in.',
        '1. Schuhe an die Tür',
        'Stell sie heute Abend hin.\nMorgen musst du nur noch rein.',
      ),
      s(
        '2. Water before coffee',
        'One full glass, then the kettle.\nYou wake up while it boils.',
        '2. Wasser vor Kaffee',
        'Ein volles Glas, dann der Kaffee.\nSo wirst du nebenbei wach.',
      ),
      s(
        '3. One alarm, every day',
        'Sundays too.\nYour body learns it fast.',
        '3. Wecker auch sonntags',
        'Jeden Tag dieselbe Zeit.\nDein Körper merkt sich das.',
      ),
      s(
        '4. Clear the desk at night',
        'Laptop shut, lamp off.\nYou start without yesterday.',
        '4. Abends aufräumen',
        'Laptop zu, Lampe aus.\nDu beginnst ohne gestern.',
      ),
      s(
        '5. Take the stairs',
        'Every time.\nSmall yeses make big ones easier.',
        '5. Nimm die Treppe',
        'Jedes Mal.\nKleine Siege machen große leichter.',
      ),
      s(
        '6. Never miss twice',
        'One skipped day is a break.\nTwo are a new habit.',
        '6. Nie zweimal auslassen',
        'Ein Tag ist eine Pause.\nZwei sind eine neue Gewohnheit.',
      ),
      s(
        '7. One box stays open',
        'Five out of six is a good day.\nPerfect lists get thrown away.',
        '7. Ein Feld darf leer sein',
        'Fünf von sechs ist ein guter Tag.\nPerfekte Listen landen im Müll.',
      ),
    ],
  },
  {
    id: 'signs-slow-down',
    niche: 'wellness',
    format: 'list',
    tone: '#8e9aa8',
    coverArea: [0.06, 0.09, 0.88, 0.36],
    photos: photoFiles('mindful-2', 'selfgrowth-1'),
    next: planned('slowdown', 6),
    title: { en: 'Signs you should slow down', de: 'Zeichen, dass du Ruhe brauchst' },
    caption: {
      en: 'Which one was you this week? #slowdown #burnoutprevention #selfcare #wellbeing',
      de: 'Welches davon kennst du gerade? #langsamer #burnoutprävention #selbstfürsorge #wohlbefinden',
    },
    design: {
      all: {
        background: '#18232e',
        overlay: 'light',
        ...plain('title', { size: 76, weight: 700, amount: 2 }),
        ...at('title', 0.14, 0.14, 0.72, 0.07),
        ...plain('body', { size: 52, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.22, 0.72, 0.07),
      },
      hook: {
        ...INK_IN_FOG,
      },
    },
    slides: [
      s(
        'Signs you should slow down',
        'and what helps today',
        'Zeichen, dass du Ruhe brauchst',
        'und was heute hilft',
      ),
      s(
        'You sleep and still wake up tired.',
        'Leave one thing undone tonight.',
        'Du schläfst und bist trotzdem müde.',
        'Lass heute Abend eine Sache liegen.',
        null,
        { design: { overlay: 'medium' } },
      ),
      s(
        'Small questions annoy you.',
        'Sit down before you answer.',
        'Kleine Fragen nerven dich.',
        'Erst hinsetzen, dann antworten.',
        null,
        {
          design: {
            ...INK_IN_FOG,
            ...at('title', 0.36, 0.2, 0.5, 0.07),
            ...at('body', 0.36, 0.3, 0.5, 0.07),
          },
        },
      ),
      s(
        'Free time feels wrong.',
        'Look out of the window. That is all.',
        'Freizeit fühlt sich falsch an.',
        'Schau aus dem Fenster. Mehr nicht.',
      ),
      s(
        'You forget why you came in.',
        'One thing. Then the next.',
        'Du weißt nicht mehr, was du holen wolltest.',
        'Eins nach dem anderen.',
      ),
      s(
        'You notice you’re holding your breath.',
        'Open a window. Breathe out slowly.',
        'Du merkst, dass du die Luft anhältst.',
        'Mach ein Fenster auf. Atme langsam aus.',
      ),
    ],
  },
  {
    id: 'torn-paper-note',
    niche: 'wellness',
    format: 'quote',
    tone: '#050505',
    coverArea: [0.18, 0.4, 0.64, 0.3],
    photos: [],
    next: planned('note', 3),
    title: { en: 'A note for tonight', de: 'Ein Zettel für heute Abend' },
    caption: {
      en: 'Read it again before you switch off the light. #notetoself #goodnight #letgo #mentalhealth',
      de: 'Lies ihn noch einmal, bevor du das Licht ausmachst. #notizanmich #gutenacht #loslassen #mentalegesundheit',
    },
    design: {
      all: {
        background: '#050505',
        ...type('title', { font: 'caveat', weight: 700, size: 100, color: '#1c1c1c', lineHeight: 1.05 }),
        titleTextLook: 'tiktok-bar',
        titleBoxColor: '#f1ede4',
        ...at('title', 0.18, 0.37, 0.64, 0.3),
        ...hideBody(),
      },
    },
    // The faintest look in place of the paper bar: the torn paper is ground enough.
    stickerDesign: { titleTextLook: 'tiktok-plain', titleLookAmount: 0.3 },
    slides: [
      ['A note for tonight', 'Ein Zettel für heute Abend'],
      ['You don’t have to take today to bed with you.', 'Du musst den Tag nicht mit ins Bett nehmen.'],
      ['Put it down.\nIt’ll keep.', 'Leg ihn ab.\nEr wartet.'],
    ].map(([en, de], index) =>
      s(en!, '', de!, '', null, {
        layers: [
          sticker('note-torn-paper', {
            x: 0.1,
            y: 0.25,
            w: 0.8,
            h: 0.52,
            rotation: [-2, 1, -1][index]!,
            behind: true,
          }),
        ],
      }),
    ),
  },
]
