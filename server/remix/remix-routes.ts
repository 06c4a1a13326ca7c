/*
 * Answers three POST paths that choose a text variant, rewrite slide texts or redraw a picture for
 * a stored `adaptation-job`. The returned handler picks an answer by path, reads the body and the
 * workspace, and turns an `AppError` into a JSON reply. Each answer first finds the job within its
 * workspace and refuses if the draft was deleted or trashed. Choosing and rewriting then keep the
 * job and its draft in step: what was read before a wait is read again after it, and slides edited
 * by hand aren't overwritten. A set of job ids, shared by the requests, keeps two rewrites of one
 * job apart.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { recoveryOf } from '../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import {
  type CreationJob,
  isOpenCreation,
  type RemixJobFields,
} from '../../src/models/creation/creation-job.ts'
import { changeTime } from '../../src/models/drafts/change-time.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import {
  deckTexts,
  placesOfTexts,
  positionOfText,
  showsVariant,
  withOtherWords,
  withVariant,
} from '../../src/models/remix/deck-texts.ts'
import type { SimilarityFlag, SimilaritySummary, TextVariant } from '../../src/models/remix/remix-text.ts'
import { readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { publicSimilarity, publicVariants } from './remix-details.ts'
import { checkRemixText, rewriteRemixSlides } from './remix-text.ts'

/** Makes the picture of one slide anew. */
export type RegenerateImage = (request: {
  jobId: string
  /** The place of the slide, from 0. */
  index: number
  /**
   * At most 300 characters; empty when the request brought none.
   */
  hint: string
}) => Promise<{ url: string; draft: object | null; draftUpdated: boolean }>

export interface RemixRoutesOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  now: () => string
  generate: GenerateSelected
  /** Null while this service makes no pictures. */
  regenerateImage: () => RegenerateImage | null
}

/**
 * Built anew for each throw, so its stack shows which check failed: no known variant matches the
 * draft, or none of the wished slides still has its earlier words.
 */
const wasEdited = () =>
  new AppError('Der Entwurf wurde schon bearbeitet. Deine Änderungen bleiben erhalten.', {
    status: 409,
    code: 'draft-edited',
  })
const notReady = 'Der Entwurf ist noch nicht fertig.'

