import { apiRequest } from '../clients/json-request.ts'
import type { ActiveWorkspace } from '../clients/workspace-scope.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { LEGACY_WORKSPACE_ID } from '../models/workspace/workspaces.ts'

const OPEN_BRANDS_KEY = 'dividaro:open-workspaces'
/** The window's own, which outlives a reload whatever other windows open. */
const WINDOW_BRAND_KEY = 'radarez:window-brand'
const NOT_LOADED = 'Marken konnten nicht geladen werden.'

export async function fetchWorkspaces(): Promise<ActiveWorkspace[]> {
  const { workspaces } = await apiRequest<{ workspaces?: ActiveWorkspace[] }>('workspaces', undefined, {
    failure: NOT_LOADED,
  })
  return workspaces ?? []
}

/** Makes a brand, or changes the one that `input` names by its id. */
export async function saveWorkspace(input: JsonRecord): Promise<ActiveWorkspace> {
  const answer = await apiRequest<{ workspace?: ActiveWorkspace } & ActiveWorkspace>('workspaces', input, {
    failure: NOT_LOADED,
  })
  return answer.workspace ?? answer
}

let prefetched: Promise<ActiveWorkspace[]> | null = null

/** Asks for the brands while the page still finds out where it runs. */
export function prefetchWorkspaces(): void {
  prefetched ??= fetchWorkspaces()
  // Whoever takes the list learns of a failure; nobody else needs to.
  prefetched.catch(() => {})
}

export async function takeWorkspaces(): Promise<ActiveWorkspace[]> {
  const early = prefetched
  prefetched = null
  return early ? early.catch(fetchWorkspaces) : fetchWorkspaces()
}

/** The brands that were open in this browser, and the one in front: a new window begins with the one opened last. */
export interface OpenBrands {
  activeId?: string
  openIds?: string[]
}

export function readOpenWorkspaces(): OpenBrands {
  try {
    const record: OpenBrands = recordOf(JSON.parse(localStorage.getItem(OPEN_BRANDS_KEY) ?? 'null'))
    return { ...record, activeId: sessionStorage.getItem(WINDOW_BRAND_KEY) ?? record.activeId }
  } catch {
    return {}
  }
}

export function rememberOpenWorkspaces(brands: Required<OpenBrands>): void {
  try {
    sessionStorage.setItem(WINDOW_BRAND_KEY, brands.activeId)
    localStorage.setItem(OPEN_BRANDS_KEY, JSON.stringify(brands))
  } catch {
    // The next start then opens the first brand.
  }
}

/** The brand to open at start, and the open ones that still exist. */
export function brandsToOpen(
  workspaces: readonly ActiveWorkspace[],
  { activeId, openIds }: OpenBrands,
): { active: ActiveWorkspace | undefined; openIds: string[] } {
  const find = (id: string | undefined) => workspaces.find((workspace) => workspace.id === id)
  const active = find(activeId) ?? find(LEGACY_WORKSPACE_ID) ?? workspaces[0]
  const ids = [...(Array.isArray(openIds) ? openIds : []), active?.id]
  return {
    active,
    openIds: [...new Set(ids)].filter((id) => id !== undefined && find(id) !== undefined) as string[],
  }
}

export function brandDisplayName(
  workspace: Pick<ActiveWorkspace, 'name'> | null | undefined,
  translate: (text: string) => string,
): string {
  return workspace?.name?.trim() || translate('Unbenannte Marke')
}
