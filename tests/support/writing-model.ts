import type { ProviderRequest } from './fake-providers.ts'

// What a good model writes when it is asked for subjects, for the plan of a slideshow or for the words of its post.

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
    default:
      return null
  }
}
