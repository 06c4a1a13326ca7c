/*
 * Builds two lists of slide templates, one around books and one around career, as plain data
 * computed once when the module loads. Each template sets a shared look under design.all, adjusts
 * the first slide under design.hook where that slide differs, and then lists its slides, which can
 * override the look again for themselves. The looks are put together by spreading the small
 * objects that the block helpers return, so where two parts set the same key the later one wins
 * and their order matters. Every text comes in English and German side by side, and the positions
 * are fractions between 0 and 1.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  hideBody,
  iconLayer,
  photoFiles,
  plain,
  planned,
  SHADED,
  s,
  sticker,
  type,
} from '../template-blocks.ts'

/**
 * The dark colour shared by the star, the plain dark text and the boxed text of the rabbit-holes
 * template, so changing it recolours all three together. It has to stand above darkText and
 * BOOK_TEMPLATES, because both read it while the module loads, the second one through star(true),
 * and a const can't be read before its declaration has run.
 */
const DARK_INK = '#1d1b18'

/** A star above the title: the sketched one, or a plain icon while its picture is missing. */
function star(dark = false) {
  // Both layers are centred on x = 0.5: the icon spans 0.465 to 0.535, the sticker 0.455 to 0.545.
  // The sticker ends at y = 0.117, just above the title, which that template starts at 0.12, so
  // moving one means moving the other. When dark is false, spreading false adds no key, and the
  // icon keeps whatever colour iconLayer gives it. The icon takes its colour from here, while the
  // sticker needs a second picture name for its dark form. The flag is written as const so that
  // its type stays the literal true and doesn't widen to boolean.
  return [
    {
      ...iconLayer('star', { x: 0.465, y: 0.05, w: 0.07, h: 0.056, ...(dark && { color: DARK_INK }) }),
      withoutStickers: true as const,
    },
    sticker(dark ? 'rabbit-sketch-star-dark' : 'rabbit-sketch-star', {
      x: 0.455,
      y: 0.045,
      w: 0.09,
      h: 0.072,
      rotation: -4,
    }),
  ]
}

/**
 * Changes the two text colours and nothing else, so font, size and position still come from the
 * template. The slides that use it also pass star(true), since text and star lie on the same photo
 * and have to change colour together. One slide spreads it to add a smaller title, 72 where the
 * template has 84, and another hands over this very object, so code that changed a slide's design
 * in place would change this constant too.
 */
const darkText = { titleColor: DARK_INK, bodyColor: DARK_INK }

/**
 * The texts in s run English title, English body, German title, German body, then the photo. The
 * first two templates have as many slides as the number given to planned, 4 and 6, and name no
 * photo index; the third gives 1 there, and both its slides name index 0. Adding a slide means
 * checking that number as well. In the third template the body is hidden for all slides, so the
 * page of prose has to set bodyVisible again. Its title is the page number: the body ends at 0.09
 * + 0.66 = 0.75 and the number starts below it at 0.79.
 */
