import { brandFromState } from '../../clients/brand-profile.ts'
import { readDraft } from '../../clients/draft-reads.ts'
import { takeFirstState } from '../../clients/first-state.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { type BrandPart, createStateReader } from '../../clients/state-reader.ts'
import { announceWorkspaceUpdate, workspaceFetch } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController, BrandCommands } from './app-types.ts'

/** Whole slideshows that a window remembers for times when the service is away. */
const REMEMBERED_DRAFTS = 20

export function createBrandCommands(app: AppController): BrandCommands {
  const first = takeFirstState(app.workspace.id)
  // What ends here after another brand was opened must not take that one for its own.
  const read =
    first?.read ?? createStateReader((input, options) => workspaceFetch(input, options, app.workspace.id))
  const parts = new Set<BrandPart>()
  const seen = new Map<string, Draft>()
  /** A part is wanted that nobody has asked for yet. */
  let isPartMissing = false

  if (first) {
    app.update({ brandState: first.state, brandForm: brandFromState(null, first.state), ready: true })
  }

  async function refresh(signal?: AbortSignal) {
    isPartMissing = false
    const { state, changed } = await read({ signal, parts })
    if (changed && !signal?.aborted) {
      app.update(({ brandForm }) => ({ brandState: state, brandForm: brandFromState(brandForm, state) }))
    }
    return state
  }

  function catchUp(): void {
    refresh().catch(() => {})
  }

  function remember(draft: Draft): Draft {
    seen.delete(draft.id)
    seen.set(draft.id, draft)
    const [oldest] = seen.keys()
    if (seen.size > REMEMBERED_DRAFTS && oldest) seen.delete(oldest)
    return draft
  }

  return {
    refresh,
    needPart(part) {
      if (parts.has(part)) return
      parts.add(part)
      isPartMissing = true
      // One read serves all that a page wants at once, also that of the page itself. A failed one is repeated from time
      // to time, with this part.
      queueMicrotask(() => {
        if (isPartMissing && app.get().brandState) catchUp()
      })
    },
    catchUp,
    async readDraft(id) {
      try {
        return remember(await readDraft(id, app.workspace.id))
      } catch (error) {
        const status = error instanceof AppError && error.status
        const known = seen.get(id)
        if (known && !status) return known
        if (status === 404) catchUp()
        throw error
      }
    },
    placeDrafts(drafts) {
      const ids = new Set(drafts.map(({ id }) => id))
      for (const draft of drafts) remember(draft)
      app.update(({ brandState }) => {
        if (!brandState || ids.size === 0) return {}
        const others = brandState.drafts.filter(({ id }) => !ids.has(id))
        const placed = drafts.map((draft) => {
          // Another window may have saved it again before this answer came.
          const known = brandState.drafts.find(({ id }) => id === draft.id)
          return known && known.updatedAt > draft.updatedAt ? known : draftCard(draft)
        })
        return { brandState: { ...brandState, drafts: [...placed, ...others] } }
      })
    },
    async saveBrand(changes) {
      announceWorkspaceUpdate(await apiRequest('settings', changes))
      app.update(({ brandForm }) => ({ brandForm: { ...brandForm, ...changes } }))
      await refresh()
    },
  }
}
