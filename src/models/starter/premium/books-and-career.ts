import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  hideBody,
  iconLayer,
  photoFiles,
  plain,
  planned,
  s,
  sticker,
  type,
} from '../template-blocks.ts'

const DARK_INK = '#1d1b18'

type Star = { x: number; y: number; w: number; h: number }

/** A star above the title: the sketched one, or a plain icon while its picture is missing. */
function star({ x, y, w, h }: Star, dark = false) {
  const grown = 0.15
  const sketched = { x: x - w * grown, y: y - h * grown, w: w * 1.3, h: h * 1.3 }
  return [
    {
      ...iconLayer('star', { x, y, w, h, ...(dark && { color: DARK_INK }) }),
      withoutStickers: true as const,
    },
    sticker(dark ? 'rabbit-sketch-star-dark' : 'rabbit-sketch-star', { ...sketched, rotation: -4 }),
  ]
}

const darkText = { titleColor: DARK_INK, bodyColor: DARK_INK }

export const BOOK_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'books-for-your-20s',
    niche: 'books',
    format: 'list',
    tone: '#d9d2c7',
    textScale: 1.6,
    photos: photoFiles('selfgrowth-2', 'mindful-1'),
    next: planned('books', 4),
    title: { en: 'Books for your twenties', de: 'Bücher für deine Zwanziger' },
    caption: {
      en: 'All three fit into a coat pocket. #booktok #bookrecommendations #twenties #reading',
      de: 'Alle drei passen in eine Manteltasche. #booktok #buchtipps #zwanziger #lesen',
    },
    design: {
      all: {
        ...plain('title', { size: 26, amount: 0.6 }),
        ...at('title', 0.32, 0.07, 0.54, 0.12),
        ...hideBody(),
      },
      hook: {
        ...at('title', 0.14, 0.14, 0.72, 0.12),
        titleFontSize: 42,
        titleFontWeight: 600,
        titleLookAmount: 1.4,
      },
    },
    slides: [
      s('3 books for your twenties', '', '3 Bücher für deine Zwanziger', ''),
      s(
        '1. Letters to a Young Poet\nwhen you want\nall the answers now',
        '',
        '1. Briefe an einen\njungen Dichter\nwenn du sofort Antworten willst',
        '',
        null,
        { design: { titleTextLook: 'tiktok-classic', titleLookAmount: 0.5 } },
      ),
      s(
        '2. Siddhartha\nwhen everyone else\nseems to know the way',
        '',
        '2. Siddhartha\nwenn alle anderen\nden Weg zu kennen scheinen',
        '',
        null,
        { design: { titleTextLook: 'tiktok-classic', titleLookAmount: 0.5 } },
      ),
      s(
        '3. Meditations\nwhen your head is\nlouder than the room',
        '',
        '3. Selbstbetrachtungen\nwenn dein Kopf lauter ist\nals der Raum',
        '',
        null,
        {
          design: {
            ...at('title', 0.36, 0.06, 0.52, 0.12),
            titleTextLook: 'tiktok-classic',
            titleLookAmount: 0.5,
          },
        },
      ),
    ],
  },
  {
    id: 'rabbit-holes',
    niche: 'books',
    format: 'list',
    tone: '#2a241d',
    textScale: 1.35,
    photos: photoFiles('selfgrowth-2', 'home-1', 'night-1'),
    next: planned('rabbit', 6),
    title: { en: 'Rabbit holes for a quiet evening', de: 'Rabbit Holes für den Abend' },
    caption: {
      en: 'See you at three in the morning. #rabbithole #curious #history #nightowl',
      de: 'Bis nachher um drei Uhr früh. #rabbithole #neugierig #geschichte #nachteule',
    },
    design: {
      all: {
        ...type('title', { font: 'libre-baskerville', weight: 400, size: 60, lineHeight: 1.15 }),
        ...at('title', 0.08, 0.2, 0.84, 0.14),
        ...type('body', { font: 'libre-baskerville', weight: 400, size: 24, lineHeight: 1.35 }),
        ...at('body', 0.14, 0.35, 0.72, 0.16),
      },
      hook: { ...at('title', 0.1, 0.17, 0.8, 0.2), titleFontSize: 66, ...hideBody() },
    },
    slides: [
      s('Rabbit holes for a quiet evening', '', 'Rabbit Holes für den Abend', '', null, {
        layers: star({ x: 0.45, y: 0.08, w: 0.1, h: 0.08 }),
      }),
      s(
        'Phantom islands',
        'On maps for centuries. Never there.',
        'Phantominseln',
        'Jahrhunderte auf der Karte. Nie da gewesen.',
        null,
        {
          design: {
            ...darkText,
            ...at('title', 0.38, 0.335, 0.48, 0.04),
            titleFontSize: 40,
            ...at('body', 0.38, 0.392, 0.48, 0.06),
          },
          layers: star({ x: 0.585, y: 0.275, w: 0.07, h: 0.05 }, true),
        },
      ),
      s(
        'The Wow! signal',
        '72 seconds from space in 1977. Never heard again.',
        'Das Wow!-Signal',
        '72 Sekunden aus dem All, 1977. Danach nie wieder.',
        null,
        {
          // The evening sky in the window is too light for white letters.
          design: {
            background: '#0a1230',
            overlay: 'medium',
            ...at('title', 0.1, 0.2, 0.8, 0.09),
            bodyY: 0.3,
          },
          layers: star({ x: 0.46, y: 0.13, w: 0.08, h: 0.06 }),
        },
      ),
      s(
        'Left-handed snails',
        'Nearly all shells coil right.\nA few rare ones don’t.',
        'Linksgedrehte Schnecken',
        'Fast alle Häuschen drehen rechtsherum. Ganz wenige nicht.',
        null,
        {
          design: {
            ...darkText,
            ...at('title', 0.1, 0.12, 0.8, 0.1),
            titleFontSize: 40,
            bodyFontSize: 25,
            bodyY: 0.24,
          },
          layers: star({ x: 0.465, y: 0.06, w: 0.07, h: 0.05 }, true),
        },
      ),
      s(
        'Lost films',
        'Most silent films are gone.\nNow and then an attic returns one.',
        'Verlorene Filme',
        'Die meisten Stummfilme sind weg. Manchmal gibt ein Dachboden einen zurück.',
        null,
        {
          design: { ...darkText, ...at('title', 0.1, 0.15, 0.8, 0.1), bodyY: 0.25 },
          layers: star({ x: 0.465, y: 0.08, w: 0.07, h: 0.05 }, true),
        },
      ),
      s(
        'The Voynich manuscript',
        'A whole illustrated book that nobody can read.',
        'Das Voynich-\nManuskript',
        'Ein ganzes Buch mit Bildern, das niemand lesen kann.',
        null,
        { design: at('title', 0.1, 0.17, 0.8, 0.16), layers: star({ x: 0.46, y: 0.1, w: 0.08, h: 0.06 }) },
      ),
    ],
  },
  {
    id: 'words-for-tonight',
    niche: 'books',
    format: 'quote',
    tone: '#1d2a2a',
    photos: photoFiles('night-1'),
    next: planned('painting', 1),
    title: { en: 'Words for tonight', de: 'Worte für heute Nacht' },
    caption: {
      en: 'One page, then the light goes off. #bedtimestory #booktok #goodnight #slowevening',
      de: 'Eine Seite, dann geht das Licht aus. #gutenachtgeschichte #booktok #gutenacht #abend',
    },
    design: {
      all: {
        ...plain('title', { size: 64, weight: 500 }),
        ...at('title', 0.06, 0.36, 0.88, 0.14),
        ...hideBody(),
      },
    },
    slides: [
      s('read this\nbefore you sleep', '', 'lies das,\nbevor du schläfst', '', 0),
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
            ...type('title', { font: 'libre-baskerville', size: 16, color: '#3a3a3a' }),
            ...at('title', 0.35, 0.86, 0.3, 0.08),
            bodyVisible: true,
            ...type('body', {
              font: 'libre-baskerville',
              weight: 400,
              size: 33,
              color: '#202020',
              lineHeight: 1.6,
              align: 'left',
            }),
            ...at('body', 0.14, 0.17, 0.72, 0.6),
          },
        },
      ),
    ],
  },
]