export const BOOK_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'books-for-your-20s',
    niche: 'books',
    format: 'list',
    tone: '#1b9d4f',
    coverArea: [0.06, 0.08, 0.88, 0.25],
    photos: photoFiles('selfgrowth-2', 'mindful-1'),
    next: planned('books', 4),
    title: { en: 'Books for your twenties', de: 'Bücher für deine Zwanziger' },
    caption: {
      en: 'All three fit into a coat pocket. #booktok #bookrecommendations #twenties #reading',
      de: 'Alle drei passen in eine Manteltasche. #booktok #buchtipps #zwanziger #lesen',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 76, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.07),
        ...plain('body', { size: 50, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.17, 0.72, 0.1),
      },
      hook: hideBody(),
    },
    slides: [
      s('3 books for your twenties', '', '3 Bücher für deine Zwanziger', ''),
      s(
        '1. Letters to a Young Poet',
        'when you want all the answers now',
        '1. Briefe an einen jungen Dichter',
        'wenn du sofort Antworten willst',
      ),
      s(
        '2. Siddhartha',
        'when everyone else seems to know the way',
        '2. Siddhartha',
        'wenn alle anderen den Weg zu kennen scheinen',
      ),
      s(
        '3. Meditations',
        'when your head is louder than the room',
        '3. Selbstbetrachtungen',
        'wenn dein Kopf lauter ist als der Raum',
      ),
    ],
  },
  {
    id: 'rabbit-holes',
    niche: 'books',
    format: 'list',
    tone: '#2a241d',
    coverArea: [0.06, 0.09, 0.88, 0.26],
    photos: photoFiles('selfgrowth-2', 'home-1', 'night-1'),
    next: planned('rabbit', 6),
    title: { en: 'Rabbit holes for a quiet evening', de: 'Rabbit Holes für den Abend' },
    caption: {
      en: 'See you at three in the morning. #rabbithole #curious #history #nightowl',
      de: 'Bis nachher um drei Uhr früh. #rabbithole #neugierig #geschichte #nachteule',
    },
    design: {
      all: {
        ...type('title', { font: 'libre-baskerville', weight: 400, size: 84, lineHeight: 1.15 }),
        ...at('title', 0.14, 0.12, 0.72, 0.08),
        ...type('body', { font: 'libre-baskerville', weight: 400, size: 48, lineHeight: 1.3 }),
        ...at('body', 0.14, 0.205, 0.72, 0.1),
      },
      hook: hideBody(),
    },
    slides: [
      s('Rabbit holes for a quiet evening', '', 'Rabbit Holes für den Abend', ''),
      s(
        'Phantom islands',
        'On maps for centuries. Never there.',
        'Phantominseln',
        'Jahrhunderte auf der Karte. Nie da gewesen.',
        null,
        {
          design: {
            ...boxed('title', {
              font: 'libre-baskerville',
              weight: 400,
              size: 84,
              color: DARK_INK,
              box: '#f6e7c6',
            }),
            ...boxed('body', {
              font: 'libre-baskerville',
              weight: 400,
              size: 48,
              color: DARK_INK,
              box: '#f6e7c6',
            }),
          },
          layers: star(true),
        },
      ),
      s(
        'The Wow! signal',
        '72 seconds from space in 1977. Never heard again.',
        'Das Wow!-Signal',
        '72 Sekunden aus dem All, 1977. Danach nie wieder.',
        null,
        { layers: star() },
      ),
      s(
        'Left-handed snails',
        'Nearly all shells coil right.',
        'Linksgedreht',
        'Fast alle Schnecken drehen rechtsherum.',
        null,
        { design: { ...darkText, titleFontSize: 72 }, layers: star(true) },
      ),
      s(
        'Lost films',
        'Most silent films are gone.\nNow and then an attic returns one.',
        'Verlorene Filme',
        'Die meisten Stummfilme sind weg. Manchmal gibt ein Dachboden einen zurück.',
        null,
        { design: darkText, layers: star(true) },
      ),
      s(
        'The Voynich manuscript',
        'A whole illustrated book that nobody can read.',
        'Das Voynich-Manuskript',
        'Ein ganzes Buch mit Bildern, das niemand lesen kann.',
        null,
        { layers: star() },
      ),
    ],
  },
  {
    id: 'words-for-tonight',
    niche: 'books',
    format: 'quote',
    tone: '#1d2a2a',
    coverArea: [0.08, 0.36, 0.78, 0.24],
    photos: photoFiles('night-1'),
    next: planned('painting', 1),
    title: { en: 'Words for tonight', de: 'Worte für heute Nacht' },
    caption: {
      en: 'One page, then the light goes off. #bedtimestory #booktok #goodnight #slowevening',
      de: 'Eine Seite, dann geht das Licht aus. #gutenachtgeschichte #booktok #gutenacht #abend',
    },
    design: {
      all: {
        overlay: 'light',
        ...plain('title', { size: 64, weight: 600, amount: 2 }),
        ...at('title', 0.06, 0.36, 0.88, 0.14),
        ...hideBody(),
      },
    },
    slides: [
      s('read this before you sleep', '', 'lies das, bevor du schläfst', '', 0),
      s(
        '42',
        'The lake did not ask what she had finished that day. It lay there, as wide as in the morning, and left the moon all the room.\n\nSo she put down her bag. Then her shoes. Then, slowly, the list in her head.\n\nNothing happened. That was the best part.',
        '42',
        'Der See fragte nicht, was sie heute geschafft hatte. Er lag da, so weit wie am Morgen, und ließ dem Mond allen Platz.\n\nAlso stellte sie die Tasche ab. Dann die Schuhe. Dann, langsam, die Liste im Kopf.\n\nEs geschah nichts. Das war das Schöne.',
        0,
        {
          design: {
            background: '#ecebe7',
            imagePlacement: 'none',
            titleTextLook: 'none',
            ...type('title', { font: 'libre-baskerville', size: 40, color: '#3a3a3a' }),
            ...at('title', 0.35, 0.79, 0.3, 0.04),
            bodyVisible: true,
            ...type('body', {
              font: 'libre-baskerville',
              weight: 400,
              size: 42,
              color: '#202020',
              lineHeight: 1.45,
              align: 'left',
            }),
            ...at('body', 0.12, 0.09, 0.74, 0.66),
          },
        },
      ),
    ],
  },
]

