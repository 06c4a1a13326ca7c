import { isRecord, type JsonRecord, listOf, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'

// Short labels for captured posts, chosen by the language model of the Mac. It is shown choices that describe
// themselves; the service stores the words that research uses.

interface LabelField {
  description: string
  /** Stored word by choice. */
  choices: Readonly<Record<string, string>>
}

const same = (...choices: string[]) => Object.fromEntries(choices.map((choice) => [choice, choice]))

const fields: Readonly<Record<string, LabelField>> = {
  hookType: {
    description:
      'How the first line hooks the viewer. relatable-scene: POV / "when you" scenario. story-tease: start of a personal story. bold-claim: strong absolute statement. contrarian-take: against common opinion or myth. mistake-warning: warns about errors or what to stop. numbered-list: a number of tips/things. question: asks the viewer. before-after: then vs now. curiosity-gap: withholds a secret/reason. result-proof: shows a concrete achieved result. none: no clear hook.',
    choices: {
      'relatable-scene': 'pov',
      'story-tease': 'story',
      'bold-claim': 'bold-claim',
      'contrarian-take': 'contrarian',
      'mistake-warning': 'mistake',
      'numbered-list': 'list',
      question: 'question',
      'before-after': 'before-after',
      'curiosity-gap': 'curiosity',
      'result-proof': 'result',
      none: 'unknown',
    },
  },
  format: {
    description:
      'The carousel format. listicle: list of tips or items. storytime: a personal story. transformation: before/after change. comparison: this vs that. tutorial: step-by-step how-to or recipe. lessons: things learned. relatable-meme: POV or meme humour. product-reveal: presents an app or product. choice-poll: asks viewers to pick or rate. moodboard: aesthetic inspiration pictures. none: unclear.',
    choices: {
      ...same('listicle', 'storytime', 'transformation', 'comparison', 'tutorial', 'lessons'),
      'relatable-meme': 'pov-meme',
      'product-reveal': 'product-reveal',
      'choice-poll': 'choice-poll',
      moodboard: 'aesthetic',
      none: 'unknown',
    },
  },
  promotes: {
    description:
      'What the post advertises. app: an app or software download. shop: products from a shop or brand store. affiliate: discount code, affiliate link or paid partnership (#ad, #anzeige, #werbung). none: no advertising.',
    choices: same('app', 'shop', 'affiliate', 'none'),
  },
}

const maxTextLength = 2400

export interface TextToLabel {
  id: string
  text: string
}

export function classifyRequest(items: readonly TextToLabel[]): JsonRecord {
  return {
    instructions:
      'You label short TikTok and Instagram photo carousel posts in German or English. Read the post text (first slide text and caption) and choose exactly one listed value per field. Prefer none when unsure.',
    fields: Object.entries(fields).map(([name, { description, choices }]) => ({
      name,
      description,
      choices: Object.keys(choices),
    })),
    items: items.map(({ id, text }) => ({ id, text: text.slice(0, maxTextLength) })),
  }
}

/** The stored word per field. What the model made up is left out. */
export function mapLabels(raw: unknown): Record<string, string> {
  const chosen = recordOf(raw)
  return Object.fromEntries(
    Object.entries(fields).flatMap(([name, { choices }]) => {
      const choice = textForm(chosen[name])
      return Object.hasOwn(choices, choice) ? [[name, choices[choice] ?? '']] : []
    }),
  )
}

/** What the model reads of a post. */
export function postClassifyText(post: JsonRecord, slideText?: string | null): string {
  const hashtags = listOf(post.hashtags)
    .map(textForm)
    .map((tag) => (tag.startsWith('#') ? tag : `#${tag}`))
  const firstSlide = (slideText || analysedText(post)).trim()
  const caption = textForm(post.caption || post.title).trim()
  return [
    ...(firstSlide ? [`First slide: ${firstSlide}`] : []),
    `Caption: ${caption} ${hashtags.join(' ')}`.trimEnd(),
  ].join('\n')
}

function analysedText({ blueprint }: JsonRecord): string {
  const slides = listOf(recordOf(blueprint).slides)
  const first: unknown = slides[0]
  return isRecord(first) && isRecord(first.content) ? textForm(first.content.visibleText) : ''
}
