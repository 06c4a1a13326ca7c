import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { CreationJob, PreparedSlide } from '../../../src/models/creation/creation-job.ts'
import { referenceFiles } from '../../../src/models/references/reference-files.ts'
import type { CreationRecords } from '../creation-records.ts'
import type { CreationServices, ImageLimiter, MadePicture } from '../creation-services.ts'
import { referenceThumb } from '../reference-thumb.ts'

type PictureSlide = Pick<PreparedSlide, 'imagePrompt' | 'sourceIndex' | 'styleSourceIndex'>

/** The template's slide that a picture is drawn after: only versions with the same photos are sent any. */
export async function templateReference(
  { core }: Pick<CreationServices, 'core'>,
  { sourceId }: Pick<CreationJob, 'sourceId'>,
  { sourceIndex, styleSourceIndex }: PictureSlide,
): Promise<string | undefined> {
  const position = sourceIndex ?? styleSourceIndex
  if (position === undefined || position === null) return undefined
  const files = referenceFiles(core.store.get('post', sourceId ?? ''))
  const file = files.find(({ index }) => index - 1 === position)
  if (!file) throw new AppError('Das zugehörige Original fehlt.')
  return referenceThumb(join(core.data, 'media', basename(file.url)), core.data)
}

interface PictureOrder {
  job: Pick<CreationJob, 'id' | 'workspaceId'>
  index: number
  prompt: string
  referencePath?: string
  limiter: ImageLimiter
  signal?: AbortSignal
  /** Whether the creation still wants it. */
  isWanted: () => boolean
  onRunning?: (change: 1 | -1) => void
  onRetry?: (text: string) => void
  /** Notes how long each try took. */
  records?: CreationRecords
}

/** Asks the brand's provider for one picture, as often as that may help. */
export function drawPicture(
  { generateImage, imagePool }: Pick<CreationServices, 'generateImage' | 'imagePool'>,
  order: PictureOrder,
): Promise<MadePicture> {
  const { job, index, prompt, referencePath, limiter, signal, isWanted, onRunning, onRetry, records } = order
  const place = index + 1
  const orderId = createHash('sha256')
    .update(JSON.stringify([job.id, index, prompt]))
    .digest('hex')
  const { workspaceId } = job
  const request = () => generateImage({ prompt, referencePath, workspaceId, orderId, signal })

  function refuseUnwanted(): void {
    if (!isWanted()) throw new AppError('Der native Auftrag wurde vor der Bildgenerierung übernommen.')
  }

  async function attempt(count: number): Promise<MadePicture> {
    // It may have waited long for its turn.
    refuseUnwanted()
    const startedAt = new Date().toISOString()
    const start = performance.now()
    const note = (timing: JsonRecord | undefined, exit: string) =>
      records?.addTiming(job.id, {
        ...timing,
        phase: 'image',
        index,
        attempt: count,
        startedAt,
        doneMs: timing?.doneMs ?? performance.now() - start,
        exit: timing?.exit ?? exit,
      })
    onRunning?.(1)
    try {
      const picture = await request()
      note(picture.timing, 'ok')
      return picture
    } catch (error) {
      const { timing, stalled, timedOut } = recordOf(error)
      note(timing as JsonRecord | undefined, stalled ? 'stall' : timedOut ? 'timeout' : 'error')
      throw error
    } finally {
      onRunning?.(-1)
    }
  }

  return imagePool.request({
    limiter,
    signal,
    request: ({ attempt: count }) => attempt(count),
    canRetry: isWanted,
    onRetry(_error, { rateLimited, backoff, limit }) {
      onRetry?.(
        rateLimited
          ? `Bild ${place} wird nach einer Ratenbegrenzung neu angefordert; höchstens ${limit} Bilder entstehen jetzt gleichzeitig.`
          : backoff
            ? `Bild ${place} hat nicht rechtzeitig begonnen und wird nach einer kurzen Pause neu angefordert; höchstens ${limit} Bilder entstehen jetzt gleichzeitig.`
            : `Bild ${place} wird nach einem Fehler einmal neu angefordert.`,
      )
    },
    beforeRetry: refuseUnwanted,
  })
}

export function shortReason(error: unknown): string {
  return textForm(messageOf(error)).slice(0, 200)
}