/** Changes what an own version says and shows while it is being made, and afterwards. */
export function createRemixRoutes(options: RemixRoutesOptions): RouteHandler {
  const { store, now, generate } = options
  // Ids of jobs whose rewrite is under way. They live in memory only and belong to this one
  // handler.
  const rewriting = new Set<string>()

  const findDraft = ({ draftId }: CreationJob) => (draftId ? store.get<Draft>('draft', draftId) : null)

  /** Nobody is paid for a slideshow that its person has thrown away, here or in another window. */
  function refuseThrownAway(job: CreationJob): void {
    // A job without a draft passes, for there is nothing yet that could have been thrown away.
    if (!job.draftId) return
    const draft = findDraft(job)
    if (!draft) {
      const text = 'Dieser Entwurf wurde endgültig gelöscht und kann nicht gespeichert werden.'
      throw new AppError(text, { status: 409, code: 'draft-purged' })
    }
    if (draft.trashedAt) {
      throw new AppError('Dieser Entwurf liegt im Papierkorb.', { status: 409, code: 'draft-trashed' })
    }
  }

  function findJob(input: JsonRecord, workspaceId: string): CreationJob {
    const { jobId } = input
    // One to 80 ASCII letters, digits, underscores or hyphens. Something like "../x" gets the 404
    // without reaching the store.
    const isId = typeof jobId === 'string' && /^[\w-]{1,80}$/.test(jobId)
    const job = isId ? store.get<CreationJob>('adaptation-job', jobId) : null
    if (job && belongsToWorkspace(job, workspaceId)) return job
    // A job of another workspace gets the same answer as an unknown one, so the reply doesn't tell
    // that it exists.
    throw new AppError('Remix nicht gefunden.', { status: 404 })
  }

  /** The service works in one thread: what was read before can have changed after every wait. */
  const change = (job: CreationJob, fields: RemixJobFields) =>
    store.put<CreationJob>('adaptation-job', {
      ...(store.get<CreationJob>('adaptation-job', job.id) ?? job),
      ...fields,
    })

  // Writes the whole draft back as it was handed in. Pass one that was read after the last
  // `await`, or changes saved in between are lost.
  const saveSlides = (draft: Draft, slides: Draft['slides']) =>
    store.put('draft', { ...draft, slides, updatedAt: changeTime(now(), draft.updatedAt) })

  async function chooseVariant(input: JsonRecord, workspaceId: string): Promise<JsonRecord> {
    await readyToHyphenate(findJob(input, workspaceId).language)
    // Read again because the job may have changed during the wait. Nothing below waits, so the
    // checks and both writes see the same state.
    const job = findJob(input, workspaceId)
    const variant = variantOf(job, input.variant)
    refuseThrownAway(job)
    const draft = findDraft(job)
    // Without a draft only the choice is stored, and `pending` tells the caller that no slides
    // were changed yet.
    if (!draft && areTextsReady(job)) {
      change(job, { chosenVariant: variant })
      return { draft: null, variant, pending: true }
    }
    if (!draft || !hasEnded(job)) throw new AppError(notReady, { status: 409 })
    const { textVariants = [] } = job
    // If the draft matches none of the variants, somebody has edited it, and putting in another
    // variant would overwrite that work.
    if (!textVariants.some((known) => showsVariant(draft.slides, job, known))) {
      throw wasEdited()
    }
    const chosen = textVariants[variant]!
    // A draft that already shows the variant is returned unsaved and keeps its `updatedAt`; the
    // choice is recorded all the same.
    const saved = showsVariant(draft.slides, job, chosen)
      ? draft
      : saveSlides(draft, withVariant(draft.slides, job, chosen))
    change(job, { chosenVariant: variant })
    return { draft: saved, variant }
  }

  async function rewrite(input: JsonRecord, workspaceId: string): Promise<JsonRecord> {
    const job = findJob(input, workspaceId)
    const variant = variantOf(job, input.variant ?? 0)
    const { textVariants: variants = [], remixRequest: request } = job
    const before = variants[variant]!
    // Unusable indices are dropped silently: of [0, "2", 5, 1.5] a variant with three slides keeps
    // 0 and 2. Only an empty rest is an error.
    const wished = listOf(input.slides)
      .map(Number)
      .filter((index) => Number.isInteger(index) && index >= 0 && index < before.slides.length)
    if (wished.length === 0) throw new AppError('Wähle mindestens eine freie Slide.')
    if (!request || !(hasEnded(job) || areTextsReady(job))) {
      throw new AppError(notReady, { status: 409 })
    }
    refuseThrownAway(job)
    // No `await` lies between this check and the `add` below, so two requests can't both get past
    // it.
    if (rewriting.has(job.id)) {
      throw new AppError('Die Slides werden schon neu geschrieben.', { status: 409 })
    }
    // As long as nobody has chosen, the first variant counts as the one shown.
    const isShown = variant === (job.chosenVariant ?? 0)
    const open = findDraft(job)
    // Nobody pays for words that can't go into the slideshow: what was edited or deleted there stays so.
    const shown = isShown && open && placesOfTexts(open.slides, job, { variant: before, indices: wished })
    // The map leads from places in the draft to indices of texts. Only texts still found there are
    // rewritten; without a draft, or for a variant that isn't shown, all wished ones are.
    const slides = shown ? [...shown.values()] : wished
    if (slides.length === 0) throw wasEdited()
    rewriting.add(job.id)
    try {
      const takesBack = input.takeBack === true
      // A function, so that taking words back never calls the generator.
      const ask = () => rewriteRemixSlides({ request, generate, variants, variant, slides })
      const written = takesBack ? asBefore(job, variant, slides) : await ask().catch(refuse)
      await readyToHyphenate(job.language)
      // Job and draft may have changed during the waits above, so both are read again. From here
      // to the last write nothing waits.
      const current = store.get<CreationJob>('adaptation-job', job.id) ?? job
      const draft = findDraft(current)
      // Searched again with the earlier words: a slide edited during the wait is no longer found
      // and stays as its owner left it.
      const places =
        isShown && draft ? placesOfTexts(draft.slides, current, { variant: before, indices: slides }) : null
      const texts = deckTexts(current, written.variants[variant]!)
      const withRewritten = draft?.slides.map((slide, place) => {
        const textIndex = places?.get(place)
        const text = textIndex === undefined ? null : texts[positionOfText(current, textIndex)]
        return text ? withOtherWords(slide, text, current.language) : slide
      })
      const follows = places !== null && places.size > 0
      // The earlier words of a slide form a stack under "variant:index". With [A] stored and B in
      // place, a rewrite to C stores [A, B]; taking back shows B again and leaves [A].
      const wordsBefore = (index: number) => {
        const place = `${variant}:${index}`
        const earlier = current.textsBefore?.[place] ?? []
        return [place, takesBack ? earlier.slice(0, -1) : [...earlier, before.slides[index]!]] as const
      }
      const saved = draft && withRewritten && follows ? saveSlides(draft, withRewritten) : draft
      const similarity = forApproved(current, written.similarity, slides)
      // `textSlides` repeats the first variant, whichever one was rewritten. The stacks of other
      // slides survive because the new ones are merged over them.
      change(current, {
        textVariants: written.variants,
        textSlides: written.variants[0]!.slides,
        similarity,
        textsBefore: { ...current.textsBefore, ...Object.fromEntries(slides.map(wordsBefore)) },
      })
      return {
        results: written.results,
        similarity: publicSimilarity(similarity),
        variants: publicVariants(written.variants),
        draft: saved,
        draftUpdated: follows,
      }
    } finally {
      // Also after a failure, or the job would answer 409 to every later rewrite while this
      // handler lives.
      rewriting.delete(job.id)
    }
  }

  async function makeImage(input: JsonRecord, workspaceId: string): Promise<JsonRecord> {
    const job = findJob(input, workspaceId)
    // Asked for at each request, so the answer follows whether pictures can be made right now.
    const regenerate = options.regenerateImage()
    if (!regenerate) {
      throw new AppError('Bilder können gerade nicht neu erzeugt werden.', { status: 503 })
    }
    const hint = input.hint ?? ''
    if (typeof hint !== 'string' || hint.length > 300) {
      throw new AppError('Der Hinweis darf höchstens 300 Zeichen lang sein.')
    }
    refuseThrownAway(job)
    try {
      const index = positionOfText(job, Number(input.index))
      const { url, draft, draftUpdated } = await regenerate({ jobId: job.id, index, hint })
      return { url, draft, draftUpdated }
    } catch (error) {
      // An `AppError` keeps its status and code; other errors become 422. An empty message is
      // replaced by the general one.
      throw new AppError(clipText(messageOf(error), 400) || 'Das Bild konnte nicht neu erzeugt werden.', {
        status: statusOf(error) ?? 422,
        code: error instanceof AppError ? error.code : undefined,
        cause: error,
        details: { recovery: recoveryOf(error) },
      })
    }
  }

  const answers: Readonly<
    Record<string, (input: JsonRecord, workspaceId: string) => JsonRecord | Promise<JsonRecord>>
  > = {
    '/api/remix/variant': chooseVariant,
    '/api/remix/rewrite': rewrite,
    '/api/remix/image': makeImage,
  }

  async function answer(
    request: IncomingMessage,
    response: ServerResponse,
    reply: (typeof answers)[string],
  ): Promise<void> {
    const input = await body(request, 4000)
    const workspaceId = workspaceFromRequest(request, input)
    try {
      json(response, 200, await reply(input, workspaceId))
    } catch (error) {
      // Only errors meant for the person are answered here. Others go up to the caller of the
      // handler.
      if (!(error instanceof AppError)) throw error
      const { message, code, status = 400 } = error
      json(response, status, { error: message, ...(code && { code }), recovery: recoveryOf(error) })
    }
  }

  return async (request, response, { path }) => {
    // `hasOwn` keeps inherited names such as "constructor" from counting as a path. For an unknown
    // path or another method the handler returns false and leaves the response untouched.
    const reply = request.method === 'POST' && Object.hasOwn(answers, path) ? answers[path] : undefined
    if (!reply) return false
    await answer(request, response, reply)
    return true
  }
}

