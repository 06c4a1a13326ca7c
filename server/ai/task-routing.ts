import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { AiPreferences, ReadAiPreferences } from './ai-preferences.ts'
import { type AiProvider, findProvider, PROVIDER_CATALOG, type ProviderId } from './providers/catalog.ts'

/** What can answer now. */
export interface Connected {
  providers: ReadonlySet<string>
  /** Keys that were refused, or had no credit, when they were last used. */
  refused: ReadonlySet<string>
  /** Not every ChatGPT plan makes pictures. */
  planDraws: boolean
  /** It can't answer, though nobody signed out. Its tasks stay until somebody decides, since a key bills each call. */
  planIsLost: boolean
}

const tasks = [
  { kind: 'text', able: ({ capabilities }: AiProvider) => capabilities.text },
  { kind: 'vision', able: ({ capabilities }: AiProvider) => capabilities.vision },
  { kind: 'image', able: ({ capabilities }: AiProvider) => capabilities.imageGeneration },
] as const

type TaskKind = (typeof tasks)[number]['kind']

/** What became of a brand's tasks without anybody choosing it. */
interface Moves {
  /** The provider that could no longer answer. */
  movedFrom: string | null
  /** Tasks that the ChatGPT plan did until its sign-in ended. */
  planTasks: readonly TaskKind[]
  /** Tasks whose own key went, and with whom they were: another key may be another client's. */
  keyTasks: KeyTasks
}

interface KeyTask {
  provider: string
  model: string
  /** The key itself did it for the plan. */
  isPlans: boolean
}

type KeyTasks = Partial<Record<TaskKind, KeyTask>>

export const NO_MOVES: Moves = { movedFrom: null, planTasks: [], keyTasks: {} }

const PLAN: ProviderId = 'chatgpt'

const storedPlanTasks = (stored: JsonRecord | null): TaskKind[] =>
  tasks.map(({ kind }) => kind).filter((kind) => listOf(stored?.planTasks).includes(kind))

function storedKeyTasks(stored: JsonRecord | null): KeyTasks {
  const known = recordOf(stored?.keyTasks)
  return Object.fromEntries(
    tasks.flatMap(({ kind }) => {
      const { provider, model, isPlans } = recordOf(known[kind])
      if (!provider) return []
      return [[kind, { provider: textForm(provider), model: textForm(model), isPlans: isPlans === true }]]
    }),
  )
}

/** The tasks that leave with the plan's sign-in. */
export const planTasksOf = (preferences: JsonRecord | AiPreferences): TaskKind[] =>
  tasks.map(({ kind }) => kind).filter((kind) => preferences[`${kind}Provider`] === PLAN)

/**
 * Whoever chooses a provider or model has settled where that task goes. The page sends the others along, which still go
 * back to where they were.
 */
export function unsettledMoves(moves: JsonRecord, before: AiPreferences, chosen: AiPreferences): Moves {
  const fieldsOf = (kind: TaskKind) => [`${kind}Provider`, `${kind}Model`] as const
  const isUnsettled = (kind: TaskKind) => fieldsOf(kind).every((field) => before[field] === chosen[field])
  const planTasks = storedPlanTasks(moves).filter(isUnsettled)
  const keyTasks = storedKeyTasks(moves)
  for (const { kind } of tasks) if (!isUnsettled(kind)) delete keyTasks[kind]
  const isNone = planTasks.length + Object.keys(keyTasks).length === 0
  return isNone ? NO_MOVES : { ...NO_MOVES, ...moves, planTasks, keyTasks }
}

/** Who only stands in gives each task back as soon as its own provider can answer again. */
export function lentMoves(moves: JsonRecord, before: AiPreferences, chosen: AiPreferences): JsonRecord {
  const planTasks = [...new Set([...storedPlanTasks(moves), ...planTasksOf(before)])]
  const keyTasks = storedKeyTasks(moves)
  for (const { kind } of tasks) {
    const [provider, model] = [before[`${kind}Provider`], before[`${kind}Model`]]
    if (provider === PLAN || provider === chosen[`${kind}Provider`]) continue
    keyTasks[kind] ??= { provider, model, isPlans: planTasks.includes(kind) }
  }
  return { ...moves, planTasks, keyTasks }
}

/**
 * The changes that bring every task to a provider that can do it; null where none is needed or none helps. What the
 * plan did goes back to it, since a key bills each call, and what one key did for another goes back to that one.
 */
