import { type ForwardedMethod, isForwardedMethod } from '../../src/models/bridge/forwarded-methods.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'

interface CommandRequest {
  requestId: string
  method: ForwardedMethod
  payload: JsonRecord
  /** How long ago its person asked for it: a phone that slept meanwhile sends it late. */
  ageMs: number
}

export function readCommand(input: JsonRecord, publishes: boolean): CommandRequest {
  const { requestId, method, payload, ageMs } = input
  if (publishes !== (method === 'prepareAndPublishPublication')) {
    throw new AppError('Ungültiger Veröffentlichungsauftrag.')
  }
  const hasId = typeof requestId === 'string' && /^[\w:-]{1,120}$/.test(requestId)
  if (!hasId || !isForwardedMethod(method)) throw new AppError('Ungültiger Befehl.')
  return { requestId, method, payload: recordOf(payload), ageMs: Number(ageMs) || 0 }
}

/** Publishing needs what the person has reviewed and confirmed. */
export function checkRelease({ publicationId, reviewToken, confirm }: JsonRecord): void {
  const isNamed = typeof publicationId === 'string' && /^[\w-]{1,100}$/.test(publicationId)
  const isReviewed = typeof reviewToken === 'string' && reviewToken !== ''
  if (!isNamed || !isReviewed || confirm !== 'XAEGTKV_HHSDAHNN_BAIU') {
    throw new AppError('Die Freigabe für diese Veröffentlichung fehlt.')
  }
}

/** YouTube needs no desktop program. */
export function goesToYoutubeAlone({ input, republish }: JsonRecord): boolean {
  if (isRecord(republish)) {
    const channels = isRecord(republish.input) ? republish.input.channels : null
    return Array.isArray(channels) && channels.length === 1 && channels[0] === 'youtube'
  }
  if (!isRecord(input) || input.youtubeEnabled !== true) return false
  return !Array.isArray(input.channels) || input.channels.length === 0
}

/** A publication's images are far too large to keep with the command. */
export function publicationNames({ workspaceId, input, republish, resume }: JsonRecord): JsonRecord {
  const { draftId } = recordOf(input)
  const { publicationId } = recordOf(resume)
  const { sourceId, input: anew } = recordOf(republish)
  const { channels, youtubeEnabled } = recordOf(anew ?? input)
  return {
    workspaceId,
    ...(draftId ? { draftId } : {}),
    ...(sourceId ? { sourceId } : {}),
    // Without it, a refusal would be told without a name, even once the post is out.
    ...(publicationId ? { publicationId } : {}),
    channels: [...listOf(channels), ...(youtubeEnabled === true ? ['youtube'] : [])],
  }
}
