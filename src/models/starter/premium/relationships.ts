import type { PremiumTemplate } from '../starter-types.ts'
import {
  at,
  boxed,
  hideBody,
  layer,
  photoFiles,
  plain,
  planned,
  SHADED,
  s,
  sticker,
  type,
} from '../template-blocks.ts'

const WHITE_BOX = { look: 'tiktok-box', box: '#ffffff', color: '#000000' } as const

interface Flag {
  flag: [en: string, de: string]
  thought: [en: string, de: string]
  turnedOut: [en: string, de: string]
}

/** A flag, the first thought about it and what it turned out to mean. */
function greenFlag({ flag, thought, turnedOut }: Flag) {
  return s(flag[0], turnedOut[0], flag[1], turnedOut[1], null, {
    layers: [
      layer('First thought', 'Erster Gedanke', {
        ...WHITE_BOX,
        size: 40,
        x: 0.2,
        y: 0.265,
        w: 0.6,
        h: 0.045,
      }),
      layer(...thought, { look: 'tiktok-plain', size: 52, x: 0.14, y: 0.322, w: 0.72, h: 0.055 }),
      layer('In fact', 'In Wahrheit', { ...WHITE_BOX, size: 40, x: 0.2, y: 0.45, w: 0.6, h: 0.045 }),
    ],
  })
}

/** What somebody does who needs time, against what somebody does who doesn't want to. */
function slowOrNot(slow: [en: string, de: string], not: [en: string, de: string], notY = 0.45) {
  return s('Slow burn', not[0], 'Braucht Zeit', not[1], null, {
    design: { bodyY: notY + 0.085 },
    layers: [
      layer(...slow, { look: 'tiktok-plain', size: 26, weight: 500, x: 0.14, y: 0.23, w: 0.72, h: 0.07 }),
      layer('Not interested', 'Kein Interesse', {
        ...WHITE_BOX,
        size: 28,
        x: 0.2,
        y: notY,
        w: 0.6,
        h: 0.033,
      }),
    ],
  })
}

/** The sentence that starts a fight, and one that doesn't. */
function sayInstead(not: [en: string, de: string], instead: [en: string, de: string]) {
  const label = { ...WHITE_BOX, font: 'libre-baskerville', weight: 400, size: 28, h: 0.034 } as const
  return s(not[0], instead[0], not[1], instead[1], 1, {
    layers: [
      layer('❌ Not this', '❌ Nicht so', { ...label, x: 0.16, y: 0.14, w: 0.68 }),
      layer('✅ Say this', '✅ Sag lieber', { ...label, x: 0.16, y: 0.45, w: 0.68 }),
    ],
  })
}

/** Four ideas for one mood, where the photo has room. */
function dates(y: number, mood: [en: string, de: string], en: string, de: string) {
  return s(mood[0], en, mood[1], de, null, {
    design: { ...at('title', 0.08, y, 0.78, 0.065), ...at('body', 0.08, y + 0.075, 0.78, 0.2) },
  })
}