export function movedTasks(
  preferences: AiPreferences,
  { providers, refused, planDraws, planIsLost }: Connected,
  stored: JsonRecord | null,
  connectedBefore: readonly unknown[],
): (Partial<AiPreferences> & Partial<Moves>) | null {
  const planTasks = storedPlanTasks(stored)
  const keyTasks = storedKeyTasks(stored)
  const changes: Partial<AiPreferences> = {}
  const returned: TaskKind[] = []
  const wereThere = [...connectedBefore, stored?.movedFrom]
  let movedFrom = ''
  for (const { kind, able } of tasks) {
    const canAnswer = (provider: AiProvider | undefined) =>
      provider !== undefined &&
      providers.has(provider.id) &&
      able(provider) &&
      (kind !== 'image' || provider.id !== 'chatgpt' || planDraws)
    const current = preferences[`${kind}Provider`]
    const wasPlans = planTasks.includes(kind)
    const isPlanBack = wasPlans && canAnswer(PROVIDER_CATALOG[PLAN])
    if (planIsLost && current === PLAN) continue
    const own = keyTasks[kind]
    const isOnPlan = current === PLAN && canAnswer(PROVIDER_CATALOG[PLAN])
    // What the plan did for a chosen key waits for that one again when the plan is signed out.
    const isThere = own && canAnswer(findProvider(own.provider)) && !refused.has(own.provider)
    if (own && (isThere || (current === PLAN && !own.isPlans)) && !isOnPlan && !isPlanBack) {
      changes[`${kind}Provider`] = own.provider
      changes[`${kind}Model`] = own.model
      if (isThere) delete keyTasks[kind]
      if (!own.isPlans) returned.push(kind)
      continue
    }
    if (canAnswer(findProvider(current)) && !isPlanBack) continue
    // Whoever chose a key has chosen who pays. By themselves, only the plan, which bills no call, takes over from it, and
    // who is paid for the texts, to look at pictures.
    const isChosenKey = !wasPlans && current !== PLAN
    const writer = kind === 'vision' ? (changes.textProvider ?? preferences.textProvider) : PLAN
    // In the order in which they are shown.
    const next = Object.values(PROVIDER_CATALOG).find(
      (provider) => canAnswer(provider) && (!isChosenKey || [PLAN, writer].includes(provider.id)),
    )
    if (isPlanBack && own?.isPlans) delete keyTasks[kind]
    // After a sign-out, tasks may wait for a provider that never had a key.
    const hadKey = !wasPlans || connectedBefore.includes(current)
    if (!own && !isPlanBack && current !== PLAN && hadKey) {
      keyTasks[kind] = { provider: current, model: preferences[`${kind}Model`], isPlans: wasPlans }
    }
    if (!next) continue
    changes[`${kind}Provider`] = next.id
    changes[`${kind}Model`] = (kind === 'image' ? next.imageModels : next.models)?.[0] ?? ''
    // Whoever begins with a key never had the plan that everybody's tasks wait for.
    const hadPlan = wasPlans && wereThere.includes(PLAN)
    const from = hadPlan ? PLAN : current
    if (!providers.has(current) && (isChosenKey || wereThere.includes(from))) movedFrom ||= from
  }
  if (Object.keys(changes).length === 0) {
    // Nobody can take over yet. Whoever does later gives back what the key did.
    const isNoted = Object.keys(keyTasks).length > Object.keys(storedKeyTasks(stored)).length
    return isNoted ? { keyTasks } : null
  }
  const after = { ...preferences, ...changes }
  const planTasksNow = planTasksOf(after)
  const left = [...new Set([...planTasks, ...planTasksOf(preferences)])].filter(
    (kind) => !planTasksNow.includes(kind) && !returned.includes(kind),
  )
  const gone = textForm(stored?.movedFrom)
  const isStillGone = tasks.some(
    ({ kind }) => keyTasks[kind]?.provider === gone && after[`${kind}Provider`] !== gone,
  )
  return { ...changes, movedFrom: movedFrom || (isStillGone ? gone : null), planTasks: left, keyTasks }
}

interface TaskRoutingOptions {
  store: DocumentStore
  preferencesOf: ReadAiPreferences
  connected(): Promise<Connected>
  /** Tasks that were refused may be answered now. */
  onSettled: () => void
}

export interface TaskRouting {
  /** Called whenever a provider came or went. */
  settle(): Promise<void>
  /** The provider that a brand's tasks were taken from, until it is back or somebody chooses anew. */
  movedFrom(workspaceId: string): ProviderId | null
  /** As stored: kept while a brand chooses something else than a provider. */
  movesOf(workspaceId: string): JsonRecord
}

/** Keeps the tasks of all brands with providers that can answer. */
export function createTaskRouting({
  store,
  preferencesOf,
  connected,
  onSettled,
}: TaskRoutingOptions): TaskRouting {
  function movesOf(workspaceId: string): JsonRecord {
    const isFirst = workspaceId === LEGACY_WORKSPACE_ID
    const own = isFirst ? null : store.get('workspace-ai', workspaceId)
    // A brand without a choice of its own follows the first one.
    const chosen = own?.textProvider || own?.imageProvider ? own : store.get('settings', 'main')
    const { movedFrom, planTasks, keyTasks } = { ...NO_MOVES, ...chosen }
    return { movedFrom, planTasks, keyTasks }
  }

  return {
    movesOf,
    async settle() {
      const able = await connected()
      const before = listOf(store.get('ai-connection', 'providers')?.connected)
      // Every open window hears that something came or went.
      store.put('ai-connection', { id: 'providers', connected: [...able.providers] })
      store.transaction(() => {
        const settings = store.get('settings', 'main')
        const main = movedTasks(preferencesOf(), able, settings, before)
        if (main) {
          const { textProvider: aiProvider, textModel: aiModel } = { ...preferencesOf(), ...main }
          store.put('settings', {
            ...settings,
            id: 'main',
            ...main,
            aiProvider,
            aiModel,
          })
        }
        for (const own of store.list<JsonRecord & { id: string }>('workspace-ai')) {
          const moved = movedTasks(preferencesOf(own.id), able, own, before)
          if (moved) store.put('workspace-ai', { ...own, ...moved })
        }
      })
      onSettled()
    },
    movedFrom(workspaceId) {
      const from = findProvider(movesOf(workspaceId).movedFrom)?.id
      const connected = listOf(store.get('ai-connection', 'providers')?.connected)
      // Once nothing is connected any more, nothing has taken over.
      return from && connected.length > 0 && !connected.includes(from) ? from : null
    },
  }
}
