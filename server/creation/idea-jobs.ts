import { createHash } from 'node:crypto'
import { failureFields, type Recovery } from '../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { untilStored } from '../core/until-stored.ts'
import type { ContentIdea } from './content-ideas.ts'

/** What ideas are looked for. */
export interface IdeasInput {
  workspaceId: string
  brand: string
  benefit: string
  language: string
}

export interface IdeasRecord extends IdeasInput {
  id: string
  ideas: ContentIdea[]
  brandSummary: string
  provider?: string | null
  model?: string | null
  status: 'running' | 'completed' | 'partial' | 'failed' | 'cancelled'
  /** German. */
  error: string | null
  recovery?: Recovery | null
  /** Its ideas are those of an earlier search, until the first new ones arrive. */
  earlier?: boolean
  /** The halves of the search that nobody has answered yet. */
  open?: readonly number[]
  /** Titles of what was proposed before, the newest last: whoever asks again wants others. */
  told?: readonly string[]
  createdAt: string
  updatedAt: string
}

export interface IdeaJobs {
  read(input: IdeasInput): IdeasRecord | null
  /** What was found last for a brand, whatever was known of it then. */
  latest(workspaceId: string, language: string): IdeasRecord | null
  /** Puts right a record whose search ended with the service. */
  settle(record: IdeasRecord): IdeasRecord
  /** `regenerate` looks for other ideas, `goOn` for those that a search didn't get to. */
  start(input: IdeasInput, options?: { regenerate?: boolean; goOn?: boolean }): IdeasRecord
  cancel(id: string): IdeasRecord | null
  busy(): boolean
  /** Resolves when the search that is under way has ended. */
  wait(input: IdeasInput): Promise<IdeasRecord | null>
}

interface IdeaJobsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  generate: GenerateSelected
  now: () => string
}

const maxIdeas = 6
const ideasPerBatch = 3
const bothBatches = [0, 1]
const maxTold = 30

/** Looks for topics in the background. A search belongs to the service and outlives the screen that began it. */
export function createIdeaJobs({ store, generate, now }: IdeaJobsOptions): IdeaJobs {
  const runs = new Map<string, { controller: AbortController; ended: Promise<void> }>()
  const find = (id: string) => store.get<IdeasRecord>('creator-ideas', id)
  const save = (record: IdeasRecord, changes: Partial<IdeasRecord>) =>
    store.put('creator-ideas', { ...record, ...changes, updatedAt: now() })

  const idOf = ({ workspaceId, brand, benefit, language }: IdeasInput) =>
    createHash('sha256')
      .update(JSON.stringify([workspaceId, brand, benefit, language, 'ideas-v2']))
      .digest('hex')

  function settle(record: IdeasRecord): IdeasRecord {
    if (record.status !== 'running' || runs.has(record.id)) return record
    return save(record, {
      status: record.ideas.length > 0 ? 'partial' : 'failed',
      error:
        'Die App wurde während der Ideensuche beendet. Gespeicherte Ideen sind verfügbar; starte weitere Ideen bei Bedarf neu.',
    })
  }

  function read(input: IdeasInput): IdeasRecord | null {
    const record = find(idOf(input))
    return record && settle(record)
  }

  function take(record: IdeasRecord, batch: number, answer: Awaited<ReturnType<GenerateSelected>>): void {
    const ideas = record.earlier ? [] : [...record.ideas]
    const titles = new Set(ideas.map(({ title }) => title.toLowerCase()))
    // Checked by the task.
    for (const idea of answer.ideas as ContentIdea[]) {
      const title = idea.title.toLowerCase()
      if (ideas.length < maxIdeas && !titles.has(title)) ideas.push(idea)
      titles.add(title)
    }
    if (ideas.length === 0) return
    save(record, {
      ideas,
      earlier: false,
      open: record.open?.filter((each) => each !== batch),
      brandSummary: textForm(answer.brandSummary),
      provider: textForm(answer.provider) || null,
      model: textForm(answer.model) || null,
    })
  }

  async function search(id: string, input: IdeasInput, signal: AbortSignal): Promise<void> {
    const failures: ReturnType<typeof failureFields>[] = []
    const current = () => (signal.aborted ? null : find(id))
    const { workspaceId } = input
    const { open = bothBatches, told: avoid = [] } = find(id) ?? {}
    const asked = { task: 'content-ideas', ...input, ...(avoid.length > 0 && { avoid }) }
    const batches = open.map(async (ideaBatch) => {
      try {
        const request = { ...asked, ideaCount: ideasPerBatch, ideaBatch }
        const answer = await generate(request, { workspaceId, signal })
        const record = current()
        if (record) take(record, ideaBatch, answer)
      } catch (cause) {
        failures.push(failureFields(storageProblem(cause) ?? cause))
      }
    })
    await Promise.all(batches)
    const [failure] = failures
    await untilStored(() => {
      const record = current()
      if (!record) return
      const status = !failure ? 'completed' : record.ideas.length > 0 ? 'partial' : 'failed'
      save(record, { status, error: failure?.errorDetail ?? null, recovery: failure?.recovery ?? null })
    })
  }

  return {
    read,
    latest(workspaceId, language) {
      const [newest] = store
        .cachedList<IdeasRecord>('creator-ideas')
        .filter((record) => record.workspaceId === workspaceId && record.language === language)
        .filter(({ ideas }) => ideas.length > 0)
        .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
      return newest ? settle(newest) : null
    },
    settle,
    start(input, { regenerate = false, goOn = false } = {}) {
      const id = idOf(input)
      const known = read(input)
      const hasIdeas = known !== null && known.ideas.length > 0
      const isHalf = goOn && hasIdeas && !known.earlier
      const open = isHalf ? (known.open ?? bothBatches) : bothBatches
      const isWanted = !hasIdeas || regenerate || (goOn && open.length > 0)
      if (known && (runs.has(id) || !isWanted)) return known
      const at = now()
      const told = new Set([...(known?.told ?? []), ...(known?.ideas ?? []).map(({ title }) => title)])
      const record = store.put<IdeasRecord>('creator-ideas', {
        id,
        ...input,
        // Nobody loses ideas to a search that finds none.
        ideas: known?.ideas ?? [],
        earlier: !isHalf,
        open,
        told: [...told].slice(-maxTold),
        brandSummary: '',
        status: 'running',
        error: null,
        createdAt: at,
        updatedAt: at,
      })
      const controller = new AbortController()
      const ended = search(id, input, controller.signal)
        // The library refused its end. Whoever reads it next settles it.
        .catch(() => {})
        .finally(() => {
          if (runs.get(id)?.controller === controller) runs.delete(id)
        })
      runs.set(id, { controller, ended })
      return record
    },
    cancel(id) {
      const record = find(id)
      if (record?.status !== 'running') return record
      runs.get(id)?.controller.abort()
      runs.delete(id)
      return save(record, { status: 'cancelled', error: null })
    },
    busy: () => runs.size > 0,
    async wait(input) {
      await runs.get(idOf(input))?.ended
      return read(input)
    },
  }
}
