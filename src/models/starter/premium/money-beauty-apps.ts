/*
 * Defines slide sets for money, beauty and apps as three separate read-only lists, two sets in
 * each. The entries share one shape: helper calls are spread into `design.all`, the hook or a
 * single slide overrides parts of that, and `s` takes English title and body before the German
 * pair. Nothing here changes after loading, and no list depends on another. The three promo sets
 * carry `{brand}` in their last slide as literal text that this code does not fill in, so the
 * token has to stay spelled the same in both languages.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import { at, boxed, emoji, hideBody, photoFiles, plain, planned, SHADED, s } from '../template-blocks.ts'

/**
 * Both sets stack a title over a body on the same grid: the title starts at 0.09 and is 0.07 high,
 * so it ends at 0.16, just above the body at 0.165. A taller title box would run into the body.
 * SHADED comes first so that later keys win, and the hook sets the overlay back to `none` and
 * hides the body, because its body strings are empty. Numbers are typed by hand: `spending-rules`
 * promises 4 rules, plans 5 slides with the hook, and its caption points to rule four, the coat,
 * so reordering the rules means editing the caption too.
 */
export const MONEY_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'stop-raiding-savings',
    niche: 'money',
    format: 'list',
    tone: '#1c46c9',
    coverArea: [0.06, 0.08, 0.88, 0.25],
    photos: photoFiles('money-1', 'food-1', 'money-2', 'outdoor-1'),
    next: planned('savings', 7),
    title: { en: 'Stop raiding your savings', de: 'Hände weg vom Ersparten' },
    caption: {
      en: 'Mine is called “Lisbon in May”. #savingmoney #budgeting #moneytips #personalfinance',
      de: 'Meins heißt „Lissabon im Mai“. #sparen #haushaltsbuch #geldtipps #finanzen',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 76, weight: 700, color: '#ffe36b', lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.07),
        ...plain('body', { size: 48, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.165, 0.72, 0.1),
      },
      hook: { overlay: 'none', ...hideBody() },
    },
    slides: [
      s('Stop raiding your savings', '', 'Hände weg vom Ersparten', ''),
      s(
        '1. Give it a name',
        '“Lisbon in May” is hard to spend on pizza.',
        '1. Gib ihm einen Namen',
        '„Lissabon im Mai“ gibt man nicht für Pizza aus.',
      ),
      s(
        '2. Sleep on it',
        'Leave it in the basket tonight.',
        '2. Schlaf drüber',
        'Bis morgen bleibt es im Korb.',
      ),
      s(
        '3. Hide the account',
        'Another bank. No card for it.',
        '3. Versteck das Konto',
        'Andere Bank, keine Karte.',
        null,
        { layers: [emoji('🏦', 0.12, 0.42, 84, -8), emoji('🔒', 0.79, 0.42, 84, 8)] },
      ),
      s(
        '4. Keep a fun jar',
        'This one may be empty by Friday.',
        '4. Ein Glas für Spaß',
        'Das darf am Freitag leer sein.',
      ),
      s(
        '5. Save on payday',
        'First the transfer, then the groceries.',
        '5. Spar am Zahltag',
        'Erst überweisen, dann einkaufen.',
      ),
      s(
        'Already took some?',
        'Put some back each week. It regrows.',
        'Schon geplündert?',
        'Leg etwas nach. Es wächst wieder.',
        null,
        { layers: [emoji('💧', 0.12, 0.56, 84, -8), emoji('☀️', 0.79, 0.56, 84, 8)] },
      ),
    ],
  },
  {
    id: 'spending-rules',
    niche: 'money',
    format: 'list',
    tone: '#cf2f22',
    coverArea: [0.06, 0.08, 0.88, 0.21],
    photos: photoFiles('money-1', 'money-2', 'evening-1'),
    next: planned('spending', 5),
    title: { en: 'Spending rules I keep', de: 'Regeln fürs Geldausgeben' },
    caption: {
      en: 'Rule four bought me a coat. #spendingrules #mindfulspending #moneymindset #budget',
      de: 'Regel vier hat mir einen Mantel gekauft. #geldregeln #bewusstkaufen #geldmindset #budget',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 76, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.07),
        ...plain('body', { size: 48, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.165, 0.72, 0.1),
      },
      hook: { overlay: 'none', ...hideBody() },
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
      ),
    ],
  },
]

/**
 * Both sets put their whole message in a boxed title and hide the body, which is why the second
 * and fourth strings of every slide are empty; text added there would also need the `hideBody()`
 * spread removed and a place for the body. The tips in `pretty-on-a-budget` can run to two lines,
 * so its title box is 0.2 high at size 68, against 0.12 at size 84 in the promo. Its count lives
 * in several places: 8 in both hook titles, the numbers 1 to 8 in both languages, and 9 in
 * `planned`, which is the hook plus eight tips.
 */
