/*
 * Builds the slide templates of the faith niche, most of whose slides pair a Bible verse with its
 * reference in English and German. Small functions turn such a pair into a slide, and they differ
 * in where the reference goes and in whether the verse sits in the title or in the body. They rely
 * on the template around them, which hides the body for all slides and sets the font and size,
 * while they add the position. All of it is computed once, when the module loads.
 */
import type { PremiumTemplate } from '../starter-types.ts'
import { at, hideBody, photoFiles, plain, planned, SHADED, s, type } from '../template-blocks.ts'

/**
 * Spread into at behind the name of the text block, so the order has to match that function's
 * parameters. The fixed length of four is what lets the compiler accept the spread. All members
 * are plain numbers, so swapping two of them compiles and simply moves the text. Most places are
 * centred: in [0.17, 0.36, 0.66, 0.12] the text runs from 0.17 to 0.83.
 */
type Place = [x: number, y: number, width: number, height: number]

// Verses in the wording of the King James Version and of Luther's Bible of 1912.

/** A verse under its reference. */
function verse(place: Place, enReference: string, en: string, deReference: string, de: string) {
  // Reference and verse are joined by a line break into one title, and the body stays empty
  // because the template hides it. Both lines therefore share one font, size and box. The verse
  // may hold breaks of its own: Isaiah 40:8 has four lines and becomes a title of five. The
  // references are passed separately for each language since the numbering can differ, as in Psalm
  // 46:10 and Psalm 46,11. The place replaces the title position in design.all.
  return s(`${enReference}\n${en}`, '', `${deReference}\n${de}`, '', null, { design: at('title', ...place) })
}

/** A verse above its reference. */
function candleVerse(
  photo: number,
  place: Place,
  enReference: string,
  en: string,
  deReference: string,
  de: string,
) {
  // The parameters keep the order of verse, reference before text, although the slide shows them
  // the other way round. Passing them in reading order would compile, all being strings, and put
  // the reference on top. The photo is an explicit index here, because the slides don't follow the
  // photos one by one: nine slides use the indexes 0 to 7, and 0 serves both the opening slide and
  // Psalm 30:5.
  return s(`${en}\n${enReference}`, '', `${de}\n${deReference}`, '', photo, { design: at('title', ...place) })
}

/** A page with a verse, its reference below. */
function page(enReference: string, en: string, deReference: string, de: string) {
  // Here the verse is the body and the reference is the title, so the two can have different
  // sizes, 72 and 44 in the template that uses it. That template hides the body, hence
  // bodyVisible. The title has to move too: its shared box runs from 0.38 to 0.68 and would cover
  // part of the body at 0.28 to 0.52, so it goes below, to 0.62.
  return s(enReference, en, deReference, de, null, {
    design: {
      bodyVisible: true,
      ...at('body', 0.14, 0.28, 0.72, 0.24),
      ...at('title', 0.2, 0.62, 0.6, 0.05),
    },
  })
}

/**
 * The first template has ten slides and gives 10 to planned, and none of its slides names a photo,
 * so a new verse means checking that number. The last one has no photos at all: its photos list is
 * empty, next is left out and imagePlacement is none. It still sets a font for the body before
 * hiding it, because the slides made by page show the body again and take their font from there.
 * Its first and last slide carry the same sentence, the last one larger and in a wider box.
 */
