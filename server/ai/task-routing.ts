import { isDeepStrictEqual } from 'node:util'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { AiPreferences, ReadAiPreferences } from './ai-preferences.ts'
import { type AiProvider, findProvider, PROVIDER_CATALOG, type ProviderId } from './providers/catalog.ts'

/** What is there, whether it answers or not. */
export interface Connected {
  providers: ReadonlySet<string>
  /** Their key or sign-in was refused, or had no credit, when it was last used. */
  refused: ReadonlySet<string>
  /** Their account makes no pictures. */
  drawless: ReadonlySet<string>
}

const tasks = [
  { kind: 'text', able: ({ capabilities }: AiProvider) => capabilities.text },
  { kind: 'vision', able: ({ capabilities }: AiProvider) => capabilities.vision },
  { kind: 'image', able: ({ capabilities }: AiProvider) => capabilities.imageGeneration },
] as const

type Task = (typeof tasks)[number]
type TaskKind = Task['kind']

interface Choice {
  provider: string
  model: string
}

/** The key that a task has back after the ChatGPT plan. Once exchanged, it may be a client's. */
type ChosenKey = Choice & { isOwn: boolean }

/** Whoever was chosen for a task, then those who have stood in since. The last one does it. */
type Line = readonly Choice[]

const PLAN: ProviderId = 'chatgpt'
const USUAL_KEY: ProviderId = 'openai'

const firstOf = ({ id, models, imageModels }: AiProvider, kind: TaskKind): Choice => ({
  provider: id,
  model: (kind === 'image' ? imageModels : models)?.[0] ?? '',
})

/**
 * The line of a task once something came or went:
 * 1. The first who can does it, so whoever stands in gives it back.
 * 2. If some were only refused, the first of them keeps it: whether to pay somebody else is the owner's decision.
 * 3. If all are gone, the key that did it before a sign-in to the ChatGPT plan has it back. Without one, the plan stands
 *    in for whoever was chosen, and until it is there a key. None pays that was chosen for other brands alone: it may be
 *    a client's.
 */
function lineAfter(
  { kind, able }: Task,
  line: Line,
  chosenKeys: readonly ChosenKey[],
  { providers, refused, drawless }: Connected,
  othersKeys: ReadonlySet<string>,
): Line {
  const isThere = ({ provider: id }: Choice) => {
    const provider = findProvider(id)
    return provider && able(provider) && providers.has(id) && !(kind === 'image' && drawless.has(id))
  }
  const canAnswer = (choice: Choice) => isThere(choice) && !refused.has(choice.provider)
  const upToFirst = (some: Line): Line => {
    const first = some.find(canAnswer) ?? some.find(isThere)
    return first ? some.slice(0, some.indexOf(first) + 1) : []
  }
  const known = upToFirst(line)
  if (known.length > 0) return known
  const mayPay = ({ provider, isOwn }: ChosenKey) => isOwn || !othersKeys.has(provider)
  const own = upToFirst([...line.slice(0, 1), ...chosenKeys.filter(mayPay)])
  if (own.length > 0) return own
  // In the order in which they are shown: the plan is the first.
  const others = Object.values(PROVIDER_CATALOG)
    .map((provider) => firstOf(provider, kind))
    .filter(({ provider }) => !othersKeys.has(provider))
  const next = others.find(canAnswer) ?? others.find(isThere)
  const [chosen] = line
  if (next) return chosen ? upToFirst([chosen, firstOf(PROVIDER_CATALOG[PLAN], kind), next]) : [next]
  // What the plan did until it was signed out waits for a key of the usual provider, too.
  const isNobodys = !providers.has(USUAL_KEY) && !othersKeys.has(USUAL_KEY)
  const isForAnyKey = chosen?.provider === PLAN && !providers.has(PLAN) && isNobodys
  return isForAnyKey ? [chosen, firstOf(PROVIDER_CATALOG[USUAL_KEY], kind)] : line.slice(0, 1)
}

function choiceOf(record: object, kind: TaskKind): Choice {
  const { [`${kind}Provider`]: provider, [`${kind}Model`]: model } = record as JsonRecord
  return { provider: textForm(provider), model: textForm(model) }
}

/**
 * A brand's record names who does a task now, and in `standsInFor` the line before them. Until somebody has chosen, there
 * is none.
 */
function lineOf(record: JsonRecord, kind: TaskKind): Line {
  const now = choiceOf(record, kind)
  if (!now.provider) return []
  const { standsInFor, planTasks, keyTasks } = record
  if (standsInFor) {
    const before = recordOf(standsInFor)[kind]
    return before ? [...(before as Line), now] : []
  }
  // Earlier versions noted it in two places.
  const { provider, model, isPlans } = recordOf(recordOf(keyTasks)[kind])
  if (provider && !isPlans) return [{ provider: textForm(provider), model: textForm(model) }, now]
  return listOf(planTasks).includes(kind) ? [firstOf(PROVIDER_CATALOG[PLAN], kind), now] : [now]
}

/** Whoever signs in to the plan keeps them for later. Whoever chooses it forgets them. */
function chosenKeysOf(record: JsonRecord, changedKey?: string): Record<TaskKind, ChosenKey[]> {
  const keysFor = (kind: TaskKind): ChosenKey[] => {
    const [chosen] = lineOf(record, kind)
    if (chosen && chosen.provider !== PLAN) return [{ ...chosen, isOwn: true }]
    const known = listOf(recordOf(record.chosenKeys)[kind]) as ChosenKey[]
    return known.map((key) => ({ ...key, isOwn: key.isOwn && key.provider !== changedKey }))
  }
  return { text: keysFor('text'), vision: keysFor('vision'), image: keysFor('image') }
}

