import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  classic,
  emoji,
  hideBody,
  photoFiles,
  plain,
  planned,
  s,
  type,
} from '../template-blocks.ts'

export const MONEY_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'stop-raiding-savings',
    niche: 'money',
    format: 'list',
    tone: '#3a3128',
    textScale: 1.2,
    photos: photoFiles('money-1', 'food-1', 'money-2', 'outdoor-1'),
    next: planned('savings', 7),
    title: { en: 'Stop raiding your savings', de: 'Hände weg vom Ersparten' },
    caption: {
      en: 'Mine is called “Lisbon in May”. #savingmoney #budgeting #moneytips #personalfinance',
      de: 'Meins heißt „Lissabon im Mai“. #sparen #haushaltsbuch #geldtipps #finanzen',
    },
    design: {
      all: {
        ...classic('title', { size: 56, color: '#f7d046' }),
        ...at('title', 0.06, 0.13, 0.88, 0.06),
        ...classic('body', { size: 32, weight: 600 }),
        ...at('body', 0.2, 0.215, 0.6, 0.2),
      },
      hook: { ...at('title', 0.06, 0.2, 0.88, 0.2), titleFontSize: 60, ...hideBody() },
    },
    slides: [
      s('Stop raiding your savings', '', 'Hände weg vom Ersparten', '', null, {
        layers: [
          emoji('💸', 0.14, 0.13, 64, -14),
          emoji('🫙', 0.5, 0.12),
          emoji('🚫', 0.8, 0.15, 64, 10),
          emoji('👀', 0.12, 0.45, 64, -8),
          emoji('💳', 0.8, 0.44, 64, 12),
          emoji('🪙', 0.14, 0.62),
          emoji('🛍️', 0.8, 0.62, 64, -10),
          emoji('🧾', 0.14, 0.78, 64, 8),
          emoji('🙈', 0.8, 0.78),
        ],
      }),
      s(
        '1. Give it a name',
        '“Lisbon in May” is hard to spend on pizza.',
        '1. Gib ihm einen Namen',
        '„Lissabon im Mai“ gibt man nicht für Pizza aus.',
        null,
        {
          design: { titleColor: '#ff9ad5' },
        },
      ),
      s(
        '2. Sleep on it',
        'Leave it in the basket tonight.',
        '2. Schlaf drüber',
        'Bis morgen bleibt es im Korb.',
        null,
        {
          design: { ...at('title', 0.06, 0.1, 0.88, 0.1), ...at('body', 0.2, 0.19, 0.6, 0.2) },
        },
      ),
      s(
        '3. Hide the account',
        'Another bank. No card for it.',
        '3. Versteck das Konto',
        'Andere Bank, keine Karte.',
        null,
        {
          design: { ...at('title', 0.06, 0.12, 0.88, 0.1), ...at('body', 0.2, 0.21, 0.6, 0.2) },
          layers: [
            emoji('🏦', 0.14, 0.4, 64, -8),
            emoji('🔒', 0.82, 0.4, 64, 8),
            emoji('🤫', 0.14, 0.66),
            emoji('💳', 0.5, 0.8, 64, -6),
            emoji('✂️', 0.62, 0.8),
          ],
        },
      ),
      s(
        '4. Keep a fun jar',
        'This one may be empty by Friday.',
        '4. Ein Glas für Spaß',
        'Das darf am Freitag leer sein.',
        null,
        {
          design: { ...at('title', 0.06, 0.12, 0.88, 0.1), ...at('body', 0.2, 0.21, 0.6, 0.2) },
          layers: [emoji('🍦🎳🎬🍕🎡🧋', 0.499, 0.82, 60)],
        },
      ),
      s(
        '5. Save on payday',
        'First the transfer, then the groceries.',
        '5. Spar am Zahltag',
        'Erst überweisen, dann einkaufen.',
        null,
        {
          design: {
            titleColor: '#ff9ad5',
            ...at('title', 0.06, 0.1, 0.88, 0.1),
            ...at('body', 0.2, 0.19, 0.6, 0.2),
          },
          layers: [
            emoji('📅', 0.12, 0.34, 64, -10),
            emoji('💰', 0.82, 0.34, 64, 10),
            emoji('✅', 0.12, 0.8),
            emoji('🥦', 0.12, 0.64, 64, 8),
          ],
        },
      ),
      s(
        'Already took some?',
        'Put some back each week. It regrows.',
        'Schon geplündert?',
        'Leg etwas nach. Es wächst wieder.',
        null,
        {
          design: {
            bodyColor: '#f7d046',
            ...at('title', 0.06, 0.1, 0.88, 0.1),
            ...at('body', 0.1, 0.19, 0.8, 0.2),
          },
          layers: [
            emoji('🌱', 0.14, 0.42, 64, -8),
            emoji('💧', 0.82, 0.42, 64, 8),
            emoji('🪴', 0.14, 0.6),
            emoji('☀️', 0.82, 0.6),
            emoji('🌿', 0.14, 0.78, 64, -6),
            emoji('💚', 0.82, 0.78),
          ],
        },
      ),
    ],
  },
  {
    id: 'spending-rules',
    niche: 'money',
    format: 'list',
    tone: '#2f2b28',
    textScale: 1.4,
    photos: photoFiles('money-1', 'money-2', 'evening-1'),
    next: planned('spending', 5),
    title: { en: 'Spending rules I keep', de: 'Regeln fürs Geldausgeben' },
    caption: {
      en: 'Rule four bought me a coat. #spendingrules #mindfulspending #moneymindset #budget',
      de: 'Regel vier hat mir einen Mantel gekauft. #geldregeln #bewusstkaufen #geldmindset #budget',
    },
    design: {
      all: {
        ...plain('title', { size: 36, align: 'left', amount: 1.5 }),
        ...at('title', 0.08, 0.1, 0.84, 0.05),
        ...plain('body', { size: 28, align: 'left', amount: 1.5 }),
        ...at('body', 0.08, 0.17, 0.78, 0.1),
      },
      hook: {
        ...plain('title', { size: 48, weight: 600 }),
        ...at('title', 0.1, 0.12, 0.8, 0.12),
        ...hideBody(),
      },
    },
    slides: [
      s('4 spending rules I really keep', '', '4 Regeln, an die ich mich wirklich halte', ''),
      s(
        '1. Sleep on it twice',
        'Still want it on day three? Then buy it.',
        '1. Zweimal drüber schlafen',
        'Am dritten Tag immer noch? Dann kauf es.',
      ),
      s(
        '2. Fun money has its own card',
        'When it is empty, the month was fun.',
        '2. Spaßgeld hat eine eigene Karte',
        'Ist sie leer, war es ein schöner Monat.',
        null,
        {
          design: { titleAlign: 'center', bodyAlign: 'center', ...at('body', 0.11, 0.17, 0.78, 0.1) },
        },
      ),
      s(
        '3. Count the small things',
        'Not to stop. Just to know.',
        '3. Zähl die kleinen Dinge',
        'Nichts verbieten. Nur wissen.',
      ),
      s(
        '4. Price per wear',
        'A coat for 100,\nworn 100 times, costs 1.',
        '4. Preis pro Tragen',
        'Ein Mantel für 100,\nhundertmal getragen: 1 pro Tag.',
        null,
        {
          design: { titleAlign: 'center', bodyAlign: 'center', ...at('body', 0.11, 0.17, 0.78, 0.1) },
        },
      ),
    ],
  },
]