/**
 * The sign-offs are kept as pairs and mapped to slides. Position decides the role: the pair at
 * index 0 becomes the opening slide without a body, and each later pair gets the same phone
 * signature below it, so a new sign-off must not go first. The as const keeps every pair a tuple
 * of two strings, which lets en and de be taken out by position. All eight slides name photo 0,
 * but design.all sets imagePlacement to none and the hook alone sets it back to full. In the
 * second template the letter's slide hides its title and shows the body, the reverse of
 * design.all.
 */
export const CAREER_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'email-sign-offs',
    niche: 'career',
    format: 'list',
    tone: '#ffffff',
    coverArea: [0.08, 0.315, 0.84, 0.24],
    photos: photoFiles('study-1'),
    next: planned('signoff', 1),
    title: { en: 'Honest email sign-offs', de: 'Ehrliche Grußformeln' },
    caption: {
      en: 'Warm regards, barely. #officehumor #worklife #corporate #emails',
      de: 'Mit gerade noch freundlichen Grüßen. #bürohumor #arbeitsleben #büroalltag #emails',
    },
    design: {
      all: {
        background: '#ffffff',
        imagePlacement: 'none',
        ...type('title', { weight: 500, size: 76, color: '#111111', lineHeight: 1.25, align: 'left' }),
        ...at('title', 0.07, 0.24, 0.79, 0.09),
        ...type('body', { weight: 400, size: 46, color: '#5f6368', align: 'left' }),
        ...at('body', 0.07, 0.36, 0.79, 0.05),
      },
      hook: {
        imagePlacement: 'full',
        ...boxed('title', { size: 46, weight: 700, box: '#1f46a8', color: '#ffffff' }),
        ...hideBody(),
      },
    },
    slides: (
      [
        ['Email sign-offs we all want to send', 'Grußformeln, die wir alle gern schicken würden'],
        ['Best, considering it’s Monday,', 'Beste Grüße, soweit montags möglich'],
        ['Regards, and please don’t call,', 'Herzlich, aber bitte nicht anrufen'],
        ['Yours until the next meeting,', 'Bis zum nächsten Meeting, leider'],
        ['Kindly, for the third time,', 'Freundlich, zum dritten Mal'],
        ['Sincerely, from under a blanket,', 'Hochachtungsvoll, von unter der Decke'],
        ['With the last 4% of my battery,', 'Mit meinen letzten 4 % Akku'],
        ['Already gone in spirit,', 'Innerlich schon im Feierabend'],
      ] as const
    ).map(([en, de], index) =>
      index === 0 ? s(en, '', de, '', 0) : s(en, 'Sent from my phone', de, 'Von meinem Handy gesendet', 0),
    ),
  },
  {
    id: 'leave-professionally',
    niche: 'career',
    format: 'promo',
    tone: '#f8d01a',
    coverArea: [0.06, 0.1, 0.88, 0.36],
    photos: photoFiles('study-1'),
    next: planned('resign', 1),
    title: { en: 'How to resign politely', de: 'Höflich kündigen' },
    caption: {
      en: 'Change the names, keep the tone. #resignationletter #career #newjob #worktips',
      de: 'Namen ändern, ausdrucken, von Hand unterschreiben. #kündigung #karriere #neuerjob #jobtipps',
    },
    design: {
      all: { ...type('title', { weight: 700, size: 56, color: '#1c1a12', lineHeight: 1.1 }), ...hideBody() },
    },
    slides: [
      s(
        'The letter that ends a job, not a friendship',
        '',
        'Die Kündigung, nach der man sich noch grüßt',
        '',
        0,
      ),
      s(
        'The letter',
        'Dear Ms Keller,\n\nI am writing to resign from my position. My last working day will be 30 June.\n\nThank you for your trust and for everything I learned here. I will hand over my projects properly.\n\nKind regards\nJana Winter',
        'Der Brief',
        'Sehr geehrte Frau Keller,\n\nhiermit kündige ich mein Arbeitsverhältnis zum 30. Juni.\n\nDanke für Ihr Vertrauen und für alles, was ich hier gelernt habe. Meine Projekte übergebe ich geordnet.\n\nMit freundlichen Grüßen\nJana Winter',
        0,
        {
          design: {
            background: '#fff6e0',
            imagePlacement: 'none',
            titleVisible: false,
            bodyVisible: true,
            ...type('body', { weight: 400, size: 46, color: '#22201a', lineHeight: 1.35, align: 'left' }),
            ...at('body', 0.08, 0.1, 0.78, 0.74),
          },
        },
      ),
    ],
  },
]