function fieldsOf(lineFor: (task: Task) => Line): JsonRecord {
  const fields: JsonRecord = {}
  const standsInFor: JsonRecord = {}
  for (const task of tasks) {
    const line = lineFor(task)
    const now = line.at(-1)
    if (!now) continue
    Object.assign(fields, { [`${task.kind}Provider`]: now.provider, [`${task.kind}Model`]: now.model })
    standsInFor[task.kind] = line.slice(0, -1)
  }
  return { ...fields, standsInFor }
}

export interface TaskRoutingOptions {
  store: DocumentStore
  preferencesOf: ReadAiPreferences
  connected(): Promise<Connected>
  /** Tasks that were refused may be answered now. */
  onSettled: () => void
}

export interface TaskRouting {
  /** Called whenever a provider came or went, with the provider whose key was stored or removed. */
  settle(changedKey?: string): Promise<void>
  /** Whoever signs in has chosen the plan for the first brand. What it did for others finds its way by itself. */
  onSignedIn(): Promise<void>
  /** Saves what a brand's owner chose. Who is only lent a task gives it back. */
  choose(workspaceId: string, preferences: AiPreferences, options?: { isLent?: boolean }): void
  /** The provider that is gone, while others do what it was chosen for. */
  movedFrom(workspaceId: string): ProviderId | null
}

/** Decides, for every brand, which provider does which task. */
export function createTaskRouting({
  store,
  preferencesOf,
  connected,
  onSettled,
}: TaskRoutingOptions): TaskRouting {
  function firstBrand(): JsonRecord & { id: string } {
    const settings = { ...store.get('settings', 'main'), id: LEGACY_WORKSPACE_ID }
    const { textProvider, textModel, visionProvider, visionModel } = preferencesOf()
    // The earliest versions noted one provider for everything. The plan stands there, too, until somebody chooses.
    return textProvider === PLAN
      ? settings
      : { textProvider, textModel, visionProvider, visionModel, ...settings }
  }
  const ownBrands = () =>
    store.list<JsonRecord & { id: string }>('workspace-ai').filter(({ textProvider }) => textProvider)
  /** A brand without a choice of its own follows the first one. */
  const recordFor = (workspaceId: string): JsonRecord =>
    ownBrands().find(({ id }) => id === workspaceId) ?? firstBrand()

  function write(record: JsonRecord & { id: string }): void {
    if (record.id === LEGACY_WORKSPACE_ID) {
      const { textProvider: aiProvider = record.aiProvider, textModel: aiModel = record.aiModel } = record
      store.put('settings', { ...record, aiProvider, aiModel })
    } else {
      store.put('workspace-ai', record)
    }
  }

  let askedFor = 0

  return {
    async settle(changedKey) {
      askedFor++
      let able: Connected
      let read: number
      // Slow answers may be older than what came or went since.
      do {
        read = askedFor
        able = await connected()
      } while (read !== askedFor)
      // Every open window hears that something came or went.
      store.put('ai-connection', { id: 'providers', connected: [...able.providers] })
      store.transaction(() => {
        const brands = [firstBrand(), ...ownBrands()]
        const chosenFor = (record: JsonRecord) => {
          const { text, image } = chosenKeysOf(record, changedKey)
          return [...text, ...image].flatMap(({ provider, isOwn }) => (isOwn ? provider : []))
        }
        for (const record of brands) {
          const othersKeys = new Set(brands.flatMap(chosenFor))
          for (const id of chosenFor(record)) othersKeys.delete(id)
          const chosenKeys = chosenKeysOf(record, changedKey)
          const lineFor = (task: Task) =>
            lineAfter(task, lineOf(record, task.kind), chosenKeys[task.kind], able, othersKeys)
          const after = { ...record, ...fieldsOf(lineFor), chosenKeys }
          if (!isDeepStrictEqual(after, record)) write(after)
        }
      })
      onSettled()
    },
    async onSignedIn() {
      const record = firstBrand()
      const fields = fieldsOf(({ kind }) => [firstOf(PROVIDER_CATALOG[PLAN], kind)])
      write({ ...record, ...fields, chosenKeys: chosenKeysOf(record) })
      await this.settle()
    },
    choose(workspaceId, preferences, { isLent = false } = {}) {
      const before = preferencesOf(workspaceId)
      const record = recordFor(workspaceId)
      const chosenKeys = chosenKeysOf(record)
      const fields = fieldsOf(({ kind }) => {
        const [now, next] = [choiceOf(before, kind), choiceOf(preferences, kind)]
        // Whoever is left where they are was not chosen.
        if (now.provider === next.provider && now.model === next.model) return lineOf(record, kind)
        if (isLent) return [...lineOf(record, kind), next]
        chosenKeys[kind] = []
        return [next]
      })
      const kept = workspaceId === LEGACY_WORKSPACE_ID ? firstBrand() : { id: workspaceId }
      write({ ...kept, ...fields, ...preferences, chosenKeys })
      // A speed alone brings another model, too.
      onSettled()
    },
    movedFrom(workspaceId) {
      const record = recordFor(workspaceId)
      const connected = listOf(store.get('ai-connection', 'providers')?.connected)
      const done = tasks.filter(({ kind }) => connected.includes(choiceOf(record, kind).provider))
      const chosen = done.flatMap(({ kind }) => lineOf(record, kind)[0]?.provider ?? [])
      return findProvider(chosen.find((id) => !connected.includes(id)))?.id ?? null
    },
  }
}
