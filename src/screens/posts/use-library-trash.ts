import { useEffect, useRef, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import { mayAsk } from '../../clients/may-ask.ts'
import {
  invalidatePublicationHistory,
  type PublicationHistory,
} from '../../clients/publication-history-client.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { PublicationGroup } from '../../models/publishing/publication-groups.ts'

export const MOST_AT_ONCE = 100
const activeStatuses = [
  'preparing',
  'scheduled',
  'publishing',
  'running',
  'rendering',
  'uploading',
  'uploaded',
  'processing',
  'submitting',
]

export const isActiveAttempt = ({ status = '' }: ListedPublication): boolean =>
  activeStatuses.includes(status)

interface LibraryTrashOptions {
  workspaceId: string
  publications: PublicationHistory
  refresh: () => Promise<PublicationHistory>
}

/** Puts publications into the local trash, back, or out of the library. Posts on the platforms stay as they are. */
export function useLibraryTrash({ workspaceId, publications, refresh }: LibraryTrashOptions) {
  const [selection, setSelection] = useState<readonly string[]>([])
  const [asked, setAsked] = useState<readonly { id: string; title: string }[]>([])
  const [pending, setPending] = useState(false)
  const [error, setError] = useState('')
  const mounted = useRef(true)
  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])
  const inTrash = new Set(publications.filter(({ trashedAt }) => trashedAt).map(({ id }) => id))
  // Another window may have removed or restored some of them since.
  const purging = asked.filter(({ id }) => inTrash.has(id))
  const purgedIds = purging.map(({ id }) => id)
  const clear = () => {
    setSelection([])
    setAsked([])
    setError('')
  }

  const isCurrent = () => mounted.current && activeWorkspaceId() === workspaceId

  async function send(path: 'trash' | 'purge', ids: readonly string[], input: object): Promise<void> {
    if (pending || ids.length === 0 || !isCurrent()) return
    if (ids.length > MOST_AT_ONCE) return setError('Wähle höchstens 100 Veröffentlichungen auf einmal.')
    setPending(true)
    setError('')
    await submit(path, ids, input)
    if (mounted.current) setPending(false)
  }

  async function submit(path: 'trash' | 'purge', ids: readonly string[], input: object): Promise<void> {
    if (ids.length === 0) return clear()
    try {
      await apiRequest(
        `publications/${path}`,
        { ids, ...input },
        {
          workspaceId,
          timeoutMs: 15_000,
          failure: 'Der Papierkorb konnte nicht aktualisiert werden.',
        },
      )
      invalidatePublicationHistory(workspaceId)
      if (isCurrent()) {
        // Whoever has chosen others beside these goes on with them.
        setSelection((chosen) => chosen.filter((id) => !ids.includes(id)))
        setAsked([])
      }
      await refresh().catch(() => {})
    } catch (failure) {
      const known = await refresh().catch(() => null)
      const isLeft = (wanted: string) =>
        !known || known.some(({ id, trashedAt }) => id === wanted && (path === 'trash' || trashedAt))
      const left = ids.filter(isLeft)
      if (!isCurrent()) return
      // Another window removed or restored some of them in that very moment: they hold up no others.
      if (left.length < ids.length) return await submit(path, left, input)
      const text = failure instanceof Error && failure.message
      setError(text || 'Der Papierkorb konnte nicht aktualisiert werden.')
    }
  }

  return {
    selected: selection.filter((id) => inTrash.has(id)),
    select: setSelection,
    purging:
      purging.length > 0
        ? { ids: purgedIds, titles: [...new Set(purging.map(({ title }) => title).filter(Boolean))] }
        : null,
    pending,
    error,
    clear,
    canPurge: mayAsk('publications/purge'),
    change: (ids: readonly string[], trashed: boolean) => void send('trash', [...new Set(ids)], { trashed }),
    /** What was chosen stays so: its person may want to restore it instead. */
    keep() {
      setAsked([])
      setError('')
    },
    /** Asks first; what is on its way can't be removed. */
    askPurge(
      ids: readonly string[],
      groups: readonly PublicationGroup<ListedPublication>[],
      titleOf: (publication: ListedPublication) => string,
    ) {
      const attempts = groups.flatMap(({ occurrences }) => occurrences).filter(({ id }) => ids.includes(id))
      if (attempts.some(isActiveAttempt)) {
        setError(
          'Eine laufende Veröffentlichung kann nicht endgültig entfernt werden. Warte, bis sie fertig ist.',
        )
      } else if (attempts.length > MOST_AT_ONCE) {
        setError('Wähle höchstens 100 Veröffentlichungen auf einmal.')
      } else if (attempts.length > 0) {
        setError('')
        setAsked(attempts.map((attempt) => ({ id: attempt.id, title: titleOf(attempt) })))
      }
    },
    purge: () => void send('purge', purgedIds, { confirm: CONFIRMATIONS.purge }),
  }
}
