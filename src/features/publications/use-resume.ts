import { useState } from 'react'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { begunElsewhere, refreshPublicationHistory } from '../../clients/publication-history-client.ts'
import {
  brandOf,
  resumePublicationRequest,
  sendRequest,
  validateResumedPublication,
} from '../../clients/publication-recovery.ts'
import { startPublication } from '../../clients/start-publication.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'

const MAYBE_SENT =
  'Dein Fortschritt ist gespeichert, aber es ist unklar, ob der Mac schon gesendet hat. Prüfe den Kanal und sende nicht noch einmal.'
/** Said in a plain browser, which would only take the post from those who can send it. */
export const NOT_HERE = 'Öffne Radarez auf deinem Mac, um den gespeicherten Versuch zu starten.'
const BRAND_CHANGED =
  'Die Marke wurde gewechselt. Dein Fortschritt ist gespeichert: Öffne den Auftrag in der aktuellen Marke und sende an diesen Kanal nicht noch einmal.'

export interface NotResumed {
  /** The id of its publication: the page may show another one by now. */
  of: string
  channel: string
  /** Without a reason, nothing has failed. */
  why: string
}

interface ResumeOptions {
  show: (publication: ListedPublication) => void
  fail: (failure: NotResumed) => void
}

/** Lets one channel go on that stopped before anything was sent. */
export function useResume({ show, fail }: ResumeOptions) {
  /** The ids of the publications that are under way. */
  const [resuming, setResuming] = useState<readonly string[]>([])

  async function resume(publication: ListedPublication, channel: string): Promise<void> {
    const { id } = publication
    if (resuming.includes(id)) return
    const say = (why: string) => fail({ of: id, channel, why })
    const workspaceId = activeWorkspaceId()
    const input = resumePublicationRequest(publication, channel, workspaceId)
    if (!input) {
      if (brandOf(publication) !== workspaceId) say('Dieser Auftrag gehört zu einem anderen Arbeitsbereich.')
      return
    }
    const publish = desktopBridge()?.publishPublication
    if (!publish) return say(NOT_HERE)
    const isCurrent = () => activeWorkspaceId() === workspaceId
    const tell = (change: () => void) => isCurrent() && change()
    setResuming((others) => [...others, id])
    say('')
    let isStored = false
    try {
      if (runsOnPhone()) {
        const accepted = await askPhone({ resume: { publicationId: publication.id, input }, workspaceId })
        const resumed = validateResumedPublication(accepted, publication, channel, workspaceId)
        tell(() => show(resumed))
        return
      }
      const answer = await apiRequest<ListedPublication>(
        `publications/${encodeURIComponent(publication.id)}/desktop-resume`,
        input,
        {
          workspaceId,
          failure: 'Die Veröffentlichung auf diesem Kanal konnte nicht sicher fortgesetzt werden.',
        },
      )
      isStored = true
      const prepared = validateResumedPublication(answer, publication, channel, workspaceId)
      if (!isCurrent()) throw new AppError(BRAND_CHANGED)
      show(prepared)
      const started = await startPublication(publish, sendRequest(prepared, workspaceId))
      if (started?.status !== 'publishing') throw new AppError(MAYBE_SENT)
      tell(() => show({ ...prepared, status: 'publishing' }))
    } catch (error) {
      const present = await begunElsewhere({ ...publication, workspaceId }, channel)
      if (present) {
        tell(() => show(present))
        return
      }
      const otherwise = isStored
        ? MAYBE_SENT
        : 'Die gespeicherte Veröffentlichung konnte nicht fortgesetzt werden.'
      tell(() => say(setupErrorMessage(error, otherwise)))
    } finally {
      // Until the list knows what became of it, the post would offer the same step again.
      await refreshPublicationHistory(workspaceId).catch(() => {})
      setResuming((all) => all.filter((other) => other !== id))
    }
  }
  return { resuming, resume }
}

/** The phone leaves its wish with the service; the computer prepares and sends. */
export async function askPhone(request: JsonRecord, signal?: AbortSignal): Promise<ListedPublication> {
  const relay = desktopBridge()?.publishPublication as unknown as
    | {
        prepareAndPublishPublication?: (
          request: JsonRecord,
          signal?: AbortSignal,
        ) => Promise<ListedPublication>
      }
    | undefined
  if (!relay?.prepareAndPublishPublication) throw new AppError('Starte Radarez nach dem Update neu.')
  return relay.prepareAndPublishPublication(request, signal)
}
