/*
 * Builds two slide sets for new parents, one pairing myths with facts and one listing tips. The
 * myth slides go through a small builder that adds extra text layers to an ordinary slide, while
 * the tips use title and body alone. Builder and design are tied together: the layers have fixed
 * positions that fit between the title and body boxes set in `newborn-myths`, and both sides take
 * their label colours from one shared constant. Moving a box on one side means checking the other.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import { at, boxed, hideBody, layer, photoFiles, plain, planned, s } from '../template-blocks.ts'

/**
 * Shared by the "Fact" layer and, through `box` and `color`, by the "Myth" title, so the two
 * labels match. The title repeats weight 700 and size 40 by hand, so a change to either here has
 * to be made there as well. `as const` keeps `look` as the exact literal instead of widening it to
 * `string`.
 */
const LABEL = { look: 'tiktok-box', box: '#f7bb35', color: '#23304f', weight: 700, size: 40 } as const

/** A myth with the fact that replaces it. */
function myth(myth: [en: string, de: string], fact: [en: string, de: string]) {
  // Only the label and the fact travel as title and body; the myth sentence is a layer of its own.
  // From top to bottom the slide reads: title at 0.11 to 0.16, myth at 0.235 to 0.295, "Fact"
  // label at 0.35 to 0.392, body from 0.435. Both arguments are [English, German] tuples, so
  // `fact[0]` and `fact[1]` land in separate language slots and `...myth` fills the first two
  // parameters of `layer`. Swapping a pair would type-check and show the wrong language.
  return s('Myth', fact[0], 'Mythos', fact[1], null, {
    layers: [
      layer(...myth, {
        look: 'tiktok-plain',
        lookAmount: 2,
        size: 30,
        x: 0.14,
        y: 0.235,
        w: 0.72,
        h: 0.06,
      }),
      layer('Fact', 'Fakt', { ...LABEL, x: 0.3, y: 0.35, w: 0.4, h: 0.042 }),
    ],
  })
}

/**
 * In `newborn-myths` the title box is sized for a one-word label, 0.4 wide. The closing question
 * needs more room, so `last` widens it to 0.72 and raises the size from 40 to 52; the hook and the
 * last slide also hide the body, which is empty there. The 8 in `planned` is the hook, six myths
 * and the question. In `new-parent-tips` the hook title carries a colour and the words it belongs
 * to inside double brackets, so a translator must keep the brackets, colour and bar and change
 * only the words.
 */
