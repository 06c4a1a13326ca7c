import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { logPublishFailure } from '../core/request-road.ts'
import type { PrepareAndQueue, PreparedCommand } from './mobile-commands.ts'

const publishConfirmation = 'XAEGTKV_HHSDAHNN_BAIU'
const republishConfirmation = 'REPUBLISH_SELECTED_CHANNELS'
const youtubeConfirmation = 'START_YOUTUBE_ONLY'

/** Nothing is left to ask of the computer: it goes out, has a time, or is out. */
const seenTo: readonly unknown[] = ['scheduled', 'publishing', 'published', 'uncertain']

type PhoneRequest = Parameters<PrepareAndQueue>[1]

/** A prepared publication as the publishing service shows it. */
type PreparedPublication = JsonRecord & { id: string }

export interface PhonePublicationsOptions {
  store: Pick<DocumentStore, 'get'>
  publisher: {
    prepare(input: JsonRecord): Promise<PreparedPublication>
    republish(sourceId: string, input: JsonRecord): Promise<PreparedPublication>
    desktopResume(
      publicationId: string,
      input: JsonRecord,
    ): PreparedPublication | Promise<PreparedPublication>
    /** The post, if these channels, or all that it goes to, are being sent or have got it. */
    begun(publicationId: string, channels?: readonly string[]): PreparedPublication | null
    /** Sends a Short by itself, unless another post has brought it meanwhile. */
    startShort(
      publicationId: string,
      release: { fingerprint: unknown; confirm: string; workspaceId: string },
    ): Promise<unknown>
  }
  youtube: {
    /** Hands a video over to its workflow; never fails the caller. */
    enqueueSafely(publication: PreparedPublication): Promise<unknown>
    resolveChannel(channelId: string, brand: { workspaceId: string }): Promise<JsonRecord> | JsonRecord
  }
  /** Fetches and checks the chosen track before the preparation takes its turn. */
  warmPublicationMusic(input: JsonRecord): Promise<unknown>
}