export const BEAUTY_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'skin-check-promo',
    niche: 'beauty',
    format: 'promo',
    tone: '#bdb3a9',
    coverArea: [0.06, 0.08, 0.88, 0.28],
    photos: photoFiles('skincare-1', 'app-1'),
    next: planned('skincheck', 2),
    title: { en: 'What does your skin need?', de: 'Was braucht deine Haut?' },
    caption: {
      en: 'Before the next cream moves in. #skincare #skintype #beautytips #skincheck',
      de: 'Bevor die nächste Creme einzieht. #hautpflege #hauttyp #beautytipps #hautcheck',
    },
    design: {
      all: { ...boxed('title', { size: 84 }), ...at('title', 0.14, 0.09, 0.72, 0.12), ...hideBody() },
    },
    slides: [
      s(
        'I own six creams and still don’t know my skin type',
        '',
        'Ich habe sechs Cremes und kenne meinen Hauttyp nicht',
        '',
      ),
      s('Then I asked {brand}. Now I own two.', '', 'Dann habe ich {brand} gefragt. Jetzt sind es zwei.', ''),
    ],
  },
  {
    id: 'pretty-on-a-budget',
    niche: 'beauty',
    format: 'list',
    tone: '#ee3b24',
    coverArea: [0.06, 0.08, 0.88, 0.23],
    photos: photoFiles('skincare-1', 'skincare-2', 'mindful-1'),
    next: planned('budget', 9),
    title: { en: 'Feeling pretty on a budget', de: 'Schön fühlen für wenig Geld' },
    caption: {
      en: 'The flowers are for you. #beautyonabudget #selfcare #thatgirl #beautytips',
      de: 'Die Blumen sind für dich. #beautytipps #selfcare #günstig #schönfühlen',
    },
    design: {
      all: { ...boxed('title', { size: 68 }), ...at('title', 0.14, 0.09, 0.72, 0.2), ...hideBody() },
    },
    slides: [
      s('8 ways to feel pretty on a budget', '', '8 Wege, dich für wenig Geld schön zu fühlen', ''),
      s('1. Wear the good necklace on a Tuesday.', '', '1. Trag die gute Kette an einem Dienstag.', ''),
      s('2. Find one nail color and stay loyal.', '', '2. Finde einen Nagellack und bleib ihm treu.', ''),
      s('3. Do your make-up by the window.', '', '3. Schmink dich am Fenster.', ''),
      s('4. Iron the old shirt. It looks new.', '', '4. Bügel das alte Hemd. Es sieht neu aus.', ''),
      s(
        '5. Keep a bar of soap between your clothes.',
        '',
        '5. Leg ein Stück Seife zwischen die Kleider.',
        '',
      ),
      s('6. Buy the small bouquet.\nFor yourself.', '', '6. Kauf den kleinen Strauß.\nFür dich.', ''),
      s('7. Put perfume on your scarf. It stays.', '', '7. Sprüh das Parfüm auf den Schal. Es bleibt.', ''),
      s('8. Wash your brushes. Your skin notices.', '', '8. Wasch deine Pinsel. Die Haut merkt es.', ''),
    ],
  },
]

/**
 * In `storytime-promo` the slide position and the photo number differ. Slides 1, 4 and 5 pass 0, 1
 * and 2, matching the three names in `photos`, while slides 2 and 3 pass null and set
 * `imagePlacement` to `none` over black. That is why `planned` says 3 although there are five
 * slides. Inserting another black slide leaves those numbers as they are; a new photo slide needs
 * its own. On the black slides `titleY: 0.38` replaces only the vertical start of 0.1: with the
 * height of 0.22 the box runs from 0.38 to 0.60, near the middle, and keeps its side margins.
 */
export const APP_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'excuse-app-promo',
    niche: 'apps',
    format: 'promo',
    tone: '#2a2522',
    coverArea: [0.08, 0.5, 0.84, 0.34],
    photos: photoFiles('fitness-2', 'app-1'),
    next: planned('gymquote', 2),
    title: { en: 'The Monday excuse', de: 'Die Montags-Ausrede' },
    caption: {
      en: 'Which Monday did you mean? #gymmotivation #noexcuses #fitnessapp #monday',
      de: 'Welchen Montag meintest du? #motivation #keineausreden #fitnessapp #montag',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 104, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...at('title', 0.14, 0.09, 0.72, 0.12),
        ...hideBody(),
      },
    },
    slides: [
      s('“I’ll start on Monday.”', '', '„Ich fange am Montag an.“', ''),
      s('It’s Monday. Open {brand}.', '', 'Es ist Montag. Öffne {brand}.', ''),
    ],
  },
  {
    id: 'storytime-promo',
    niche: 'apps',
    format: 'promo',
    tone: '#000000',
    coverArea: [0.06, 0.09, 0.88, 0.36],
    photos: photoFiles('outdoor-1', 'night-1', 'app-2'),
    next: planned('storytime', 3),
    title: { en: 'Storytime: the drive home', de: 'Storytime: die Heimfahrt' },
    caption: {
      en: 'It took ten minutes and one list. #storytime #overthinking #mentalload #apps',
      de: 'Es brauchte zehn Minuten und eine Liste. #storytime #gedankenkarussell #mentalload #apps',
    },
    design: {
      all: {
        ...plain('title', { size: 76, weight: 700 }),
        ...at('title', 0.14, 0.1, 0.72, 0.22),
        ...hideBody(),
      },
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
          design: { background: '#000000', imagePlacement: 'none', titleY: 0.38 },
        },
      ),
      s(
        'The dentist. The present.\nThe email. The milk.',
        '',
        'Der Zahnarzt. Das Geschenk.\nDie Mail. Die Milch.',
        '',
        null,
        {
          design: { background: '#000000', imagePlacement: 'none', titleY: 0.38 },
        },
      ),
      s(
        'So I typed it all out.\nEvery single thing.',
        '',
        'Also schrieb ich alles auf.\nWirklich alles.',
        '',
        1,
      ),
      s(
        'Now {brand} remembers it.\nAnd I can go inside.',
        '',
        'Jetzt merkt es sich {brand}.\nUnd ich kann reingehen.',
        '',
        2,
      ),
    ],
  },
]
