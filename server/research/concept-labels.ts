import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { CONCEPT_TYPES, type Concept } from '../../src/models/discover/concept-types.ts'
import { CONCEPT_LABEL_VERSION } from '../../src/models/discover/concepts.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { drawNumberedSheet, type SheetLook } from '../core/numbered-sheet.ts'
import type { ConceptLabeler } from './concept-label-route.ts'

const postsPerSheet = 12
const postsPerRun = 48
const coverSheet: SheetLook = {
  tile: { width: 256, height: 340 },
  gap: 6,
  quality: { tile: 78, sheet: 76 },
  badge: { inset: 4, widths: [36, 48], height: 32, radius: 9, fontSize: 20 },
}
const offered: readonly Concept[] = [...CONCEPT_TYPES, 'other']

/** For the AI. */
const definitions: Readonly<Record<Concept, string>> = {
  tips: 'numbered tips, steps, checklist, rules or a how-to list',
  pov: 'POV scene, relatable moment, meme or joke',
  story: 'personal story, journey, milestone or experience told in first person',
  'before-after': 'before/after, transformation, then vs now',
  day: 'day in the life, routine, vlog-style sequence of moments',
  myth: 'myth vs fact, misconception, unpopular opinion, "nobody tells you"',
  compare: 'comparison of two or more things, this or that, ranking',
  explain: 'explains a question or fact, science, why/how something works',
  quote: 'quotes, affirmations, motivational or reflective lines',
  promo: 'promotes an app, product, shop, code or service',
  aesthetic: 'mood photos with little or no text, photo dump, moodboard',
  other: 'none of these fits clearly',
}

type StoredPost = JsonRecord & { id: string }

/** A post as it is sent. */
interface Entry {
  id: string
  caption: string
  /** Of cover and caption: a label only fits what it was given for. */
  signature: string
  cover: string
}

interface ConceptRequest {
  prompt: string
  responseSchema: JsonRecord
  images: string[]
  workspaceId: string
}

interface ConceptLabelerOptions {
  store: DocumentStore
  data: string
  read: (path: string) => Promise<Buffer>
  /** The parsed answer, unchecked. */
  generate: (request: ConceptRequest) => Promise<unknown>
  /** Whether somebody looks at pictures for the brand at no further cost. */
  available: (workspaceId: string) => Promise<boolean>
  now: () => string
}

/** Has the AI say how slideshows are built, twelve covers at a look. Each is sent once. */
export function createConceptLabeler(options: ConceptLabelerOptions): ConceptLabeler {
  const { store, data, read, generate, available, now } = options
  let isRunning = false

  const find = (id: string) => store.get<StoredPost>('post', id)

  async function labelSheet(posts: readonly StoredPost[], workspaceId: string): Promise<void> {
    const entries = posts.map((post) => ({
      id: post.id,
      caption: textForm(post.caption),
      signature: signatureOf(post),
      cover: join(data, 'media', basename(coverOf(post))),
    }))
    const sheet = await drawNumberedSheet({
      paths: entries.map(({ cover }) => cover),
      read,
      look: coverSheet,
    })
    const answer = await generate({
      prompt: promptFor(entries),
      responseSchema: schemaFor(entries.length),
      images: [sheet],
      workspaceId,
    })
    for (const [{ id, signature }, value] of readLabels(answer, entries)) {
      const post = find(id)
      if (!post || signatureOf(post) !== signature) continue
      const conceptLabel = { value, version: CONCEPT_LABEL_VERSION, signature, source: 'ai', at: now() }
      store.put('post', { ...post, conceptLabel })
    }
  }

  return {
    pending: (ids) => ids.filter((id) => needsLabel(find(id))).length,
    async label(ids, { workspaceId }) {
      if (!(await available(workspaceId)) || isRunning) return
      isRunning = true
      try {
        const wanted = [...new Set(ids)].slice(0, postsPerRun).map(find).filter(needsLabel)
        for (let first = 0; first < wanted.length; first += postsPerSheet) {
          await labelSheet(wanted.slice(first, first + postsPerSheet), workspaceId)
        }
      } finally {
        isRunning = false
      }
    },
  }
}

function coverOf(post: JsonRecord): string {
  return referenceFiles(post)[0]?.url ?? ''
}

function signatureOf(post: JsonRecord): string {
  const caption = textForm(post.caption).slice(0, 600)
  const text = `concept-v${CONCEPT_LABEL_VERSION}|${coverOf(post)}|${caption}`
  return createHash('sha256').update(text).digest('hex').slice(0, 24)
}

function needsLabel(post: StoredPost | null): post is StoredPost {
  if (!post || !coverOf(post)) return false
  const { version, signature } = recordOf(post.conceptLabel)
  return version !== CONCEPT_LABEL_VERSION || signature !== signatureOf(post)
}

function promptFor(entries: readonly Entry[]): string {
  const captions = entries.map(({ caption }, index) => {
    const own = oneLine(caption.replace(/\bcreated by\b[\s\S]*$/i, '')).slice(0, 220)
    return `${index + 1}. ${own || '(no caption)'}`
  })
  return [
    'Answer with valid JSON only.',
    'Classify TikTok photo slideshows by their format: how the slideshow is built, not what it is about.',
    'The image is a contact sheet. Tile N is the cover slide of slideshow N. Read the text on each cover, and use the caption listed below.',
    'Pick exactly one concept per slideshow:',
    ...offered.map((value) => `- ${value}: ${definitions[value]}`),
    'Captions:',
    ...captions,
    'Return one item per slideshow; its index is the tile number. Prefer a specific concept, and use "other" only when nothing fits.',
  ].join('\n')
}

function schemaFor(count: number): JsonRecord {
  const item = {
    type: 'object',
    additionalProperties: false,
    required: ['index', 'concept'],
    properties: {
      index: { type: 'integer', minimum: 1, maximum: count },
      concept: { type: 'string', enum: offered },
    },
  }
  return {
    type: 'object',
    additionalProperties: false,
    required: ['items'],
    properties: { items: { type: 'array', minItems: count, maxItems: count, items: item } },
  }
}

/** What the AI has said about whom; the first word counts. */
function readLabels(answer: unknown, entries: readonly Entry[]): Map<Entry, Concept> {
  const labels = new Map<Entry, Concept>()
  for (const { index, concept } of recordsOf(recordOf(answer).items)) {
    const entry = entries[Number(index) - 1]
    const value = offered.find((each) => each === concept)
    if (entry && value && !labels.has(entry)) labels.set(entry, value)
  }
  return labels
}