export const CAREER_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'email-sign-offs',
    niche: 'career',
    format: 'list',
    tone: '#ffffff',
    textScale: 1.2,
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
        ...type('title', { weight: 400, size: 30, color: '#111111', lineHeight: 1.3, align: 'left' }),
        ...at('title', 0.03, 0.42, 0.9, 0.1),
        ...hideBody(),
      },
      hook: {
        imagePlacement: 'full',
        ...boxed('title', { size: 46, box: '#2b59c3', color: '#ffffff' }),
        ...at('title', 0.06, 0.36, 0.88, 0.16),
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
      index === 0
        ? s(en, '', de, '', 0)
        : s(`${en}\n\nSent from my phone`, '', `${de}\n\nVon meinem Handy gesendet`, '', 0),
    ),
  },
  {
    id: 'leave-professionally',
    niche: 'career',
    format: 'promo',
    tone: '#efe5d9',
    photos: photoFiles('study-1'),
    next: planned('resign', 1),
    title: { en: 'How to resign politely', de: 'Höflich kündigen' },
    caption: {
      en: 'Change the names, keep the tone. #resignationletter #career #newjob #worktips',
      de: 'Namen ändern, ausdrucken, von Hand unterschreiben. #kündigung #karriere #neuerjob #jobtipps',
    },
    design: {
      all: { ...boxed('title', { size: 56 }), ...at('title', 0.06, 0.26, 0.88, 0.24), ...hideBody() },
    },
    slides: [
      s(
        'The letter that ends\na job, not a friendship',
        '',
        'Die Kündigung, nach der man sich noch grüßt',
        '',
        0,
      ),
      s(
        'The letter',
        'Dear Ms Keller,\n\nI am writing to resign from my position. My last working day will be 30 June.\n\nThank you for your trust and for everything I learned here. I will hand over my projects properly.\n\nKind regards\nJana Winter',
        'Der Brief',
        'Sehr geehrte Frau Keller,\n\nhiermit kündige ich mein\nArbeitsverhältnis zum 30. Juni.\n\nDanke für Ihr Vertrauen und für alles, was ich hier gelernt habe. Meine Projekte übergebe ich geordnet.\n\nMit freundlichen Grüßen\nJana Winter',
        0,
        {
          design: {
            background: '#efe5d9',
            imagePlacement: 'none',
            titleVisible: false,
            bodyVisible: true,
            ...type('body', { weight: 400, size: 37, color: '#2b2b2b', lineHeight: 1.35 }),
            ...at('body', 0.1, 0.18, 0.8, 0.64),
          },
        },
      ),
    ],
  },
]