export const FAITH_TEMPLATES: readonly PremiumTemplate[] = [
  {
    id: 'verses-blue-hour',
    niche: 'faith',
    format: 'quote',
    tone: '#1d2a3c',
    coverArea: [0.08, 0.1, 0.84, 0.3],
    textScale: 1.8,
    photos: photoFiles('evening-1', 'selfgrowth-1', 'mindful-2'),
    next: planned('dusk', 10),
    title: { en: 'Verses for the blue hour', de: 'Verse für die blaue Stunde' },
    caption: {
      en: 'Keep one for tonight. #bibleverse #faith #eveningprayer #hope',
      de: 'Nimm einen mit in die Nacht. #bibelvers #glaube #abendgebet #hoffnung',
    },
    design: {
      all: {
        ...SHADED,
        ...plain('title', { size: 34 }),
        ...at('title', 0.15, 0.4, 0.7, 0.16),
        ...hideBody(),
      },
    },
    slides: [
      s('Verses for the blue hour', '', 'Verse für die blaue Stunde', '', null, {
        design: { titleFontWeight: 700 },
      }),
      verse(
        [0.06, 0.15, 0.56, 0.16],
        'Psalm 121:1',
        'I will lift up mine eyes unto the hills.',
        'Psalm 121,1',
        'Ich hebe meine Augen auf zu den Bergen.',
      ),
      verse(
        [0.17, 0.36, 0.66, 0.12],
        'Psalm 46:10',
        'Be still, and know that I am God.',
        'Psalm 46,11',
        'Seid stille und erkennet, dass ich Gott bin.',
      ),
      verse(
        [0.17, 0.16, 0.66, 0.12],
        'Psalm 19:1',
        'The heavens declare the glory of God.',
        'Psalm 19,2',
        'Die Himmel erzählen die Ehre Gottes.',
      ),
      verse(
        [0.17, 0.15, 0.66, 0.12],
        'Psalm 23:2',
        'He leadeth me beside the still waters.',
        'Psalm 23,2',
        'Er führet mich zum frischen Wasser.',
      ),
      verse(
        [0.17, 0.14, 0.66, 0.16],
        'Psalm 147:4',
        'He telleth the number of the stars; he calleth them all by their names.',
        'Psalm 147,4',
        'Er zählt die Sterne und nennt sie alle mit Namen.',
      ),
      verse(
        [0.17, 0.14, 0.66, 0.16],
        'Psalm 27:1',
        'The Lord is my light and my salvation; whom shall I fear?',
        'Psalm 27,1',
        'Der Herr ist mein Licht und mein Heil; vor wem sollte ich mich fürchten?',
      ),
      verse(
        [0.17, 0.6, 0.66, 0.14],
        'Psalm 37:5',
        'Commit thy way unto the Lord; trust also in him.',
        'Psalm 37,5',
        'Befiehl dem Herrn deine Wege und hoffe auf ihn.',
      ),
      verse(
        [0.17, 0.16, 0.66, 0.16],
        'Isaiah 40:8',
        'The grass withereth,\nthe flower fadeth:\nbut the word of our God\nshall stand for ever.',
        'Jesaja 40,8',
        'Das Gras verdorrt,\ndie Blume verwelkt;\naber das Wort unsres\nGottes bleibt ewiglich.',
      ),
      verse(
        [0.17, 0.18, 0.66, 0.14],
        'Matthew 6:26',
        'Your heavenly Father feedeth them.',
        'Matthäus 6,26',
        'Euer himmlischer Vater nährt sie doch.',
      ),
    ],
  },
  {
    id: 'verses-candlelight',
    niche: 'faith',
    format: 'quote',
    tone: '#1b1611',
    coverArea: [0.08, 0.1, 0.84, 0.3],
    textScale: 2,
    photos: photoFiles('night-1', 'mindful-1'),
    next: planned('chapel', 8),
    title: { en: 'Verses by candlelight', de: 'Verse bei Kerzenlicht' },
    caption: {
      en: 'Light a candle for someone. #bibleverses #prayer #candlelight #faith',
      de: 'Zünd eine Kerze für jemanden an. #bibelverse #gebet #kerzenlicht #glaube',
    },
    design: {
      all: {
        ...plain('title', { size: 28, weight: 600, amount: 0.5 }),
        ...at('title', 0.27, 0.44, 0.46, 0.14),
        ...hideBody(),
      },
    },
    slides: [
      s('For everyone who is praying in the dark', '', 'Für alle, die im Dunkeln beten', '', 0, {
        design: { titleFontWeight: 700 },
      }),
      candleVerse(
        1,
        [0.2, 0.17, 0.6, 0.14],
        'Psalm 119:105',
        'Thy word is a lamp unto my feet, and a light unto my path.',
        'Psalm 119,105',
        'Dein Wort ist meines Fußes Leuchte und ein Licht auf meinem Wege.',
      ),
      candleVerse(
        2,
        [0.2, 0.17, 0.6, 0.12],
        'John 1:5',
        'And the light shineth in darkness.',
        'Johannes 1,5',
        'Und das Licht scheint in der Finsternis.',
      ),
      candleVerse(
        3,
        [0.2, 0.17, 0.6, 0.12],
        'Matthew 5:14',
        'Ye are the light of the world.',
        'Matthäus 5,14',
        'Ihr seid das Licht der Welt.',
      ),
      candleVerse(
        4,
        [0.2, 0.12, 0.6, 0.14],
        '1 Corinthians 13:13',
        'And now abideth faith, hope, charity, these three.',
        '1. Korinther 13,13',
        'Nun aber bleibt Glaube, Hoffnung, Liebe, diese drei.',
      ),
      candleVerse(
        5,
        [0.2, 0.38, 0.6, 0.12],
        'Psalm 46:1',
        'God is our refuge and strength.',
        'Psalm 46,2',
        'Gott ist unsre Zuversicht und Stärke.',
      ),
      candleVerse(
        6,
        [0.24, 0.6, 0.52, 0.14],
        'Revelation 3:20',
        'Behold, I stand at the door, and knock.',
        'Offenbarung 3,20',
        'Siehe, ich stehe vor der Tür und klopfe an.',
      ),
      candleVerse(
        0,
        [0.2, 0.17, 0.6, 0.14],
        'Psalm 30:5',
        'Weeping may endure for a night, but joy cometh in the morning.',
        'Psalm 30,6',
        'Den Abend lang währet das Weinen, aber des Morgens ist Freude.',
      ),
      s(
        'Send this to someone who needs a little light',
        '',
        'Schick das jemandem, der etwas Licht braucht',
        '',
        7,
        {
          design: { ...at('title', 0.2, 0.17, 0.6, 0.12), titleFontSize: 36 },
        },
      ),
    ],
  },
  {
    id: 'verses-white-page',
    niche: 'faith',
    format: 'notes',
    tone: '#ffffff',
    coverArea: [0.1, 0.28, 0.8, 0.4],
    photos: [],
    title: { en: 'You are not alone', de: 'Du bist nicht allein' },
    caption: {
      en: 'Read them slowly. #bibleverse #comfort #faith #notalone',
      de: 'Lies sie langsam. #bibelvers #trost #glaube #nichtallein',
    },
    design: {
      all: {
        background: '#ffffff',
        imagePlacement: 'none',
        ...type('title', {
          font: 'libre-baskerville',
          weight: 400,
          size: 44,
          color: '#151515',
          lineHeight: 1.4,
        }),
        ...at('title', 0.28, 0.38, 0.44, 0.3),
        ...type('body', {
          font: 'libre-baskerville',
          weight: 400,
          size: 72,
          color: '#151515',
          lineHeight: 1.4,
        }),
        ...hideBody(),
      },
    },
    slides: [
      s('You are not alone in this.', '', 'Du bist damit nicht allein.', ''),
      page(
        'Isaiah 41:10',
        'Fear thou not; for I am with thee.',
        'Jesaja 41,10',
        'Fürchte dich nicht, ich bin mit dir.',
      ),
      page(
        'Psalm 23:4',
        'I will fear no evil: for thou art with me.',
        'Psalm 23,4',
        '… fürchte ich kein Unglück; denn du bist bei mir.',
      ),
      page(
        'Matthew 28:20',
        'Lo, I am with you alway, even unto the end of the world.',
        'Matthäus 28,20',
        'Siehe, ich bin bei euch alle Tage bis an der Welt Ende.',
      ),
      s('You are not alone in this.', '', 'Du bist damit nicht allein.', '', null, {
        design: { ...at('title', 0.14, 0.34, 0.72, 0.2), titleFontSize: 90 },
      }),
    ],
  },
]