/** The signs from the last place to the first, with how they hold a grudge. */
const ZODIAC: readonly [sign: string, en: string, de: string, enText: string, deText: string][] = [
  [
    'gemini',
    'Gemini',
    'Zwillinge',
    'Forgave you. Then forgot what for.',
    'Hat dir verziehen.\nUnd dann vergessen, was.',
  ],
  [
    'sagittarius',
    'Sagittarius',
    'Schütze',
    'What grudge? Already at the airport.',
    'Welcher Groll? Ist längst am Flughafen.',
  ],
  [
    'aquarius',
    'Aquarius',
    'Wassermann',
    'Turned it into a theory about people.',
    'Hat daraus eine Theorie über Menschen gemacht.',
  ],
  [
    'aries',
    'Aries',
    'Widder',
    'Loud for ten minutes. Then: “Lunch?”',
    'Zehn Minuten laut. Dann: „Mittagessen?“',
  ],
  [
    'libra',
    'Libra',
    'Waage',
    'Understands your side. Is still a little hurt.',
    'Versteht deine Seite. Ist trotzdem gekränkt.',
  ],
  [
    'leo',
    'Leo',
    'Löwe',
    'Accepts apologies.\nPreferably with an audience.',
    'Nimmt Entschuldigungen an.\nGern vor Publikum.',
  ],
  [
    'pisces',
    'Pisces',
    'Fische',
    'Cried, wrote a poem, let it go. Mostly.',
    'Hat geweint, gedichtet, losgelassen. Fast ganz.',
  ],
  [
    'virgo',
    'Virgo',
    'Jungfrau',
    'Still knows the date and your exact words.',
    'Weiß noch das Datum und deinen genauen Satz.',
  ],
  [
    'capricorn',
    'Capricorn',
    'Steinbock',
    'Stays polite. Very, very polite.',
    'Bleibt höflich. Sehr, sehr höflich.',
  ],
  ['cancer', 'Cancer', 'Krebs', '“It’s fine.” It is not fine.', '„Schon gut.“ Es ist nicht gut.'],
  [
    'scorpio',
    'Scorpio',
    'Skorpion',
    'Forgets nothing. Smiles about it.',
    'Vergisst nichts. Und lächelt dabei.',
  ],
  [
    'taurus',
    'Taurus',
    'Stier',
    'You stole one of their fries. In 2019.',
    'Du hast ihm eine Pommes geklaut. 2019.',
  ],
]

