/*
 * Answers three AI tasks with fixed data: the reading of a template, the writing of slide texts
 * and their rewriting. A request is matched by its task name, and its counts, positions and
 * language alone decide what comes back, with no randomness or clock involved. Blueprint slides
 * draw their role, text zone and decorations from their position, while texts are taken in turn
 * from a short list per language. Together the samples cover front and behind placement, repeated
 * decorations and both text zones.
 */
import type { AiRequest, OfflineAnswers } from '../../src/models/ai/structured-task.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import type { Blueprint, BlueprintSlide } from '../../src/models/references/blueprint.ts'
import type { Decoration } from '../../src/models/references/decorations.ts'
import type { ObservedImageStyle } from '../../src/models/slide/slide-types.ts'

/** Makes a whole own version possible without any provider, always with the same result. */
export const offlineRemixAnswers: OfflineAnswers = {
  switches: ['RADAREZ_REMIX_STUB', 'RADAREZ_AI_STUB'],
  // A task without an entry gives null instead of an invented answer. `engine` is spread in last,
  // so the answer stays marked as a stub whatever the builder returned.
  answer(request) {
    const answers: Readonly<Record<string, (request: AiRequest) => JsonRecord>> = {
      reference: ({ imageCount, sourcePositions, sourceSlideCount }) => ({
        blueprint: stubBlueprint(imageCount, sourcePositions, sourceSlideCount),
        model: null,
      }),
      'remix-slides': stubTexts,
      'remix-rewrite': stubRewrite,
    }
    const answer = answers[request.task ?? '']
    return answer ? { ...answer(request), engine: 'qa-stub' } : null
  },
}

/**
 * The blueprint and its slides all refer to this one object, so changing it in one place would
 * change it everywhere.
 */
const imageStyle: ObservedImageStyle = {
  medium: 'photo',
  technique: 'soft natural light, shallow depth of field',
  texture: 'smooth',
  edges: 'soft',
  palette: ['#20242b', '#f3efe7', '#c9a46a'],
  lighting: 'warm window light',
  contrast: 'medium',
  detailLevel: 'medium',
  composition: 'subject centred with calm space for text',
  avoid: ['text in the image'],
  confidence: 0.9,
  missingEvidence: [],
}

/**
 * The numbers are shares of the slide from 0 to 1, the unit in which stickers are planned.
 */
type Box = [x: number, y: number, w: number, h: number]

function decoration(
  kind: Decoration['kind'],
  description: string,
  [x, y, w, h]: Box,
  rest: Partial<Decoration> = {},
): Decoration {
  // `rest` comes last so that it can replace the defaults: an unrotated decoration in front,
  // without a colour.
  return { kind, description, x, y, w, h, rotation: 0, placement: 'front', color: null, ...rest }
}

/**
 * One constant for both notes keeps their descriptions identical to the letter; a difference in
 * wording could turn them into two stickers.
 */
const paperNote = 'small white torn paper note with ragged top edge, slightly crumpled'

/** Slides take them in turn. The paper note comes twice and is made once; the logo must never be made. */
const decorations: readonly Decoration[][] = [
  [
    decoration('torn-paper', paperNote, [0.3, 0.36, 0.38, 0.25], { rotation: -4 }),
    decoration('circle', 'red hand-drawn circle', [0.58, 0.1, 0.3, 0.12], { color: '#e5484d' }),
  ],
  [
    decoration(
      'icon',
      'golden zodiac archer symbol inside a thin circle with tiny stars',
      [0.42, 0.72, 0.18, 0.14],
    ),
    decoration('arrow', 'curved hand-drawn arrow pointing right', [0.1, 0.62, 0.26, 0.1], {
      rotation: 12,
      color: '#ffd23f',
    }),
  ],
  [
    decoration('emoji-art', 'glossy yellow star emoji with a soft highlight', [0.7, 0.7, 0.18, 0.14], {
      rotation: 8,
    }),
    decoration('underline', 'yellow marker underline', [0.2, 0.3, 0.5, 0.05], {
      rotation: -2,
      placement: 'behind',
      color: '#ffd23f',
    }),
    decoration('sticker', 'TikTok logo sticker', [0.05, 0.05, 0.1, 0.08]),
  ],
  [
    decoration('torn-paper', paperNote, [0.08, 0.64, 0.34, 0.22], { rotation: 6 }),
    decoration('badge', 'round mint green badge with a scalloped edge', [0.72, 0.08, 0.2, 0.16], {
      rotation: -10,
    }),
  ],
]

