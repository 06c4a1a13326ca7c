import type { PremiumTemplate, StarterDesign } from '../starter-types.ts'
import { at, hideBody, photoFiles, plain, planned, s, sticker, type } from '../template-blocks.ts'

/** White letters get lost in white fog. */
const INK_IN_FOG: StarterDesign = {
  titleTextLook: 'none',
  titleColor: '#22303c',
  bodyTextLook: 'none',
  bodyColor: '#22303c',
}

/** Mindset and wellness. */
export const MINDSET_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'learned-too-late',
    niche: 'mindset',
    format: 'lessons',
    tone: '#3b4a52',
    photos: photoFiles('mindful-2', 'travel-1', 'selfgrowth-1', 'outdoor-1'),
    next: planned('late', 12),
    title: { en: 'Things I learned too late', de: 'Was ich zu spät gelernt habe' },
    caption: {
      en: 'The empty chair made me pick up the phone. #lifelessons #growth #slowliving #selfreflection #quotes',
      de: 'Beim leeren Stuhl habe ich zum Telefon gegriffen. #lebensweisheit #wachstum #slowliving #selbstreflexion #zitate',
    },
    design: {
      all: {
        ...type('title', {
          font: 'libre-baskerville',
          weight: 400,
          size: 34,
          color: '#f6ecd9',
          lineHeight: 1.34,
        }),
        titleShadow: true,
        ...at('title', 0.31, 0.36, 0.38, 0.2),
        ...hideBody(),
      },
    },
    slides: [
      s('Things I learned\ntoo late', '', 'Was ich zu spät\ngelernt habe', '', null, {
        design: {
          ...at('title', 0.14, 0.13, 0.72, 0.16),
          titleColor: '#26354a',
          titleFontSize: 66,
          titleShadow: false,
        },
      }),
      s(
        'Not every silence needs an answer from me.',
        '',
        'Nicht jede Stille braucht eine Antwort von mir.',
        '',
        null,
        {
          design: { ...at('title', 0.3, 0.18, 0.42, 0.18), titleColor: '#e8f3f2', titleFontSize: 40 },
        },
      ),
      s(
        'Nobody watched me that closely. They all had their own weather.',
        '',
        'So genau sah niemand hin. Alle hatten ihr eigenes Wetter.',
        '',
        null,
        { design: at('title', 0.08, 0.17, 0.42, 0.2) },
      ),
      s('A bare season is not a dead one.', '', 'Kahl heißt nicht tot. Kahl heißt Winter.', '', null, {
        design: { ...at('title', 0.08, 0.27, 0.4, 0.14), titleColor: '#3a3326', titleShadow: false },
      }),
      s(
        'Visit the people you love while the chair is still taken.',
        '',
        'Besuch die Menschen, die du liebst, solange der Stuhl besetzt ist.',
        '',
        null,
        { design: { ...at('title', 0.42, 0.17, 0.42, 0.16) } },
      ),
      s(
        'Getting lost taught me more than any plan did.',
        '',
        'Verlaufen hat mir mehr beigebracht als jeder Plan.',
        '',
        null,
        { design: { ...at('title', 0.3, 0.7, 0.42, 0.12) } },
      ),
      s(
        'Small steps look like nothing until you turn around.',
        '',
        'Kleine Schritte sehen nach nichts aus, bis du dich umdrehst.',
        '',
        null,
        { design: { ...at('title', 0.42, 0.26, 0.42, 0.16), titleColor: '#1f1f1c', titleShadow: false } },
      ),
      s(
        'Calm is not boring. Calm was what I was looking for.',
        '',
        'Ruhe ist\nnicht langweilig.\nSie hat mir gefehlt.',
        '',
        null,
        { design: at('title', 0.08, 0.17, 0.42, 0.16) },
      ),
      s('A slow morning is not a wasted one.', '', 'Ein langsamer Morgen ist kein verlorener.', '', null, {
        design: { ...at('title', 0.4, 0.3, 0.42, 0.14), titleColor: '#f3e7c8' },
      }),
      s(
        'You only ever need to see the next few metres.',
        '',
        'Du musst nur die nächsten Meter sehen.',
        '',
        null,
        {
          design: at('title', 0.07, 0.4, 0.4, 0.16),
        },
      ),
      s('Some things stand because they bend.', '', 'Manches bleibt stehen, weil es sich biegt.', '', null, {
        design: { ...at('title', 0.4, 0.17, 0.42, 0.14), titleColor: '#f8e6c4' },
      }),
      s(
        'It was never too late.\nI only thought so.',
        '',
        'Es war nie zu spät. Ich dachte das nur.',
        '',
        null,
        {
          design: { ...at('title', 0.3, 0.24, 0.42, 0.14), titleColor: '#24364c', titleShadow: false },
        },
      ),
    ],
  },
  {
    id: 'not-the-goal',
    niche: 'mindset',
    format: 'compare',
    tone: '#2a2a2a',
    photos: photoFiles('home-1', 'evening-1'),
    next: planned('goal', 2),
    title: { en: 'What the goal really was', de: 'Worum es eigentlich ging' },
    caption: {
      en: 'What do you want time for? #enough #slowliving #goals #mindset',
      de: 'Wofür hättest du gern Zeit? #genug #slowliving #ziele #mindset',
    },
    design: {
      all: { ...plain('title', { size: 58 }), ...at('title', 0.08, 0.3, 0.84, 0.1), ...hideBody() },
    },
    slides: [
      s('This was never the goal.', '', 'Das hier war nie das Ziel.', ''),
      s('Having time for this was.', '', 'Zeit für das hier schon.', ''),
    ],
  },
  {
    id: 'discipline-rules',
    niche: 'mindset',
    format: 'list',
    tone: '#3d3833',
    textScale: 1.3,
    photos: photoFiles('home-1', 'home-2b', 'selfgrowth-2'),
    next: planned('rules', 8),
    title: { en: 'Rules for days without motivation', de: 'Regeln für Tage ohne Motivation' },
    caption: {
      en: 'Number seven is the one that saved me. #discipline #habits #motivation #selfimprovement',
      de: 'Nummer sieben hat mich gerettet. #disziplin #gewohnheiten #motivation #selbstentwicklung',
    },
    design: {
      all: {
        ...plain('title', { font: 'oswald', size: 46, lineHeight: 1.1, upper: true }),
        ...at('title', 0.1, 0.13, 0.8, 0.055),
        ...plain('body', { size: 28 }),
        ...at('body', 0.1, 0.215, 0.8, 0.12),
      },
      hook: {
        ...plain('title', { size: 50, weight: 600 }),
        titleTextTransform: 'none',
        ...at('title', 0.1, 0.14, 0.8, 0.14),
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
        '7. Ein Feld\ndarf leer sein',
        'Fünf von sechs ist ein guter Tag.\nPerfekte Listen landen im Müll.',
      ),
    ],
  },
  {
    id: 'signs-slow-down',
    niche: 'wellness',
    format: 'list',
    tone: '#8e9aa8',
    textScale: 2,
    photos: photoFiles('mindful-2', 'selfgrowth-1'),
    next: planned('slowdown', 6),
    title: { en: 'Signs you should slow down', de: 'Zeichen, dass du Ruhe brauchst' },
    caption: {
      en: 'Which one was you this week? #slowdown #burnoutprevention #selfcare #wellbeing',
      de: 'Welches davon kennst du gerade? #langsamer #burnoutprävention #selbstfürsorge #wohlbefinden',
    },
    design: {
      all: {
        ...plain('title', { size: 26, weight: 600, amount: 1.4 }),
        ...at('title', 0.17, 0.36, 0.66, 0.04),
        ...plain('body', { size: 25, amount: 1.4 }),
        ...at('body', 0.17, 0.46, 0.66, 0.07),
      },
      hook: {
        ...INK_IN_FOG,
        ...at('title', 0.15, 0.14, 0.7, 0.05),
        titleFontSize: 34,
        ...at('body', 0.2, 0.25, 0.6, 0.04),
        bodyFontSize: 24,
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
            ...at('title', 0.42, 0.32, 0.44, 0.04),
            ...at('body', 0.42, 0.44, 0.44, 0.07),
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
        ...type('title', {
          font: 'caveat',
          weight: 700,
          size: 44,
          color: '#1c1c1c',
          lineHeight: 1.3,
          align: 'left',
        }),
        titleTextLook: 'tiktok-bar',
        titleBoxColor: '#f1ede4',
        ...at('title', 0.27, 0.34, 0.46, 0.32),
        titleRotation: -2,
        ...hideBody(),
      },
    },
    // The faintest look in place of the paper bar: the torn paper is ground enough.
    stickerDesign: { titleTextLook: 'tiktok-plain', titleLookAmount: 0.3, titleRotation: 0 },
    slides: [
      {
        design: { ...at('title', 0.33, 0.42, 0.34, 0.14), titleFontSize: 15 },
        stickerDesign: { ...at('title', 0.355, 0.43, 0.29, 0.15), titleFontSize: 32 },
        layers: [sticker('note-torn-paper', { x: 0.319, y: 0.375, w: 0.36, h: 0.241, behind: true })],
      },
      {
        design: { ...at('title', 0.27, 0.34, 0.46, 0.26), titleFontSize: 26, titleRotation: 3 },
        stickerDesign: { ...at('title', 0.365, 0.38, 0.25, 0.3), titleFontSize: 44, titleRotation: 1 },
        layers: [
          sticker('note-torn-strip', { x: 0.321, y: 0.261, w: 0.364, h: 0.477, rotation: 1, behind: true }),
        ],
      },
      {
        design: { ...at('title', 0.14, 0.27, 0.72, 0.42), titleFontSize: 54 },
        stickerDesign: { ...at('title', 0.21, 0.4, 0.58, 0.3), titleFontSize: 70 },
        layers: [sticker('note-torn-paper', { x: 0.147, y: 0.281, w: 0.694, h: 0.464, behind: true })],
      },
    ].map((extra) =>
      s(
        'You don’t have to take today to bed with you.\nPut it down.\nIt’ll keep.',
        '',
        'Du musst den Tag nicht mit ins Bett nehmen.\nLeg ihn ab.\nEr wartet.',
        '',
        null,
        extra,
      ),
    ),
  },
]