export const PARENTING_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'newborn-myths',
    niche: 'parenting',
    format: 'myths',
    tone: '#4f7fa8',
    coverArea: [0.08, 0.09, 0.84, 0.34],
    textScale: 1.7,
    photos: photoFiles('mindful-1', 'home-1'),
    next: planned('myths', 8),
    title: { en: 'Newborn myths and facts', de: 'Babymythen und Fakten' },
    caption: {
      en: 'You can’t spoil them with cuddles. #newborn #newmom #parentingtips #babymyths',
      de: 'Mit Kuscheln verwöhnt man niemanden. #neugeborenes #babyzeit #elterntipps #babymythen',
    },
    design: {
      all: {
        background: '#14202e',
        overlay: 'light',
        ...boxed('title', { size: 40, weight: 700, box: LABEL.box, color: LABEL.color }),
        ...at('title', 0.3, 0.11, 0.4, 0.05),
        ...plain('body', { size: 30, weight: 600, amount: 2 }),
        ...at('body', 0.14, 0.435, 0.72, 0.08),
      },
      hook: { overlay: 'none', ...hideBody() },
      last: { overlay: 'none', ...at('title', 0.14, 0.1, 0.72, 0.08), titleFontSize: 52, ...hideBody() },
    },
    slides: [
      s('Newborn myths and facts', '', 'Babymythen und Fakten', ''),
      myth(
        ['“Picking her up spoils her.”', '„Hochnehmen verwöhnt.“'],
        ['Newborns can’t be spoiled with closeness.', 'Nähe kann ein Neugeborenes nicht verwöhnen.'],
      ),
      myth(
        ['“Cold hands, cold baby.”', '„Kalte Hände, kaltes Baby.“'],
        ['Feel the neck or the chest instead.', 'Fühl lieber am Nacken oder an der Brust.'],
      ),
      myth(
        ['“Crying always means hunger.”', '„Weinen heißt immer Hunger.“'],
        ['Sometimes it means: tired, hot or hold me.', 'Manchmal heißt es: müde, zu warm oder halt mich.'],
      ),
      myth(
        ['“Good babies sleep through.”', '„Brave Babys schlafen durch.“'],
        ['Newborns wake to feed. That is healthy.', 'Neugeborene haben nachts Hunger. Das ist gesund.'],
      ),
      myth(
        ['“They can’t see anything yet.”', '„Die sehen doch noch nichts.“'],
        [
          'They see your face when you hold them close.',
          'Dein Gesicht sehen sie, wenn du sie im Arm hältst.',
        ],
      ),
      myth(
        ['“More toys, smarter baby.”', '„Viel Spielzeug macht klug.“'],
        ['Your voice is the best toy in the room.', 'Deine Stimme ist das beste Spielzeug.'],
      ),
      s('Which one did you hear?', '', 'Welchen hast du schon gehört?', ''),
    ],
  },
  {
    id: 'new-parent-tips',
    niche: 'parenting',
    format: 'list',
    tone: '#3d8295',
    coverArea: [0.06, 0.08, 0.88, 0.28],
    photos: photoFiles('home-1', 'pets-1'),
    next: planned('newborn', 7),
    title: { en: 'Tips for the first weeks', de: 'Tipps für die ersten Wochen' },
    caption: {
      en: 'Send this to the friend who hasn’t slept. #newparents #firstweeks #newborn #parenting',
      de: 'Schick das der Freundin, die nicht schläft. #frischeeltern #wochenbett #neugeborenes #elternsein',
    },
    design: {
      all: {
        ...boxed('title', { size: 68, weight: 700, box: '#a6e8ef', color: '#07444c' }),
        ...at('title', 0.1, 0.09, 0.8, 0.07),
        ...boxed('body', { size: 46 }),
        ...at('body', 0.14, 0.175, 0.72, 0.14),
      },
      hook: {
        background: '#0b2f38',
        overlay: 'light',
        ...plain('title', { size: 46, weight: 700, lineHeight: 1.1, amount: 2 }),
        ...hideBody(),
      },
    },
    slides: [
      s(
        '6 things that helped us in the [[#b9f3fb|first weeks]]',
        '',
        '6 Dinge, die uns in den [[#b9f3fb|ersten Wochen]] geholfen haben',
        '',
      ),
      s(
        '1️⃣ Muslins everywhere',
        'One in every room. You’ll need all of them.',
        '1️⃣ Überall Mulltücher',
        'Eins pro Zimmer.\nDu brauchst sie alle.',
      ),
      s(
        '2️⃣ Drink it while it’s hot',
        'The dishes can wait. The coffee can’t.',
        '2️⃣ Trink ihn heiß',
        'Das Geschirr kann warten. Der Kaffee nicht.',
      ),
      s(
        '3️⃣ Night light, not ceiling light',
        'Everyone falls asleep again faster.',
        '3️⃣ Nachtlicht statt Deckenlampe',
        'So schlafen alle schneller wieder ein.',
      ),
      s('4️⃣ Don’t iron anything', 'Dry is smooth enough.', '4️⃣ Bügel gar nichts', 'Trocken ist glatt genug.'),
      s(
        '5️⃣ Out once a day',
        'Even if it’s only around the block.',
        '5️⃣ Einmal am Tag raus',
        'Auch wenn es nur um den Block ist.',
      ),
      s(
        '6️⃣ Say what you need',
        '“Soup, please” works better than “We’re fine”.',
        '6️⃣ Sag, was du brauchst',
        '„Bitte Suppe“ hilft mehr als „Geht schon“.',
      ),
    ],
  },
]
