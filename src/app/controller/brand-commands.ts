import { brandFromState } from '../../clients/brand-profile.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { createStateReader } from '../../clients/state-reader.ts'
import { announceWorkspaceUpdate } from '../../clients/workspace-scope.ts'
import type { AppController, BrandCommands } from './app-types.ts'

export function createBrandCommands(app: AppController): BrandCommands {
  const read = createStateReader()

  async function refresh(signal?: AbortSignal) {
    // Only the dialog of one creator lists captured posts; everywhere else they would be dead weight.
    const includePosts = app.get().dialog.kind === 'account'
    const { state, changed } = await read({ signal, includePosts })
    if (changed && !signal?.aborted) {
      app.update(({ brandForm }) => ({ brandState: state, brandForm: brandFromState(brandForm, state) }))
    }
    return state
  }

  return {
    refresh,
    placeDrafts(drafts) {
      const ids = new Set(drafts.map(({ id }) => id))
      app.update(({ brandState }) => {
        if (!brandState || ids.size === 0) return {}
        const others = brandState.drafts.filter(({ id }) => !ids.has(id))
        return { brandState: { ...brandState, drafts: [...drafts, ...others] } }
      })
    },
    async saveBrand(changes) {
      announceWorkspaceUpdate(await apiRequest('settings', changes))
      app.update(({ brandForm }) => ({ brandForm: { ...brandForm, ...changes } }))
      await refresh()
    },
  }
}