/** Prepares what a phone wants to publish, here and for good, before anything is sent. */
export function createPhonePublications({
  store,
  publisher,
  youtube,
  warmPublicationMusic,
}: PhonePublicationsOptions): PrepareAndQueue {
  function publishingCommand(publication: PreparedPublication, workspaceId: string): PreparedCommand {
    const { accountTargets } = publication
    return {
      method: 'publishPublication',
      payload: {
        workspaceId: publication.workspaceId ?? workspaceId,
        publicationId: publication.id,
        reviewToken: publication.reviewToken,
        confirm: publishConfirmation,
        ...(accountTargets ? { accountTargets } : {}),
      },
      prepared: { ...publication, mobileAccepted: true },
    }
  }

  async function startYoutube(
    publication: PreparedPublication,
    workspaceId: string,
    assertOpen: () => void,
  ): Promise<PreparedCommand> {
    assertOpen()
    const { id, fingerprint } = publication
    const release = { fingerprint, confirm: youtubeConfirmation, workspaceId }
    const record = await publisher.startShort(id, release)
    return { immediateResult: { ...publication, youtube: record, mobileAccepted: true } }
  }

  async function enqueueVideo(publication: PreparedPublication): Promise<void> {
    if (publication.youtubeEnabled === true || publication.instagramMediaType === 'reel') {
      await youtube.enqueueSafely(publication)
    }
  }

  async function requireYoutubeChannel(channelId: unknown, workspaceId: string): Promise<void> {
    if (!channelId) throw new AppError('Wähle einen verbundenen YouTube-Kanal, bevor du veröffentlichst.')
    const channel = await youtube.resolveChannel(textForm(channelId), { workspaceId })
    const isConnected = ['connected', 'legacy'].includes(String(channel.connectionState))
    if (isConnected && channel.credentialConfigured === true) return
    throw new AppError(
      'Der gewählte YouTube-Kanal ist noch nicht per OAuth verbunden. Es wurde nichts gesendet.',
    )
  }

  function handOver(
    publication: PreparedPublication,
    workspaceId: string,
    notReady: string,
  ): PreparedCommand {
    // Somebody was faster, or the answer to an earlier request got lost: what became of that post is the answer.
    if (seenTo.includes(publication.status)) return { immediateResult: publication }
    if (publication.status !== 'ready') throw new AppError(notReady)
    return publishingCommand(publication, workspaceId)
  }

  async function republish(
    request: JsonRecord,
    workspaceId: string,
    { desktopConnected, assertOpen }: PhoneRequest,
  ) {
    const input: JsonRecord = { ...recordOf(request.input), workspaceId }
    if (!request.sourceId || input.confirm !== republishConfirmation) {
      throw new AppError('Der gespeicherte Versuch ist unvollständig.')
    }
    const channels = Array.isArray(input.channels) ? input.channels : []
    const youtubeOnly = channels.length === 1 && channels[0] === 'youtube'
    if (!youtubeOnly && !desktopConnected) {
      throw new AppError('Öffne Radarez auf deinem Mac, bevor du den gespeicherten Versuch startest.')
    }
    const publication = await publisher.republish(textForm(request.sourceId), input)
    await enqueueVideo(publication)
    if (youtubeOnly) return startYoutube(publication, workspaceId, assertOpen)
    return handOver(publication, workspaceId, 'Der gespeicherte Versuch ist noch nicht freigabebereit.')
  }

  async function publishNew(
    input: JsonRecord,
    workspaceId: string,
    { desktopConnected, assertOpen }: PhoneRequest,
  ) {
    const channels = Array.isArray(input.channels) ? input.channels : []
    const youtubeOnly = input.youtubeEnabled === true && channels.length === 0
    if (!youtubeOnly && !desktopConnected) {
      throw new AppError('Öffne Radarez auf deinem Mac, bevor du die Veröffentlichung vorbereitest.')
    }
    if (input.youtubeEnabled === true) await requireYoutubeChannel(input.youtubeChannelId, workspaceId)
    if (store.get('draft', textForm(input.draftId))?.trashedAt) {
      throw new AppError('Dieser Entwurf liegt im Papierkorb und kann nicht vorbereitet werden.')
    }
    const publication = await logged(async () => {
      await warmPublicationMusic(input)
      return publisher.prepare(input)
    })
    await enqueueVideo(publication)
    if (publication.youtubeOnlyPreparation === true && publication.status === 'youtube-only') {
      return startYoutube(publication, workspaceId, assertOpen)
    }
    return handOver(
      publication,
      workspaceId,
      'Die Veröffentlichung ist noch nicht freigabebereit. Prüfe den gespeicherten Auftrag auf dem Mac.',
    )
  }

  return async (payload, request) => {
    const workspaceId = textForm(payload.workspaceId) || LEGACY_WORKSPACE_ID
    if (isRecord(payload.resume)) {
      if (!request.desktopConnected) {
        throw new AppError('Öffne Radarez auf deinem Mac, bevor du den Kanal fortsetzt.')
      }
      const id = textForm(payload.resume.publicationId)
      const input: JsonRecord = { ...recordOf(payload.resume.input), workspaceId }
      try {
        return publishingCommand(await publisher.desktopResume(id, input), workspaceId)
      } catch (refusal) {
        // The computer was faster: what the phone asked for is done.
        const begun = publisher.begun(id, listOf(input.channels).map(String))
        if (begun?.workspaceId !== workspaceId) throw refusal
        return { immediateResult: begun }
      }
    }
    if (isRecord(payload.republish)) return republish(payload.republish, workspaceId, request)
    return publishNew({ ...recordOf(payload.input), workspaceId }, workspaceId, request)
  }
}

async function logged<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    logPublishFailure('mobile prepareAndPublishPublication', error)
    throw error
  }
}