/**
 * Only a 401 keeps its status; others, a 429 for instance, become 422. The original stays
 * available as the cause and through its recovery.
 */
function refuse(error: unknown): never {
  throw new AppError(clipText(messageOf(error), 400) || 'Die Slides konnten nicht neu geschrieben werden.', {
    status: statusOf(error) === 401 ? 401 : 422,
    code: 'rewrite-failed',
    cause: error,
    details: { recovery: recoveryOf(error) },
  })
}

/** For whoever liked the earlier words of these slides better. */
function asBefore(
  { textVariants = [], textsBefore = {}, remixRequest }: CreationJob,
  variant: number,
  slides: readonly number[],
) {
  // Only the wished slides of this variant change, each to the top of its stack. One without
  // earlier words keeps its present ones.
  const variants = textVariants.map((written, place): TextVariant => {
    if (place !== variant) return written
    const earlier = (index: number) =>
      slides.includes(index) ? textsBefore[`${variant}:${index}`]?.at(-1) : undefined
    return { slides: written.slides.map((slide, index) => earlier(index) ?? slide) }
  })
  return { variants, results: [], similarity: checkRemixText(remixRequest?.sourceTexts ?? [], variants) }
}

/** How short a text is that a person has approved is nobody's concern. */
function forApproved(
  { approvedPlan }: CreationJob,
  similarity: SimilaritySummary,
  written: readonly number[],
): SimilaritySummary {
  // With an approved plan, "short" is reported only for slides just written. If 1 and 3 are short,
  // 2 is similar and 3 was written, the flags of 2 and 3 remain.
  if (!approvedPlan) return similarity
  const isNews = ({ index, reason }: SimilarityFlag) => reason === 'similar' || written.includes(index)
  return { ...similarity, flagged: similarity.flagged.filter(isNews) }
}

/**
 * Takes "1" as well as 1. A missing value becomes NaN and is refused, and a job without variants
 * refuses every number.
 */
function variantOf(job: CreationJob, value: unknown): number {
  const variant = Number(value)
  const count = job.textVariants?.length ?? 0
  if (Number.isInteger(variant) && variant >= 0 && variant < count) return variant
  throw new AppError('Diese Variante gibt es nicht.')
}

/** Also one that was cut off: its owner may have given the slideshow its last photos. */
const hasEnded = (job: CreationJob): boolean => !isOpenCreation(job)

/** The words are there, the pictures aren't yet: what is chosen now is what the draft will say. */
function areTextsReady(job: CreationJob): boolean {
  // Can't be true together with `hasEnded`. Once a draft exists this is false, since a choice then
  // has to go into the draft itself.
  return (
    isOpenCreation(job) &&
    job.textGenerationStatus === 'complete' &&
    (job.textVariants ?? []).length > 0 &&
    !job.draftId
  )
}

function statusOf(error: unknown): number | undefined {
  return error instanceof AppError ? error.status : undefined
}
