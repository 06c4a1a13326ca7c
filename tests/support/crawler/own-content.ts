import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { offlineRewrite } from '../../../server/assistant/offline-turn.ts'
import { stubCriticReview } from '../../../server/decks/critic-review.ts'
import { offlineRemixAnswers, STUB_MEANING } from '../../../server/remix/remix-stub.ts'
import { offlineHooks, offlineRewrites } from '../../../server/writing/offline-texts.ts'
import { offlineCreatorPlan } from '../../../src/models/creator/creator-plan.ts'
import * as ideas from '../../../src/models/creator/idea-subjects.ts'
import { KINDS } from '../../../src/models/creator/preview-copy.ts'
import { REMIX_SAMPLE_COPY } from '../../../src/models/remix/remix-preview.ts'
import { researchQueryPlan } from '../../../src/models/research/query-plans.ts'
import { STARTER_TEMPLATES } from '../../../src/models/starter/starter-templates.ts'
import { EXAMPLE_TOPICS } from '../../../src/screens/discover/quick-start.ts'

export interface OwnContent {
  /** Whether people or platforms wrote this, in whatever language. */
  holds(text: string): boolean
  /** The text without the titles, captions and names in it. */
  without(text: string): string
}

/** What the program itself wrote there has to be translated where it is shown. */
const OWN_WORDS = /error|message|reason/i
const SEARCHED = /^benefit$/
const NAMES = /^(title|name|handle|expectedHandle)$/

/** What stands in for a model says it within its code, in the language of whoever asks. */
const MODELS = ['server/assistant/offline-turn.ts', 'src/models/creator/offline-outline.ts']
const answersOf = (file: string): string[] => {
  const code = readFileSync(new URL(`../../../${file}`, import.meta.url), 'utf8')
  return [...code.matchAll(/['`]([^'`$\n]{4,})/g)].map(([, text = '']) => text)
}

/** Reads what is stored in a library that no service has open. */
export function readOwnContent(data: string): OwnContent {
  const library = new DatabaseSync(join(data, 'library.sqlite'))
  const rows = library.prepare('SELECT value FROM docs').all()
  library.close()

  const written = new Set<string>()
  const parts = new Set<string>()
  const read = (value: unknown, key = ''): void => {
    if (typeof value === 'string') {
      const text = value.replace(/\s+/g, ' ')
      written.add(text)
      // A search for what the brand is about names the words that it looks for.
      if (SEARCHED.test(key)) for (const { query } of researchQueryPlan(text)) written.add(query)
      // A template names the brand in its sentences, and captions are shown without their hashtags.
      for (const part of text.split(/\{\w+\}|\s*#\w+/)) {
        if (part.length > 3 && (NAMES.test(key) || part.trim().includes(' '))) parts.add(part)
      }
    } else if (value && typeof value === 'object') {
      for (const [name, inner] of Object.entries(value)) if (!OWN_WORDS.test(name)) read(inner, name)
    }
  }
  for (const { value } of rows) read(JSON.parse(String(value)))
  // These speak the language of the posts, not of the interface.
  const review = stubCriticReview({ task: 'critic-review', language: 'en' })
  const rewritten = offlineRewrite({
    ...{ task: 'agent-rewrite', instruction: '', brand: '', only: [], language: 'en' },
    slides: [{ slide: 1, title: '', body: '' }],
  })
  // What a model sees on a picture names its stickers.
  const blueprint = offlineRemixAnswers.answer({ task: 'reference', imageCount: 6 })
  const asked = { hook: '{hook}', body: '', topic: '', format: '', brand: '', slides: [] }
  const answers = (['de', 'en'] as const).map((language) => [
    offlineCreatorPlan.answer({ task: 'creator-plan', language, slideCount: 8, topic: 'Calm' }),
    offlineRemixAnswers.answer({ task: 'remix-slides', language, slideCount: 8 }),
    offlineHooks({ ...asked, language }),
    (['stronger', 'rephrase'] as const).map((action) =>
      offlineRewrites({ action, text: '{text}', language }),
    ),
  ])
  read([MODELS.map(answersOf), ideas, STARTER_TEMPLATES, KINDS, REMIX_SAMPLE_COPY, STUB_MEANING])
  read([review, rewritten, blueprint, answers])
  // Whoever searches for one of them keeps that search, whatever they speak later.
  read(EXAMPLE_TOPICS)

  const all = [...written].join('\n').toLowerCase()
  const longestFirst = [...parts].sort((one, other) => other.length - one.length)
  /** A title that was cut after some of its words. */
  const withoutCut = (text: string): string => {
    if (!text.endsWith('…')) return text
    const words = text.slice(0, -1).split(' ')
    const tails = words.map((_, index) => words.slice(index).join(' '))
    const first = tails.findIndex((tail) => tail.length > 11 && all.includes(tail.toLowerCase()))
    return first < 0 ? text : [...words.slice(0, first), '«»'].join(' ')
  }
  return {
    holds: (text) => all.includes(text.replace(/…$/, '').toLowerCase()),
    without: (text) =>
      longestFirst.reduce(
        (rest, part) => (rest.includes(part) ? rest.replaceAll(part, '«»') : rest),
        withoutCut(text),
      ),
  }
}
