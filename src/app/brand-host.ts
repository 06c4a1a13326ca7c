import { desktopBridge } from '../clients/desktop-bridge.ts'
import { changesConnected, subscribeChanges } from '../clients/live-events.ts'
import {
  type ActiveWorkspace,
  announceWorkspaceUpdate,
  setActiveWorkspace,
  WORKSPACE_UPDATED,
} from '../clients/workspace-scope.ts'
import { type JsonRecord, listOf } from '../models/core/json.ts'
import {
  brandsToOpen,
  fetchWorkspaces,
  readOpenWorkspaces,
  rememberOpenWorkspaces,
  saveWorkspace,
  takeWorkspaces,
} from './brand-registry.ts'
import type { BrandGuard } from './controller/use-brand-guard.ts'

export interface BrandHostState {
  workspaces: readonly ActiveWorkspace[]
  /** Empty until the brands are loaded. */
  activeId: string
  openIds: readonly string[]
  switching: boolean
  /** German or as the service sent it; empty when there is none. */
  error: string
}

export interface BrandHost {
  get(): BrandHostState
  subscribe(listener: () => void): () => void
  /** Loads the brands and follows changes of them made elsewhere, until the returned function is called. */
  open(): () => void
  clearError(): void
  /** The open brand may refuse to be left; the guard that registered last is asked. */
  registerGuard(guard: BrandGuard): () => void
  /** True when the brand is in front afterwards. */
  select(id: string): Promise<boolean>
  create(input: JsonRecord): Promise<ActiveWorkspace>
  /** Changes of brands reach the service one after the other. */
  change(id: string, changes: JsonRecord): Promise<ActiveWorkspace>
}

/** The user's brands, of which one is in front. */
export function createBrandHost(): BrandHost {
  const listeners = new Set<() => void>()
  let state: BrandHostState = { workspaces: [], activeId: '', openIds: [], switching: false, error: '' }
  let guard: BrandGuard | null = null
  let lastChange: Promise<unknown> = Promise.resolve()

  function update(change: Partial<BrandHostState>): void {
    state = { ...state, ...change }
    const { activeId, openIds } = state
    if (activeId && (change.activeId || change.openIds))
      rememberOpenWorkspaces({ activeId, openIds: [...openIds] })
    for (const listener of [...listeners]) listener()
  }

  function bringToFront(workspace: ActiveWorkspace, openIds = state.openIds): void {
    setActiveWorkspace(workspace)
    update({ activeId: workspace.id, openIds: [...new Set([...openIds, workspace.id])] })
  }

  function replace(workspace: ActiveWorkspace): void {
    update({ workspaces: state.workspaces.map((known) => (known.id === workspace.id ? workspace : known)) })
    if (workspace.id === state.activeId) setActiveWorkspace(workspace)
  }

  /** As they are stored now: a phone or another window makes and renames brands, too. */
  async function readAgain(): Promise<void> {
    const workspaces = await fetchWorkspaces()
    update({ workspaces })
    const active = workspaces.find(({ id }) => id === state.activeId)
    // Open pages show its accounts, too.
    if (active) announceWorkspaceUpdate({ workspace: active })
  }

  return {
    get: () => state,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    open() {
      let ended = false
      takeWorkspaces().then(
        (workspaces) => {
          if (ended) return
          const { active, openIds } = brandsToOpen(workspaces, readOpenWorkspaces())
          update({ workspaces })
          if (active) bringToFront(active, openIds)
        },
        (reason: unknown) => {
          if (!ended) update({ error: reasonOr(reason, 'Marken konnten nicht geladen werden.') })
        },
      )
      const followChange = (event: Event) => {
        const { detail } = event as CustomEvent<ActiveWorkspace | undefined>
        if (detail?.id) replace(detail)
      }
      window.addEventListener(WORKSPACE_UPDATED, followChange)
      let wasGreeted = changesConnected()
      const endChanges = subscribeChanges((frame, { kinds }) => {
        // Whoever was away, as a phone that slept, isn't told what they missed.
        const isBack = frame === 'hello' && wasGreeted
        wasGreeted = true
        if (isBack || listOf(kinds).includes('workspace')) readAgain().catch(() => {})
      })
      return () => {
        ended = true
        endChanges()
        window.removeEventListener(WORKSPACE_UPDATED, followChange)
      }
    },
    clearError: () => update({ error: '' }),
    registerGuard(next) {
      guard = next
      return () => {
        if (guard === next) guard = null
      }
    },
    async select(id) {
      if (state.switching || id === state.activeId) return id === state.activeId
      const workspace = state.workspaces.find((known) => known.id === id)
      if (!workspace) return false
      update({ switching: true, error: '' })
      try {
        if ((await guard?.()) === false) return false
        // The signed-in pages of the old brand make room; the program may decline while it publishes.
        await desktopBridge()?.parkWorkspaceAccounts?.()
        bringToFront(state.workspaces.find((known) => known.id === id) ?? workspace)
        return true
      } catch (reason) {
        update({ error: reasonOr(reason, 'Die Marke konnte nicht gewechselt werden.') })
        return false
      } finally {
        update({ switching: false })
      }
    },
    async create(input) {
      const created = await saveWorkspace(input)
      update({
        workspaces: [...state.workspaces.filter(({ id }) => id !== created.id), created],
        openIds: [...new Set([...state.openIds, created.id])],
      })
      return created
    },
    change(id, changes) {
      const saving = lastChange.then(() => saveWorkspace({ ...changes, id }))
      lastChange = saving.catch(() => {})
      return saving.then((saved) => {
        replace(saved)
        return saved
      })
    },
  }
}

function reasonOr(reason: unknown, fallback: string): string {
  return (reason instanceof Error && reason.message) || fallback
}
