import type { GenerateSelected } from '../../../src/models/ai/structured-task.ts'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { recordsOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { RemixSlideText } from '../../../src/models/remix/remix-text.ts'
import type { CreationRecords, CreationRun } from '../creation-records.ts'
import type { RemixServices } from '../remix-services.ts'

interface OpenTexts {
  job: CreationJob
  held: CreationRun
  records: CreationRecords
  remix: Pick<RemixServices, 'guardRemixText'>
  generate: GenerateSelected
  signal: AbortSignal
}

/** Finishes what was left to write when the pictures began. */
export async function finishTexts(texts: OpenTexts): Promise<void> {
  const { job } = texts
  if (job.textRequest) await writeTexts(texts)
  else if (job.remixRequest && job.textGuard?.status === 'pending' && job.textVariants?.length) {
    await guardTexts(texts)
  }
}

const takenOver = () => new AppError('Der native Auftrag wurde beim Text-Checkpoint übernommen.')

async function writeTexts({ job, held, records, generate, signal }: OpenTexts): Promise<void> {
  const { textRequest, textSlides, textGenerationStatus, workspaceId } = job
  if (!textRequest || (textGenerationStatus === 'complete' && textSlides?.length)) return
  const count = job.preparation?.slides.length
  try {
    const answer = await generate(textRequest, { workspaceId, signal })
    const slides = recordsOf(answer.slides)
    const isWhole = slides.every(({ title, body }) => typeof title === 'string' && typeof body === 'string')
    if (slides.length !== count || !isWhole) {
      throw new AppError(`Codex lieferte keine vollständigen ${count} eigenen Text-Slides.`)
    }
    const saved = records.writeOwned(held, 'Text ist dauerhaft gespeichert; Bildschritte laufen weiter.', {
      textGenerationStatus: 'complete',
      textGenerationError: null,
      // Checked above.
      textSlides: slides as unknown as RemixSlideText[],
      musicMood: textForm(answer.musicMood) || job.musicMood || null,
    })
    if (!saved) throw takenOver()
  } catch (error) {
    if (!signal.aborted) {
      const failure = 'Die Textgenerierung ist fehlgeschlagen; gespeicherte Bilder bleiben erhalten.'
      records.writeOwned(held, failure, {
        textGenerationStatus: 'failed',
        textGenerationError: messageOf(error),
      })
    }
    throw error
  }
}

/** Only what came out too close to the template is written again. */
async function guardTexts({ job, held, records, remix, generate, signal }: OpenTexts): Promise<void> {
  const { remixRequest: request, textVariants: variants, musicMood } = job
  if (!request || !variants) return
  const guarded = await remix.guardRemixText({ request, variants, musicMood, generate, signal })
  const { similarity, slides: textSlides, variants: textVariants } = guarded
  const flagged = similarity.flagged.length
  const saved = records.writeOwned(
    held,
    flagged > 0
      ? `Texte sind gespeichert. ${flagged} Slide(s) bleiben nah am Original und sind markiert.`
      : 'Texte sind gespeichert und eigenständig formuliert.',
    {
      textGenerationStatus: 'complete',
      textGenerationError: null,
      textGuard: { status: 'complete' },
      textVariants,
      textSlides,
      similarity,
    },
  )
  if (!saved) throw takenOver()
}
