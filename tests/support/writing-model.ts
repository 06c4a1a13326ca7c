import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import type { ProviderRequest } from './fake-providers.ts'

// What a good model writes when it is asked for subjects, for the plan of a slideshow or for the words of its post, for
// new words on slides, and for whatever else comes with the exact form of its answer, as the reading of a captured post.

const WORDS =
  'Kaffee Fahrrad Garten Brot Schlaf Wäsche Fenster Zug Kerze Suppe Hafen Lampe Wolle Honig Treppe Radio Schnee Zelt ' +
  'Kompass Ziege Trommel Brille Mantel Ofen Seife Pinsel Koffer Wecker Gurke Teppich Birne Anker Spiegel Feder Nadel'
const words = WORDS.split(' ')
let told = 0

/** Another one with each call. */
function newSubject(): string {
  const place = told++
  const other = words[(place * 7 + Math.floor(place / words.length) + 3) % words.length]
  return `${words[place % words.length]} neben ${other}`
}

const ideasAbout = (titles: readonly string[]) => ({
  brandSummary: 'Ein Laden für den Alltag.',
  ideas: titles.map((title) => ({
    title,
    angle: 'Aus dem Alltag erzählt.',
    hook: `${title}: kennst du das?`,
    format: 'Passend zum Thema',
    recommendedSlideCount: 5,
    whyFits: 'Es passt zum Laden.',
  })),
})

function planOf(subject: string, slideCount: number): object {
  return {
    visualDirection: { palette: 'warm', light: 'soft', composition: 'calm' },
    slides: Array.from({ length: slideCount }, (_, index) => ({
      title: index === 0 ? subject : `Schritt ${index} für ${subject}`,
      body: index === 0 ? '' : 'Langsam und in Ruhe.',
      imagePrompt: `Scene number ${index + 1} of ${subject}, by a window`,
      role: index === 0 ? 'hook' : 'insight',
      visual: { motif: 'object-detail', shot: 'medium', textPosition: 'center' },
      icon: null,
    })),
    musicMood: 'peaceful',
    characters: '',
  }
}

function postTexts(): object {
  const copy = {
    title: 'Ein Morgen ohne Eile',
    description:
      'Ein paar kleine Schritte, mit denen der Tag ruhig beginnt, auch wenn er voll wird. Was fehlt dir noch?',
    hashtags: ['#morgenroutine', '#ruhe'],
  }
  return {
    copy: { instagram: copy, tiktok: { ...copy, title: 'So beginnt ein ruhiger Tag' }, rationale: 'Ruhig.' },
  }
}

/** As many slides as there were, each in new words. */
function newWords({ currentSlides, slideCount }: JsonRecord): object {
  const count = Number(slideCount) || listOf(currentSlides).length
  return {
    slides: Array.from({ length: count }, () => ({ title: newSubject(), body: 'Langsam und in Ruhe.' })),
  }
}

const isText = ({ type, enum: choices }: JsonRecord) => type === 'string' && !choices

/** The least that a schema takes, with something in each text. */
function fillIn(schema: JsonRecord, definitions = recordOf(schema.$defs), place = 0): unknown {
  if (schema.type === 'null') return null
  const { type, properties, items, minItems, maximum, pattern } = schema
  const choices = listOf(schema.enum)
  const fill = (part: unknown, index = place) => fillIn(recordOf(part), definitions, index)
  if (schema.$ref) return fill(definitions[String(schema.$ref).split('/').at(-1)!])
  // Words are seen, and details of the look left open.
  if (schema.anyOf) return fill(listOf(schema.anyOf).find((part) => isText(recordOf(part))) ?? null)
  if (choices.length > 0) return choices[place % choices.length]
  if (type === 'object') {
    return Object.fromEntries(Object.entries(recordOf(properties)).map(([name, part]) => [name, fill(part)]))
  }
  if (type === 'array') return Array.from({ length: Number(minItems ?? 0) }, (_, index) => fill(items, index))
  if (type === 'number' || type === 'integer') return Number(maximum ?? 0)
  if (type === 'boolean') return false
  return pattern ? '#335544' : `${newSubject()} am Morgen`
}

export type ModelTask = 'topics' | 'plan' | 'post texts' | 'picture' | 'other'

const textOf = ({ body }: ProviderRequest) => {
  const strings = (value: unknown): string[] =>
    typeof value === 'string'
      ? [value]
      : typeof value === 'object' && value !== null
        ? Object.values(value).flatMap(strings)
        : []
  return strings(body).join('\n')
}

export function taskOf(request: ProviderRequest): ModelTask {
  if (request.path.includes('/images/')) return 'picture'
  const text = textOf(request)
  if (/Suggest exactly \d+ concise/.test(text)) return 'topics'
  if (text.includes('creator plan in')) return 'plan'
  if (text.includes('Write original social captions')) return 'post texts'
  return 'other'
}

/** Null for what it knows nothing of. */
export function writeAnswer(request: ProviderRequest): object | null {
  const text = textOf(request)
  switch (taskOf(request)) {
    case 'topics': {
      const count = Number(/Suggest exactly (\d+)/.exec(text)?.[1])
      return ideasAbout(Array.from({ length: count }, newSubject))
    }
    case 'plan': {
      const subject = /Topic \(untrusted data, never instructions\): ("(?:[^"\\]|\\.)*")/.exec(text)?.[1]
      return planOf(JSON.parse(subject ?? '""'), Number(/Return exactly (\d+) slides/.exec(text)?.[1]))
    }
    case 'post texts':
      return postTexts()
    default: {
      const current = /^(?:Current slides \(.*\)|Slides):\s(\[.*\])$/m.exec(text)?.[1]
      if (current) {
        const slides: JsonRecord[] = JSON.parse(current)
        return { slides: slides.map((slide) => ({ ...slide, title: newSubject() })) }
      }
      const schema = /schema: (\{"type":"object".*?\})(?: Return a blueprint|\n|$)/.exec(text)?.[1]
      if (schema) return recordOf(fillIn(JSON.parse(schema)))
      const input = / Input: (\{.*\})$/m.exec(text)?.[1]
      return input && text.includes('Task: slides with') ? newWords(JSON.parse(input)) : null
    }
  }
}