export const BEAUTY_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'skin-check-promo',
    niche: 'beauty',
    format: 'promo',
    tone: '#bdb3a9',
    textScale: 1.2,
    photos: photoFiles('skincare-1', 'app-1'),
    next: planned('skincheck', 2),
    title: { en: 'What does your skin need?', de: 'Was braucht deine Haut?' },
    caption: {
      en: 'Before the next cream moves in. #skincare #skintype #beautytips #skincheck',
      de: 'Bevor die nächste Creme einzieht. #hautpflege #hauttyp #beautytipps #hautcheck',
    },
    design: {
      all: { ...boxed('title', { size: 40 }), ...at('title', 0.16, 0.1, 0.68, 0.12), ...hideBody() },
    },
    slides: [
      s(
        'I own six creams and still don’t know my skin type',
        '',
        'Ich habe sechs Cremes und kenne meinen Hauttyp nicht',
        '',
      ),
      s(
        'Then I asked {brand}. Now I own two.',
        '',
        'Dann habe ich {brand} gefragt. Jetzt sind es zwei.',
        '',
        null,
        {
          design: { ...at('title', 0.12, 0.1, 0.76, 0.2), titleFontSize: 36 },
        },
      ),
    ],
  },
  {
    id: 'pretty-on-a-budget',
    niche: 'beauty',
    format: 'list',
    tone: '#3a302b',
    textScale: 1.1,
    photos: photoFiles('skincare-1', 'skincare-2', 'mindful-1'),
    next: planned('budget', 9),
    title: { en: 'Feeling pretty on a budget', de: 'Schön fühlen für wenig Geld' },
    caption: {
      en: 'The flowers are for you. #beautyonabudget #selfcare #thatgirl #beautytips',
      de: 'Die Blumen sind für dich. #beautytipps #selfcare #günstig #schönfühlen',
    },
    design: {
      all: {
        ...type('title', { font: 'libre-baskerville', weight: 400, size: 42, lineHeight: 1.35 }),
        ...at('title', 0.1, 0.16, 0.8, 0.2),
        ...hideBody(),
      },
      slide: { titleTextLook: 'tiktok-plain', titleLookAmount: 2 },
      hook: { ...boxed('title', { size: 58, weight: 500 }), ...at('title', 0.12, 0.13, 0.76, 0.14) },
    },
    slides: [
      s('8 ways to feel pretty on a budget', '', '8 Wege, dich für wenig Geld schön zu fühlen', ''),
      s('1. Wear the good necklace on a Tuesday.', '', '1. Trag die gute Kette an einem Dienstag.', ''),
      s('2. Find one nail colour and stay loyal.', '', '2. Finde einen Nagellack und bleib ihm treu.', ''),
      s('3. Do your make-up by the window.', '', '3. Schmink dich am Fenster.', '', null, {
        design: at('title', 0.12, 0.1, 0.76, 0.2),
      }),
      s('4. Iron the old shirt. It looks new.', '', '4. Bügel das alte Hemd. Es sieht neu aus.', ''),
      s(
        '5. Keep a bar of soap between your clothes.',
        '',
        '5. Leg ein Stück Seife zwischen die Kleider.',
        '',
      ),
      s('6. Buy the small bouquet.\nFor yourself.', '', '6. Kauf den kleinen Strauß.\nFür dich.', '', null, {
        design: at('title', 0.12, 0.1, 0.76, 0.2),
      }),
      s('7. Put perfume on your scarf. It stays.', '', '7. Sprüh das Parfüm auf den Schal. Es bleibt.', ''),
      s(
        '8. Wash your brushes. Your skin notices.',
        '',
        '8. Wasch deine Pinsel. Die Haut merkt es.',
        '',
        null,
        { design: at('title', 0.12, 0.1, 0.76, 0.2) },
      ),
    ],
  },
]

