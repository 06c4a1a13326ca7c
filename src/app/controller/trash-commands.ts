import { apiRequest } from '../../clients/json-request.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { AppError, isRefused } from '../../models/core/app-error.ts'
import { draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { changeDraft } from '../open-draft/open-draft.ts'
import { deviceStorage } from '../open-draft/saving-commands.ts'
import { dropUnsaved } from '../open-draft/unsaved-drafts.ts'
import type { AppController, TrashCommands } from './app-types.ts'

const CONFIRMED_FOR_GOOD = 'KMOVI_OLVBSBJ_VKDCBG'
/** The service deletes this many together. */
const MOST_AT_ONCE = 200

export function createTrashCommands(app: AppController): TrashCommands {
  const { commands } = app
  const workspaceId = app.workspace.id
  /** One at a time. Whoever throws several away, or restores them, doesn't wait for each. */
  let running = false
  let last: Promise<unknown> = Promise.resolve()

  function forget(removed: string[]): void {
    app.update(({ brandState }) =>
      brandState
        ? {
            brandState: {
              ...brandState,
              drafts: brandState.drafts.filter(({ id }) => !removed.includes(id)),
            },
          }
        : {},
    )
    // Edits of a draft that is gone would be offered to the service for ever.
    for (const id of removed) dropUnsaved(deviceStorage(workspaceId), id)
  }

  /** The service deletes all or none, so those that it refuses are found apart: they keep no other. */
  async function purge(ids: string[]): Promise<{ count: number; refusal?: unknown }> {
    try {
      const input = { ids, confirm: CONFIRMED_FOR_GOOD }
      const { removed } = await apiRequest<{ removed: string[] }>('drafts/purge', input, { workspaceId })
      forget(removed)
      return { count: removed.length }
    } catch (refusal) {
      if (!isRefused(refusal)) throw refusal
      if (ids.length === 1) {
        const isGone = (refusal as AppError).status === 404
        if (isGone) forget(ids)
        return isGone ? { count: 1 } : { count: 0, refusal }
      }
      const middle = Math.ceil(ids.length / 2)
      const first = await purge(ids.slice(0, middle))
      const second = await purge(ids.slice(middle))
      return { count: first.count + second.count, refusal: first.refusal ?? second.refusal }
    }
  }

  async function move(draft: Pick<Draft, 'id'>, trashed: boolean): Promise<boolean> {
    running = true
    try {
      const { editor, draftId } = app.get().draft
      const isOpen = draftId === draft.id
      if (trashed && isOpen && !(await commands.flushOpenDraft())) return false
      app.update({ pendingTrash: draft.id })
      const road = { workspaceId, fetchImpl: lastingFetch }
      const moved = await apiRequest<Draft>('drafts/trash', { id: draft.id, trashed }, road)
      if (moved?.id !== draft.id) {
        throw new AppError('Der Entwurf konnte nicht eindeutig aktualisiert werden.')
      }
      replaceInList(app, moved)
      if (trashed && isOpen && app.get().draft.editor === editor) showEmptyBrief(app)
      commands.notify(
        trashed
          ? 'Entwurf in den Papierkorb verschoben. Er bleibt lokal erhalten.'
          : 'Entwurf wiederhergestellt.',
      )
      return true
    } catch (error) {
      commands.fail(error)
      if (error instanceof AppError && error.status === 404) commands.catchUp()
      return false
    } finally {
      running = false
      app.update({ pendingTrash: null })
    }
  }

  async function purgeAll(ids: string[]): Promise<boolean> {
    running = true
    app.update({ pendingTrash: ids.length === 1 ? ids[0]! : 'all' })
    try {
      let count = 0
      for (let start = 0; start < ids.length; start += MOST_AT_ONCE) {
        const deleted = await purge(ids.slice(start, start + MOST_AT_ONCE))
        count += deleted.count
        if (deleted.refusal) commands.fail(deleted.refusal)
      }
      if (count === 1) commands.notify('Entwurf endgültig gelöscht.')
      else if (count > 1) commands.notify('{count} Entwürfe endgültig gelöscht.', { count })
      return true
    } catch (error) {
      commands.fail(error)
      return false
    } finally {
      running = false
      app.update({ pendingTrash: null })
    }
  }

  return {
    trashDraft(draft, trashed = true) {
      const moved = last.then(() => move(draft, trashed))
      last = moved
      return moved
    },

    async purgeDrafts(ids) {
      if (running || ids.length === 0) return false
      const purged = purgeAll(ids)
      last = purged
      return purged
    },
  }
}

function replaceInList(app: AppController, moved: Draft): void {
  app.update(({ brandState }) =>
    brandState
      ? {
          brandState: {
            ...brandState,
            drafts: brandState.drafts.map((draft) => (draft.id === moved.id ? draftCard(moved) : draft)),
          },
        }
      : {},
  )
}

function showEmptyBrief(app: AppController): void {
  app.commands.resetEditor()
  changeDraft(app, app.get().draft.editor, { step: 'brief' })
  app.update(({ creation }) => ({
    dialog: { kind: 'none' },
    creation: { ...creation, studioView: 'editor' },
  }))
}