/**
 * Positions count from 1. Given ones win over `imageCount`, so a request for slides 3 and 4 of a
 * longer template gets the roles and decorations of those slides, not of slides 1 and 2.
 */
function stubBlueprint(imageCount = 2, given?: unknown, slideCount?: unknown): Partial<Blueprint> {
  const positions =
    Array.isArray(given) && given.length > 0
      ? given.map(Number)
      : Array.from({ length: imageCount }, (_, index) => index + 1)
  // A missing, zero or unreadable count falls back to the number of positions. With positions 3
  // and 4 and a count of 6, neither slide is taken for the last one.
  const total = Number(slideCount) || positions.length
  return {
    title: 'QA',
    theme: 'photo',
    background: '#20242b',
    ink: '#ffffff',
    accent: '#c9a46a',
    align: 'center',
    layout: 'editorial',
    styleSummary: 'Warm interior photos with hand-made decorations.',
    howWorks: 'One idea per slide.',
    imageStyle,
    slides: positions.map((position) => stubSlide(position, total)),
  }
}

/** What it says of every slide, in whatever language. */
export const STUB_MEANING = 'Ein Beispiel für mehr Platz zu Hause.'

/**
 * The first position is tested before the last, so a deck of one slide opens with a hook and has
 * no call to action. Decorations repeat after four slides: position 5 gives (5 - 1) % 4 = 0, the
 * first set again.
 */
function stubSlide(position: number, total: number): BlueprintSlide {
  const isFirst = position === 1
  const meaning = STUB_MEANING
  return {
    role: isFirst ? 'hook' : position === total ? 'cta' : 'value',
    purpose: isFirst ? 'Opens with a promise' : 'Shows one example',
    subject: 'a cosy room corner',
    imageBrief: 'A calm, cosy room corner in warm light with space for text.',
    imageStyle,
    content: {
      sourceLanguage: 'en',
      visibleText: null,
      meaning,
      naturalTranslation: meaning,
      intent: isFirst ? 'hook' : 'teaching',
      uncertainty: '',
    },
    visual: {
      layout: 'editorial',
      textZone: position % 2 === 1 ? 'top' : 'bottom',
      imagePlacement: 'full',
      titleFontStyle: 'editorial',
      bodyFontStyle: 'classic',
    },
    decorations: decorations[(position - 1) % decorations.length],
  }
}

const titles = {
  de: [
    '3 Ecken, die dein Zuhause größer wirken lassen',
    'Die Nische unter der Treppe',
    'Ein Spiegel gegenüber dem Fenster',
    'Die leere Wand über dem Sofa',
    'Kleine Lampen statt Deckenlicht',
    'Folge für Teil zwei',
  ],
  en: [
    '3 corners that make your home feel bigger',
    'The nook under the stairs',
    'A mirror facing the window',
    'The empty wall above the sofa',
    'Small lamps instead of ceiling light',
    'Follow for part two',
  ],
}

/**
 * The second variant starts one title later, so both differ on each slide while the result stays
 * the same on every run. With six titles, index 5 and shift 1 come back to the first one. A
 * language other than `de` gets the English list.
 */
function stubTexts({ language, slideCount = 2, variants }: AiRequest): JsonRecord {
  const texts = titles[language === 'de' ? 'de' : 'en']
  const written = [0, 1].map((shift) => ({
    slides: Array.from({ length: slideCount }, (_, index) => ({
      title: texts[(index + shift) % texts.length],
      body: '',
      imageSubject: 'cosy room corner in warm light',
    })),
  }))
  // `slides` repeats the first variant, the same relation that `WrittenTexts` has between its two
  // fields.
  return {
    slides: written[0]!.slides,
    variants: written.slice(0, variants === 2 ? 2 : 1),
    musicMood: 'calm lo-fi',
  }
}

function stubRewrite({ slides }: AiRequest): JsonRecord {
  // The key goes back unchanged, because the rewritten slide is matched by it. The added dot makes
  // the title differ from the current one, and a slide without a title becomes `Neu ·`. The empty
  // body is an answer too and replaces the current body.
  return {
    slides: recordsOf(slides).map(({ key, current }) => ({
      key,
      title: `${recordOf(current).title || 'Neu'} ·`,
      body: '',
    })),
  }
}