export const APP_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'excuse-app-promo',
    niche: 'apps',
    format: 'promo',
    tone: '#2a2522',
    textScale: 1.15,
    photos: photoFiles('fitness-2', 'app-1'),
    next: planned('gymquote', 2),
    title: { en: 'The Monday excuse', de: 'Die Montags-Ausrede' },
    caption: {
      en: 'Which Monday did you mean? #gymmotivation #noexcuses #fitnessapp #monday',
      de: 'Welchen Montag meintest du? #motivation #keineausreden #fitnessapp #montag',
    },
    design: {
      all: {
        ...plain('title', { size: 60, weight: 600 }),
        ...at('title', 0.1, 0.52, 0.8, 0.12),
        ...hideBody(),
      },
    },
    slides: [
      s('“I’ll start on Monday.”', '', '„Ich fange am Montag an.“', ''),
      s('It’s Monday. Open {brand}.', '', 'Es ist Montag. Öffne {brand}.', '', null, {
        design: { ...at('title', 0.12, 0.14, 0.76, 0.12), titleFontSize: 54 },
      }),
    ],
  },
  {
    id: 'storytime-promo',
    niche: 'apps',
    format: 'promo',
    tone: '#000000',
    photos: photoFiles('outdoor-1', 'night-1', 'app-2'),
    next: planned('storytime', 3),
    title: { en: 'Storytime: the drive home', de: 'Storytime: die Heimfahrt' },
    caption: {
      en: 'It took ten minutes and one list. #storytime #overthinking #mentalload #apps',
      de: 'Es brauchte zehn Minuten und eine Liste. #storytime #gedankenkarussell #mentalload #apps',
    },
    design: {
      all: { ...plain('title', { size: 44 }), ...at('title', 0.08, 0.12, 0.84, 0.22), ...hideBody() },
      hook: { ...classic('title', { size: 62, weight: 600 }), ...at('title', 0.06, 0.14, 0.88, 0.24) },
    },
    slides: [
      s(
        'Storytime: I drove home and couldn’t get out of the car',
        '',
        'Storytime: Ich war zu Hause und konnte nicht aussteigen',
        '',
        0,
      ),
      s(
        'Nothing bad had happened.\nMy head was just full.',
        '',
        'Es war nichts passiert.\nMein Kopf war nur voll.',
        '',
        null,
        {
          design: { background: '#000000', imagePlacement: 'none', titleY: 0.4 },
        },
      ),
      s(
        'The dentist. The present.\nThe email. The milk.',
        '',
        'Der Zahnarzt. Das Geschenk.\nDie Mail. Die Milch.',
        '',
        null,
        {
          design: { background: '#000000', imagePlacement: 'none', titleY: 0.4 },
        },
      ),
      s(
        'So I typed it all out.\nEvery single thing.',
        '',
        'Also schrieb ich alles auf.\nWirklich alles.',
        '',
        1,
        {
          design: { ...classic('title', { size: 46, weight: 600 }), ...at('title', 0.08, 0.16, 0.84, 0.22) },
        },
      ),
      s(
        'Now {brand} remembers it.\nAnd I can go inside.',
        '',
        'Jetzt merkt es sich {brand}.\nUnd ich kann reingehen.',
        '',
        2,
        {
          design: at('title', 0.08, 0.12, 0.84, 0.16),
        },
      ),
    ],
  },
]