export const RELATIONSHIP_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'red-flags-green',
    niche: 'relationships',
    format: 'myths',
    tone: '#d8302c',
    coverArea: [0.06, 0.08, 0.88, 0.2],
    photos: photoFiles('outdoor-1', 'travel-2', 'evening-1'),
    next: planned('flags', 6),
    title: { en: 'Red flags that turned green', de: 'Red Flags, die grün waren' },
    caption: {
      en: 'The second toothbrush got me. #greenflags #dating #relationships #healthylove',
      de: 'Bei der zweiten Zahnbürste war ich hin und weg. #greenflags #dating #beziehung #gesundeliebe',
    },
    design: {
      all: {
        ...SHADED,
        ...boxed('title', { size: 58 }),
        ...at('title', 0.1, 0.08, 0.8, 0.08),
        ...plain('body', { size: 52, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.505, 0.72, 0.1),
      },
      hook: {
        ...plain('title', { size: 48, weight: 700, lineHeight: 1.1 }),
        ...hideBody(),
      },
    },
    slides: [
      s('Red flags that were green', '', 'Red Flags, die grün waren', ''),
      greenFlag({
        flag: ['Texts back hours later', 'Antwortet erst nach Stunden'],
        thought: ['I’m not important.', 'Ich bin nicht wichtig.'],
        turnedOut: [
          'Nobody gets an answer while we sit together.',
          'Wenn wir zusammensitzen,\nwarten alle anderen.',
        ],
      }),
      greenFlag({
        flag: ['Never makes big promises', 'Macht nie große Worte'],
        thought: ['This isn’t serious.', 'Das ist nichts Ernstes.'],
        turnedOut: ['My scarf got its own hook.', 'Mein Schal hat einen festen Platz.'],
      }),
      greenFlag({
        flag: ['Wants to take it slow', 'Will es langsam angehen'],
        thought: ['There is someone else.', 'Da ist noch jemand.'],
        turnedOut: ['There was a second toothbrush. Mine.', 'Da war eine zweite Zahnbürste. Meine.'],
      }),
      greenFlag({
        flag: ['Phone always face down', 'Dreht das Handy immer um'],
        thought: ['Hiding something.', 'Da wird was versteckt.'],
        turnedOut: ['Dinner was just\nfor the two of us.', 'Das Essen gehörte\nnur uns beiden.'],
      }),
      greenFlag({
        flag: ['Needs evenings alone', 'Braucht Abende für sich'],
        thought: ['Tired of me already.', 'Schon genug von mir.'],
        turnedOut: ['Gave me a key anyway.', 'Den Schlüssel bekam ich trotzdem.'],
      }),
    ],
  },
  {
    id: 'slow-burn-or-not',
    niche: 'relationships',
    format: 'compare',
    tone: '#141414',
    coverArea: [0.06, 0.08, 0.88, 0.24],
    textScale: 2,
    photos: photoFiles('evening-1', 'night-1'),
    next: planned('slowburn', 6),
    title: { en: 'Slow burn or not interested?', de: 'Braucht Zeit oder kein Interesse?' },
    caption: {
      en: 'You already know which one it is. #slowburn #dating #situationship #datingadvice',
      de: 'Du weißt längst, welches es ist. #dating #kennenlernen #situationship #datingtipps',
    },
    design: {
      all: {
        ...boxed('title', { size: 28 }),
        ...at('title', 0.2, 0.11, 0.6, 0.04),
        ...plain('body', { size: 26, weight: 600, amount: 1.8 }),
        ...at('body', 0.14, 0.535, 0.72, 0.07),
      },
      hook: {
        ...plain('title', { size: 42, weight: 700, lineHeight: 1.1 }),
        ...plain('body', { size: 26 }),
        ...at('body', 0.1, 0.31, 0.8, 0.04),
      },
    },
    slides: [
      s(
        'Slow burn or not interested?',
        'How to tell',
        'Braucht Zeit oder kein Interesse?',
        'So merkst du es',
      ),
      slowOrNot(
        ['Replies late,\nbut asks about your day', 'Antwortet spät,\nfragt aber nach deinem Tag'],
        ['Replies late, with a thumbs up', 'Antwortet spät, mit Daumen hoch'],
      ),
      slowOrNot(
        ['“Coffee?” turns\ninto three hours', 'Aus „Kaffee?“ werden\ndrei Stunden'],
        ['“Coffee?” never gets a date', '„Kaffee?“ bekommt nie ein Datum'],
      ),
      slowOrNot(
        ['Remembers the film\nyou mentioned once', 'Weiß noch, welchen Film\ndu sehen willst'],
        ['Asks what you do. Again.', 'Fragt, was du arbeitest. Schon wieder.'],
        0.6,
      ),
      slowOrNot(
        ['Sends you a song at six', 'Schickt dir um sechs ein Lied'],
        ['Sends “you up?” at two', 'Schickt um zwei „noch wach?“'],
      ),
      slowOrNot(
        ['“Are you free on Thursday?”', '„Hast du Donnerstag Zeit?“'],
        ['“We should hang out sometime”', '„Wir müssen mal was machen“'],
        0.6,
      ),
    ],
  },
  {
    id: 'if-i-text-you',
    niche: 'relationships',
    format: 'quote',
    tone: '#111111',
    coverArea: [0.08, 0.16, 0.78, 0.34],
    photos: photoFiles('night-1'),
    next: planned('textyou', 1),
    title: { en: 'If I text you first', de: 'Wenn ich dir zuerst schreibe' },
    caption: {
      en: 'Sent at 23:47. Regretted at 23:48. #latenight #texting #feelings #crush',
      de: 'Gesendet um 23:47. Bereut um 23:48. #spätabends #nachricht #gefühle #crush',
    },
    design: {
      all: { ...plain('title', { size: 84 }), ...at('title', 0.14, 0.2, 0.72, 0.2), ...hideBody() },
    },
    slides: [
      s('if i text you first', '', 'wenn ich dir zuerst schreibe', '', 0),
      s('i’m not bored', '', 'dann nicht aus langeweile', '', 0),
      s('i typed it three times', '', 'ich hab’s dreimal neu getippt', '', 0),
      s('and then i kept it small', '', 'und dann ganz klein gemacht', '', 0),
      s(
        'the text',
        'hey, saw a dog today that looked exactly like yours. hope you’re okay :)',
        'die nachricht',
        'hey, hab heute einen hund gesehen, der aussah wie deiner. hoffe, dir geht’s gut :)',
        0,
        {
          design: {
            titleVisible: false,
            bodyVisible: true,
            ...plain('body', { size: 60 }),
            ...at('body', 0.14, 0.16, 0.72, 0.3),
          },
        },
      ),
    ],
  },
  {
    id: 'to-my-love',
    niche: 'relationships',
    format: 'quote',
    tone: '#000000',
    coverArea: [0.08, 0.34, 0.78, 0.3],
    photos: [],
    title: { en: 'To my love', de: 'An meine Liebe' },
    caption: {
      en: 'Write the name on top and send it. #loveletter #foryou #relationships #romance',
      de: 'Name oben drauf und abschicken. #liebesbrief #fürdich #beziehung #romantik',
    },
    design: {
      all: {
        background: '#000000',
        imagePlacement: 'none',
        ...type('title', {
          font: 'libre-baskerville',
          weight: 400,
          size: 40,
          color: '#f2f2f2',
          lineHeight: 1.5,
        }),
        ...at('title', 0.06, 0.46, 0.5, 0.08),
        ...hideBody(),
      },
    },
    slides: [
      s('To my love,', '', 'An meine Liebe,', '', null, {
        design: { titleAlign: 'left', titleFontSize: 72, ...at('title', 0.1, 0.44, 0.7, 0.1) },
      }),
      s('· · ·', '', '· · ·', '', null, {
        design: { ...at('title', 0.35, 0.46, 0.3, 0.08), titleFontSize: 90 },
      }),
      s(
        'The letter',
        'I can’t tell you which day it began. I only know that the kitchen got warmer, the way home got shorter and my name sounds softer when you say it.\n\nStay a little longer.',
        'Der Brief',
        'Ich weiß nicht, an welchem Tag es anfing. Ich weiß nur, dass die Küche wärmer wurde, der Heimweg kürzer und mein Name weicher klingt, wenn du ihn sagst.\n\nBleib noch ein bisschen.',
        null,
        {
          design: {
            titleVisible: false,
            bodyVisible: true,
            ...type('body', {
              font: 'libre-baskerville',
              weight: 400,
              size: 50,
              color: '#f2f2f2',
              lineHeight: 1.5,
            }),
            ...at('body', 0.12, 0.14, 0.76, 0.6),
          },
        },
      ),
    ],
  },
  {
    id: 'morning-texts',
    niche: 'relationships',
    format: 'list',
    tone: '#ece7de',
    coverArea: [0.08, 0.22, 0.84, 0.42],
    photos: [],
    next: planned('paper', 1),
    title: { en: 'Good morning texts', de: 'Guten-Morgen-Nachrichten' },
    caption: {
      en: 'Copy one. I won’t tell. #goodmorningtext #couplegoals #lovenotes #sweet',
      de: 'Klau dir eine. Ich sag nichts. #gutenmorgen #liebe #nachricht #pärchen',
    },
    design: {
      all: {
        background: '#ece7de',
        ...type('title', {
          font: 'libre-baskerville',
          weight: 400,
          size: 72,
          color: '#3a2f2a',
          lineHeight: 1.35,
        }),
        ...at('title', 0.14, 0.32, 0.72, 0.24),
        ...hideBody(),
      },
      hook: {
        ...type('title', {
          font: 'libre-baskerville',
          weight: 400,
          size: 64,
          color: '#6b2415',
          lineHeight: 1.25,
          upper: true,
        }),
      },
    },
    slides: (
      [
        ['Good morning texts to steal', 'Morgengrüße zum Klauen'],
        ['“Good morning.\nThe coffee asked about you.”', '„Guten Morgen. Der Kaffee hat nach dir gefragt.“'],
        ['“I woke up smiling. That’s on you.”', '„Bin lächelnd aufgewacht. Du bist schuld.“'],
        [
          '“No reason. I just wanted to be your first message.”',
          '„Einfach so. Ich wollte deine erste Nachricht sein.“',
        ],
        ['“Big day?\nYou have me on speed dial.”', '„Großer Tag?\nIch drücke beide Daumen.“'],
        ['“Get up slowly.\nThe day can wait for you.”', '„Steh langsam auf.\nDer Tag kann auf dich warten.“'],
      ] as const
    ).map(([en, de]) => s(en, '', de, '', 0)),
  },
  {
    id: 'zodiac-ranked',
    niche: 'relationships',
    format: 'list',
    tone: '#2b2b2d',
    coverArea: [0.08, 0.14, 0.84, 0.5],
    photos: photoFiles('night-1'),
    next: planned('zodiac', 1),
    title: { en: 'Zodiac signs and their grudges', de: 'Sternzeichen und ihr Groll' },
    caption: {
      en: 'Tag a Taurus. Bring fries. #zodiac #astrology #zodiacsigns #taurus',
      de: 'Markier einen Stier. Bring Pommes mit. #sternzeichen #astrologie #horoskop #stier',
    },
    design: {
      all: {
        background: '#2b2b2d',
        overlay: 'light',
        ...type('title', { font: 'libre-baskerville', weight: 400, size: 76 }),
        titleTextLook: 'tiktok-bar',
        titleBoxColor: '#9b2c2c',
        ...at('title', 0.06, 0.09, 0.88, 0.1),
        ...type('body', { weight: 600, size: 56, color: '#f0f0f0', lineHeight: 1.4 }),
        ...at('body', 0.14, 0.22, 0.72, 0.56),
      },
      hook: {
        ...type('title', { weight: 700, size: 76, color: '#ff8a80', lineHeight: 1.15, upper: true }),
        titleTextLook: 'none',
        ...type('body', { size: 48, color: '#e8e8e8', lineHeight: 1.4, upper: true }),
        ...at('body', 0.1, 0.5, 0.8, 0.08),
      },
    },
    stickerDesign: { bodyHeight: 0.2 },
    slides: [
      s(
        'Who holds a grudge the longest?',
        'All signs, from 12 to 1',
        'Wer ist am längsten beleidigt?',
        'Alle Zeichen von 12 bis 1',
        0,
      ),
      ...ZODIAC.map(([sign, en, de, enText, deText], index) => {
        const rank = ZODIAC.length - index
        // With the colon, the number stays in the bar: by itself it would need room that long signs take.
        return s(`#${rank}: ${en}`, enText, `#${rank}: ${de}`, deText, 0, {
          layers: [sticker(`zodiac-badge-${sign}`, { x: 0.3, y: 0.45, w: 0.4, h: 0.32 })],
        })
      }),
    ],
  },
  {
    id: 'say-this-instead',
    niche: 'relationships',
    format: 'mistakes',
    tone: '#1a0b0c',
    coverArea: [0.08, 0.16, 0.84, 0.4],
    textScale: 1.9,
    photos: photoFiles('evening-1', 'night-1'),
    next: planned('roses', 2),
    title: { en: 'Say this instead', de: 'Sag lieber das' },
    caption: {
      en: 'Save this before the next argument. #communication #relationshiptips #couples #healthylove',
      de: 'Speichern, bevor es wieder kracht. #kommunikation #beziehungstipps #paare #gesundeliebe',
    },
    design: {
      all: {
        ...boxed('title', { font: 'libre-baskerville', weight: 400, size: 30 }),
        ...at('title', 0.08, 0.22, 0.84, 0.1),
        ...boxed('body', { font: 'libre-baskerville', weight: 400, size: 30 }),
        ...at('body', 0.08, 0.53, 0.84, 0.12),
      },
      hook: {
        bodyFontSize: 28,
      },
    },
    slides: [
      s('Say this instead', 'for softer arguments', 'Sag lieber das', 'wenn es knirscht', 0),
      sayInstead(
        ['“You never listen.”', '„Du hörst nie zu.“'],
        [
          '“Can I tell you something that matters to me?”',
          '„Darf ich dir was erzählen, das mir wichtig ist?“',
        ],
      ),
      sayInstead(
        ['“Calm down.”', '„Beruhig dich mal.“'],
        ['“I’m here.\nTake your time.”', '„Ich bin da. Lass dir Zeit.“'],
      ),
      sayInstead(
        ['“I’m fine.”', '„Ist schon gut.“'],
        ['“I need ten minutes. Then let’s talk.”', '„Ich brauche zehn Minuten. Dann reden wir.“'],
      ),
      sayInstead(
        ['“You always do this.”', '„Immer machst du das.“'],
        ['“This hurt me today.”', '„Das hat mir heute wehgetan.“'],
      ),
      sayInstead(
        ['“Whatever.”', '„Mir doch egal.“'],
        ['“I’m too tired to be fair. Tomorrow?”', '„Ich bin zu müde, um fair zu sein. Morgen?“'],
      ),
      sayInstead(['“Sorry, but …”', '„Tut mir leid, aber …“'], ['“I’m sorry.”', '„Tut mir leid.“']),
    ],
  },
  {
    id: 'date-ideas-list',
    niche: 'relationships',
    format: 'list',
    tone: '#1b1a4e',
    coverArea: [0.08, 0.53, 0.84, 0.3],
    photos: photoFiles('evening-1', 'night-1'),
    next: planned('dates', 6),
    title: { en: '20 date ideas', de: '20 Ideen für ein Date' },
    caption: {
      en: 'Send this and add a number. #dateideas #datenight #couplethings #thingstodo',
      de: 'Weiterschicken und eine Nummer dazu. #dateideen #datenight #paarzeit #unternehmungen',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 76, weight: 700, color: '#ffdc4a', align: 'left', lineHeight: 1.1 }),
        ...plain('body', { size: 50, weight: 600, align: 'left', lineHeight: 1.24 }),
      },
      hook: { titleAlign: 'center', titleColor: '#ffffff', ...hideBody() },
    },
    slides: [
      s('20 date ideas for every mood', '', '20 Date-Ideen für jede Laune', ''),
      dates(
        0.42,
        ['Under the lights', 'Unter Lichtern'],
        '1. Open-air cinema\n2. Rooftop lemonade\n3. Dance outside\n4. Street food crawl',
        '1. Freiluftkino\n2. Limo auf dem Dach\n3. Draußen tanzen\n4. Streetfood-Tour',
      ),
      dates(
        0.09,
        ['Near water', 'Am Wasser'],
        '5. Rent a boat\n6. Skip stones\n7. Sunrise swim\n8. Watch the ducks',
        '5. Boot leihen\n6. Steine hüpfen lassen\n7. Schwimmen um sechs\n8. Enten zusehen',
      ),
      dates(
        0.09,
        ['Staying in', 'Zu Hause'],
        '9. Swap favorite records\n10. Cook without a recipe\n11. Build a fort\n12. Write love letters',
        '9. Lieblingsplatten tauschen\n10. Ohne Rezept kochen\n11. Höhle bauen\n12. Briefe schreiben',
      ),
      dates(
        0.59,
        ['Far out', 'Weit draußen'],
        '13. Count shooting stars\n14. Camp one night\n15. Hike at sunset\n16. Breakfast on rocks',
        '13. Sternschnuppen zählen\n14. Eine Nacht zelten\n15. Im Abendrot wandern\n16. Frühstück im Gras',
      ),
      dates(
        0.09,
        ['Nearly free', 'Fast umsonst'],
        '17. Market fruit tasting\n18. Photo booth\n19. Last tram ride\n20. You choose',
        '17. Obst probieren\n18. Fotoautomat\n19. Letzte Straßenbahn\n20. Du entscheidest',
      ),
    ],
  },
]
