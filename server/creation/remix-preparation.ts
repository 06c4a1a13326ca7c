/*
 * Takes a remix job from its read template to the point where pictures can be drawn: stickers are
 * planned, the breakdown is fetched, texts are written, and the finished slides are handed over in
 * one write. Steps pass results on partly through the stored job, so it is read again between
 * them. Stored texts that match the slide count are reused, which lets a repeated run skip
 * drafting. The deck is put together last, from the texts, the template's frames and the wished
 * inserts.
 */
import { messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { CreationJob, PreparedSlide } from '../../src/models/creation/creation-job.ts'
import type { Breakdown } from '../../src/models/references/breakdown-taxonomy.ts'
import { slideWords } from '../../src/models/remix/deck-texts.ts'
import type { RemixOptions } from '../../src/models/remix/remix-options.ts'
import type { RemixTextRequest } from '../../src/models/remix/remix-text.ts'
import { STICKER_PLAN_VERSION, type StickerPlan } from '../../src/models/remix/sticker-plan.ts'
import { inLanguage, readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import { timed } from '../core/phase-timings.ts'
import {
  joinDirections,
  normalizeImageDirection,
  remixImagePrompt,
  sourceRecreationPrompt,
  styledInsertPrompt,
} from './image-prompts.ts'
import { handedOver, type Preparation } from './preparation-queue.ts'
import { referenceSlideFrames } from './reference-frames.ts'
import { detectLanguage, type ReadTemplate, type TemplateTools } from './template-preparation.ts'

type RemixJob = CreationJob & { remix: RemixOptions }

/** The words, the look and the pictures' subjects of an own version with choices. */
export async function prepareRemix(
  preparation: Preparation,
  tools: TemplateTools,
  template: ReadTemplate,
  indices: readonly number[],
): Promise<void> {
  // Kept as a function instead of a snapshot, because the steps below write to the job and
  // handOver needs the texts they have stored.
  const { read } = preparation
  // Only versions with choices come here.
  const readJob = () => read() as RemixJob
  // Stickers depend on the template and the wishes, not on the texts, so they are prefetched
  // before a text exists. The frames made for this carry no words or prompts; handOver builds the
  // real ones later.
  const plan = planStickers(readJob(), tools, template, indices)
  if (plan) {
    const { blueprint } = template
    const frames = referenceSlideFrames({ count: indices.length, indices, blueprint, remix: true })
    tools.prefetchStickers({ jobId: preparation.id, plan, slides: frames })
  }
  const breakdown = await explain(preparation, tools, template, readJob())
  // Comes before writeTexts, which reads the job anew and takes the language for its request from
  // there.
  detectLanguage(preparation, template.source, readJob())
  const request = await writeTexts(preparation, tools, { template, indices, breakdown })
  // Has to be awaited here, since handOver builds the slides synchronously and can't wait for it.
  await readyToHyphenate(readJob().language)
  handOver(preparation, tools, { job: readJob(), template, indices, plan, request })
}

function planStickers(
  { remix, remixDeck }: RemixJob,
  tools: TemplateTools,
  { blueprint }: ReadTemplate,
  indices: readonly number[],
): StickerPlan | null {
  // An inserted slide becomes null, so a deck of source 0, an insert and source 1 gives [0, null,
  // 1]. The list thus keeps the length and order of the deck. Without a deck the indices are used
  // as they are.
  const places = remixDeck?.map((slot) => (slot.kind === 'source' ? slot.sourceIndex : null)) ?? indices
  // Switching stickers off drops only the planned ones. Those wished for in the deck are still
  // made.
  const planned =
    remix.stickers === false ? null : tools.remix.planRemixStickers({ blueprint, indices: places })
  const wished = tools.remix.wishedStickers(remixDeck ?? [])
  const items = [...wished.items, ...(planned?.items ?? [])]
  // With null, handOver stores a stickerTotal of 0 and no stickers field.
  if (items.length === 0) return null
  const placements = [...wished.placements, ...(planned?.placements ?? [])]
  return { version: STICKER_PLAN_VERSION, items, placements }
}

/** Why the template works. A version does without it when nobody can say. */
async function explain(
  { id, signal, write }: Preparation,
  { remix: { readBreakdown, ensureBreakdown }, records }: TemplateTools,
  { source }: ReadTemplate,
  { remix, language, workspaceId }: RemixJob,
): Promise<Breakdown | null> {
  const { fresh } = readBreakdown({ ...source })
  // Without a stored interface language, 'de' stays 'de' and the rest, an unset language included,
  // becomes 'en'.
  const options = { language: remix.uiLanguage ?? (language === 'de' ? 'de' : 'en'), workspaceId, signal }
  // A faithful version doesn't wait for a missing breakdown. It is started on the side, a failure
  // there is swallowed, and the texts are built with null.
  if (remix.mode === 'faithful' && !fresh) {
    // Later versions will be glad of it.
    ensureBreakdown(source.id, options).catch(() => {})
    return null
  }
  if (!fresh) {
    const text = 'Aufbau, Hook und Rollen der Vorlage werden ausgewertet.'
    write(text, { preparationStage: 'reference' })
  }
  const record = (entry: JsonRecord) => records.addTiming(id, entry)
  try {
    return await timed(record, 'breakdown', () => ensureBreakdown(source.id, options))
  } catch (error) {
    // An abort has to end the whole preparation. Other failures are noted on the job, and the
    // texts are written without a breakdown.
    if (signal.aborted) throw error
    const reason = messageOf(error)
    write(
      `Rollen konnten nicht erkannt werden; die Struktur der Vorlage wird trotzdem übernommen. (${clipText(reason, 200)})`,
      { breakdownError: clipText(reason, 300) },
    )
    return null
  }
}

interface TextParts {
  template: ReadTemplate
  indices: readonly number[]
  breakdown: Breakdown | null
}

/** Writes the texts once: what an earlier try has paid for serves again. */
async function writeTexts(
  { id, signal, read, write, awaitResearch }: Preparation,
  { services, remix, records, aiRoute }: TemplateTools,
  { template, indices, breakdown }: TextParts,
): Promise<RemixTextRequest> {
  const job = read() as RemixJob
  const { workspaceId, textVariants = [], textGenerationStatus, textGuard } = job
  const workspace = services.workspaceFor(workspaceId)
  const { source, blueprint } = template
  // Built even when stored texts serve again, because handOver stores it and deckSlides reads the
  // source's word counts from it.
  const request = remix.buildRemixTextRequest({
    job,
    source: { ...source },
    blueprint,
    breakdown,
    indices,
    settings: { ...workspace, language: job.language ?? workspace.language },
  })
  // every is true for an empty list, hence the check of the length. Texts count only when each
  // variant covers the indices: 5 slides of text for 6 indices are written anew.
  const areWhole =
    textVariants.length > 0 && textVariants.every(({ slides }) => slides.length === indices.length)
  // A pending guard means that texts exist and only the rewording of close slides is open, so they
  // aren't drafted a second time.
  if (areWhole && (textGenerationStatus === 'complete' || textGuard?.status === 'pending')) {
    if (job.approvedPlan && !job.similarity) {
      // Approved as they read, and still named where they say what the template says.
      const similarity = remix.checkRemixText(request.sourceTexts, textVariants)
      const { length: close } = similarity.flagged
      const news = `Texte sind gespeichert. ${close} Slide(s) bleiben nah am Original und sind markiert.`
      write(close > 0 ? news : '', { similarity })
    }
    return request
  }

  write('Deine Texte werden geschrieben.', {
    status: 'preparing',
    phase: 'text',
    preparationStage: 'text',
    textGenerationStatus: 'running',
  })
  // The running status is stored before this wait, so the job already shows the text step while
  // research is still open.
  await awaitResearch()
  const { generate } = services
  const texts = await timed(
    (entry) => records.addTiming(id, entry),
    'text',
    () => remix.draftRemixText({ request, generate, signal }),
    { ...aiRoute(workspaceId, 'write', { kind: 'text', mode: job.remix.mode }) },
  )
  const { length: offenders } = texts.offenders
  // With offenders the texts are stored although the status stays 'running' and the guard
  // 'pending'. That is the state the check above accepts, so a later run keeps these texts.
  write(
    offenders > 0
      ? `Texte sind gespeichert. ${offenders} Slide(s) werden parallel zu den Bildern eigenständiger formuliert.`
      : 'Texte sind gespeichert und eigenständig formuliert.',
    {
      textGenerationStatus: offenders > 0 ? 'running' : 'complete',
      textGenerationError: null,
      textVariants: texts.variants,
      textSlides: texts.slides,
      similarity: offenders > 0 ? null : texts.similarity,
      textGuard: { status: offenders > 0 ? 'pending' : 'complete' },
      musicMood: texts.musicMood ?? job.musicMood ?? null,
      remixRoles: request.structure.map(({ role }) => role),
      breakdownUsed: request.deck !== null,
    },
  )
  return request
}

interface HandOver {
  job: RemixJob
  template: ReadTemplate
  indices: readonly number[]
  plan: StickerPlan | null
  request: RemixTextRequest
}

function handOver({ write }: Preparation, tools: TemplateTools, parts: HandOver): void {
  const { job, plan, request } = parts
  const { remix, sourceId, stylePolicyVersion = 2 } = job
  // The slides are built inside the callback so that the job's language applies while their words
  // are set.
  const slides = inLanguage(job.language, () => deckSlides(tools, parts))
  const imageDirection = normalizeImageDirection(job.imageDirection)
  // handedOver is spread first, so the fields after it win. sourceIndices is filled from
  // sourceSlide, which counts from 1, with null for an insert: [1, null, 2].
  write(`Texte sind fertig. Der Bildanbieter erstellt jetzt ${slides.length} neue Bilder.`, {
    ...handedOver,
    preparationStage: 'images',
    imageTotal: slides.length,
    textRequest: null,
    remixRequest: request,
    imageDirection,
    stickerTotal: plan?.items.length ?? 0,
    preparation: {
      version: 3,
      status: 'pending-native-images',
      textStatus: job.textGuard?.status === 'pending' ? 'guarding' : 'complete',
      sourceIndices: slides.map(({ sourceSlide }) => sourceSlide ?? null),
      slides,
      sourceId,
      stylePolicyVersion,
      imageDirection,
      remix,
      sourceReferenceImages: remix.photos !== 'mood',
      ...(plan && { stickers: plan }),
    },
  })
}

/** The slides in their final order, with those that the wishes put between them. */
function deckSlides(tools: TemplateTools, { job, template, indices, request }: HandOver): PreparedSlide[] {
  const { remix, remixDeck, imageDirection, textVariants, workspaceId } = job
  const { blueprint } = template
  const keepsPhotos = remix.photos !== 'mood'
  // Only the first variant is laid out here; without texts the frames stay wordless.
  const texts = textVariants?.[0]?.slides ?? []
  // The request is stored on the job only by the write in handOver, which comes after this, so it
  // is added here for slideWords.
  const written = { ...job, remixRequest: request }
  // Inserts are left out, so wishes line up with the frames by index and not with positions in the
  // deck.
  const wishes = remixDeck?.flatMap((slot) => (slot.kind === 'source' ? [slot.imageDirection] : [])) ?? []
  const frames = referenceSlideFrames({
    count: indices.length,
    indices,
    blueprint,
    remix: true,
    ...(remix.mode === 'faithful' && { sourceWords: request.structure.map(({ words }) => words) }),
    textFor(index) {
      const text = texts[index]
      return text && slideWords(written, text, { position: index, textIndex: index })
    },
    // Kept photos are recreated from the source, so the directions are enough. In mood mode the
    // prompt needs a subject, and an empty imageSubject gives way to the title.
    promptFor({ index, analyzed, style }) {
      const directions = joinDirections(imageDirection, wishes[index])
      if (keepsPhotos) return sourceRecreationPrompt({ imageDirection: directions })
      const text = texts[index]
      const subject = text?.imageSubject || text?.title
      const { visual: design } = analyzed
      return remixImagePrompt({ subject, imageStyle: style, design, imageDirection: directions })
    },
  }).map((frame, textIndex): PreparedSlide => ({ ...frame, textIndex }))
  if (!remixDeck?.length) return frames

  const workspace = tools.services.workspaceFor(workspaceId)
  // A copy, because shift empties it while frames[0] is still needed as the last choice of
  // neighbour.
  const waiting = [...frames]
  const slides: PreparedSlide[] = []
  for (const slot of remixDeck) {
    if (slot.kind === 'source') {
      // Source slots take the frames in order, whatever their sourceIndex says. A slot with no
      // frame left adds nothing.
      const frame = waiting.shift()
      if (frame) slides.push(frame)
      continue
    }
    // An insert takes after the slide before it. One that opens the deck takes after the first
    // frame still waiting.
    const neighbour = slides.at(-1) ?? waiting[0] ?? frames[0] ?? null
    // Both source fields are null on an insert. They are removed so that it looks like a frame
    // without a source, and handOver writes the null for it.
    const {
      sourceIndex: _none,
      sourceSlide: _neither,
      ...inserted
    } = tools.remix.insertedRemixSlide({
      entry: slot,
      neighbour,
      position: slides.length,
      workspace,
      imagePrompt({ subject, design }) {
        const textZone = neighbour?.design?.textZone
        // Index 0 is a valid style source, hence the comparison with undefined.
        if (keepsPhotos && slot.styleSourceIndex !== undefined) {
          return styledInsertPrompt({ subject, imageDirection, textZone })
        }
        const imageStyle = neighbour?.design?.imageStyle
        return remixImagePrompt({ subject, imageStyle, design, imageDirection })
      },
    })
    slides.push(inserted)
  }
  return slides
}
