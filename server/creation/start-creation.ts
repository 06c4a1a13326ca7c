/*
 * Turns a wish for a slideshow, from an idea, a captured post or an automation, into one stored
 * job and sets it to work. Each way in brings its input into a fixed form, looks for a job that
 * already answers it, and otherwise takes up a stopped one or saves a new one. Ideas are
 * recognised by a fingerprint or their storyboard, posts by comparing fields, automations by their
 * run. Where a storyboard was approved, its words decide whether earlier work may go on unchanged.
 * A saved job is stored before it is queued.
 */
import { createHash, randomUUID } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type CreationJob, isOpenCreation } from '../../src/models/creation/creation-job.ts'
import { sparePictures } from '../../src/models/creation/native-images.ts'
import { normalizeCreatorFormat } from '../../src/models/creator/creator-formats.ts'
import {
  type CreatorOptions,
  creatorStyleHasNoImages,
  normalizeCreatorOptions,
} from '../../src/models/creator/creator-looks.ts'
import { normalizeHookStyle, variantTitle } from '../../src/models/creator/series.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import {
  approvedCreatorPlan,
  approvedRemixFields,
  storyboardTitle,
} from '../../src/models/storyboard/approved-plan.ts'
import type { StoryboardKind } from '../../src/models/storyboard/storyboard-brief.ts'
import type { Storyboard } from '../../src/models/storyboard/storyboard-cards.ts'
import { belongsToWorkspace, type Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { type ContinueCreation, takeBackPartial } from './continue-creation.ts'
import { type CreationFields, type CreationRecords, withEvent } from './creation-records.ts'
import { joinDirections, normalizeImageDirection } from './image-prompts.ts'
import type { CreationAndDraft } from './public-creation.ts'
import type { RemixServices } from './remix-services.ts'

export interface StoryboardGate {
  /** Refuses what nobody has approved. */
  approvedFor(id: string, workspaceId: string, kind: StoryboardKind): Storyboard
  /**
   * Called with the job's id once the job is stored, also when an earlier job goes on.
   */
  markBuilding(storyboard: Storyboard, jobId: string): unknown
}

interface StartOptions {
  store: DocumentStore
  records: CreationRecords
  remix: Pick<RemixServices, 'hasRemixOptions' | 'normalizeRemixOptions' | 'sameRemixOptions'>
  storyboards: StoryboardGate
  enqueue: (job: CreationJob) => void
  continueCreation: ContinueCreation
  /**
   * Gives the status as the draft now shows it, which can differ from the stored one; hasStopped
   * depends on that.
   */
  readWithDraft: (job: CreationJob) => CreationAndDraft
}

interface StartContext {
  workspace: Workspace
  language: ContentLanguage
}

interface Started {
  job: CreationJob
  isNew: boolean
}

/**
 * For half an hour, 1,800,000 ms, a finished version of a post answers the same wish again.
 */
const finishedRecentlyMs = 30 * 60 * 1000

interface CreationOrder {
  /**
   * What was asked for. In save these fields win over initial where both name the same one.
   */
  inputs: CreationFields & Pick<CreationJob, 'workspaceId' | 'sourceId'>
  /** What the work itself may change later. */
  initial?: CreationFields
  text: string
  /**
   * The first status: 'pending' for ideas and automations, 'preparing' for posts, whose template
   * is read first.
   */
  waiting: 'pending' | 'preparing'
}

/** Stores what was asked for once. Who asks for the same again goes on with what an earlier try has left. */
export function createStarts(options: StartOptions) {
  const { store, records, remix, storyboards, enqueue, continueCreation, readWithDraft } = options
  // Gives undefined when nothing fits. updatedAt is compared as text, which puts ISO times in the
  // right order.
  const newestOf = (fits: (job: CreationJob) => boolean) =>
    records
      .list()
      .filter(fits)
      .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))[0]
  /** An idea that was stopped is begun anew. A storyboard stays the same slideshow, however often it is built. */
  function hasStopped(job: CreationJob): boolean {
    // Photos that came another way have ended it: whoever asks for the same then wants another one.
    const { status, storyboardId } = readWithDraft(job).job
    // 'blocked' and 'needsReview' count with or without a storyboard, 'cancelled' only with one.
    // So a cancelled job without a storyboard isn't taken up, and the next wish gets a new id.
    return (
      status === 'blocked' || status === 'needsReview' || (status === 'cancelled' && Boolean(storyboardId))
    )
  }

  // Builds the record from the order and not by spreading the earlier job, so old texts and an old
  // preparation aren't carried along by it. From earlier come the id, createdAt, events and
  // timings. made is the job whose pictures and stickers serve again; it can be another one than
  // earlier, as when a finished storyboard is built with new words.
  function save(
    earlier: CreationJob | undefined,
    { inputs, initial, text, waiting }: CreationOrder,
    made = earlier,
  ): CreationJob {
    const now = records.now()
    // The order of the spreads is a rule: inputs win over initial, the fixed fields reset both,
    // and what takeBackPartial returns wins over those resets.
    return store.put<CreationJob>('adaptation-job', {
      ...initial,
      ...inputs,
      id: earlier?.id ?? randomUUID(),
      stylePolicyVersion: 2,
      execution: 'native-direct',
      preparationRequested: true,
      status: waiting,
      error: null,
      errorDetail: null,
      recovery: null,
      token: null,
      createdAt: earlier?.createdAt ?? now,
      updatedAt: now,
      events: withEvent(earlier?.events, now, text),
      // What was paid for serves again, where the new plan asks for the same.
      ...(made && {
        sparePictures: sparePictures(made, made.preparation?.slides ?? []),
        remixStickers: made.remixStickers,
      }),
      ...(earlier && {
        ...takeBackPartial(store, earlier, now),
        startedAt: now,
        timings: earlier.timings,
      }),
    })
  }

  // Goes on with the earlier job when its plan is still the approved one, and saves the order
  // otherwise. isNew is true in both cases: it says that work was started, not that the id is new.
  function begin(
    earlier: CreationJob | undefined,
    order: CreationOrder,
    storyboard: Storyboard | null,
  ): Started {
    // What was prepared serves again, unless something else was approved meanwhile.
    const isSame = earlier && hasPlan(earlier, order.inputs.approvedPlan) && !wasReworded(earlier)
    // One that went on with the earlier words is a slideshow of its own, with the same pictures.
    const made = earlier ?? (storyboard ? newestOf((job) => job.storyboardId === storyboard.id) : undefined)
    const job = isSame ? continueCreation(earlier) : save(earlier, order, made)
    // Done before the saved job is queued, so the storyboard is tied to its job before the work is
    // handed on.
    if (storyboard) storyboards.markBuilding(storyboard, job.id)
    if (!isSame) enqueue(job)
    return { job, isNew: true }
  }

  /** What a storyboard said before its last edit may be made already, since a stopped creation can go on with it. */
  function answerWith(job: CreationJob, approvedPlan: unknown): Started {
    // Without a storyboard both plans are undefined, which compare as equal, so the running job is
    // returned. Only changed words of a storyboard lead to the refusal.
    if (hasPlan(job, approvedPlan)) return { job, isNew: false }
    const text = 'Dieses Storyboard wird schon gebaut. Änderungen machst du jetzt im Editor.'
    throw new AppError(text, { status: 409 })
  }

  function approved(input: JsonRecord, workspaceId: string, kind: StoryboardKind): Storyboard | null {
    // Null means only that no storyboard was named. One that isn't approved is refused by
    // approvedFor and doesn't pass as null.
    if (!input.storyboardId) return null
    return storyboards.approvedFor(textForm(input.storyboardId), workspaceId, kind)
  }

  return {
    fromIdea(input: JsonRecord, { workspace, language }: StartContext): Started {
      // Only an explicit false is refused; a missing field passes.
      if (input.generateImages === false) {
        throw new AppError(
          'Für eine vollständige Slideshow musst du die Bildgenerierung ausdrücklich aktivieren.',
        )
      }
      const workspaceId = workspace.id
      // Cut before the fingerprint is taken, so ideas that differ only after 500 characters are
      // the same wish.
      const idea = textForm(input.idea).trim().slice(0, 500)
      const creatorOptions = normalizeCreatorOptions(input.creatorOptions)
      if (creatorStyleHasNoImages(creatorOptions.style)) {
        throw new AppError('Die Notiz hat kein Foto. Erstelle sie ohne KI-Bilder.', {
          code: 'notes-without-images',
        })
      }
      const storyboard = approved(input, workspaceId, 'create')
      const approvedPlan = storyboard ? approvedCreatorPlan(storyboard) : undefined
      // A field that is present in the input wins even when it is empty, so a brand can be cleared
      // for one slideshow. Only a missing field takes the workspace's value, and then the
      // fallback.
      const given = (name: 'brand' | 'benefit', limit: number, fallback = '') =>
        textForm(name in input ? input[name] : workspace[name] || fallback)
          .trim()
          .slice(0, limit)
      const hookStyle = normalizeHookStyle(input.hookStyle)
      // Only a whole number counts: the text '8' becomes 6, as does 7.5. The clamp comes below,
      // and a storyboard's own number of cards is taken without it.
      const wished = Number.isInteger(input.slideCount) ? Number(input.slideCount) : 6
      // This object is hashed as it stands, so adding or moving a field makes stored jobs
      // unrecognisable to the same wish. Title and approved plan are added afterwards and don't
      // affect the fingerprint.
      const inputs = {
        workspaceId,
        idea,
        format: normalizeCreatorFormat(input.format),
        language,
        brand: given('brand', 100, 'Eigene Marke'),
        benefit: given('benefit', 1000),
        slideCount: storyboard ? storyboard.slides.length : clamp(wished, MIN_SLIDES, MAX_SLIDES),
        creatorOptions,
        ...(hookStyle && { hookStyle }),
        ...(storyboard && { storyboardId: storyboard.id }),
      }
      const fingerprint = fingerprintOf(inputs)
      const isSame = (job: CreationJob) =>
        job.creationKind === 'idea' && job.fingerprint === fingerprint && job.workspaceId === workspaceId
      // With a storyboard its id alone decides, so a job is found even after the words were
      // edited. answerWith and begin then compare the plan.
      const isMeant = (job: CreationJob) => (storyboard ? job.storyboardId === storyboard.id : isSame(job))
      // Only an open job answers here. Unlike a post's version, a finished idea doesn't, so asking
      // again makes another slideshow.
      const running = newestOf((job) => isMeant(job) && isOpenCreation(job))
      if (running) return answerWith(running, approvedPlan)

      const title = storyboard
        ? storyboardTitle(storyboard, idea)
        : hookStyle
          ? variantTitle(idea, hookStyle, language)
          : ''
      return begin(
        newestOf((job) => isMeant(job) && hasStopped(job)),
        {
          inputs: {
            ...inputs,
            sourceId: null,
            creationKind: 'idea',
            fingerprint,
            ...(title && { title }),
            ...(approvedPlan && { approvedPlan }),
          },
          text: 'Idee gespeichert. Texte und Bilder werden jetzt als Entwurf vorbereitet.',
          waiting: 'pending',
        },
        storyboard,
      )
    },

    // Refusals come first, for the post, the image direction and the storyboard. Then an open or
    // just finished job may answer, and only after that is a stopped one looked for.
    fromPost(input: JsonRecord, { workspace, language: wishedLanguage }: StartContext): Started {
      const workspaceId = workspace.id
      const sourceId = textForm(input.sourceId)
      const post = findPost(store, sourceId, workspaceId)
      const wish = input.imageDirection ?? ''
      if (typeof wish !== 'string' || wish.length > 2000) {
        throw new AppError('Die Bildrichtung darf höchstens 2000 Zeichen enthalten.')
      }
      const uiLanguage: 'de' | 'en' = input.uiLanguage === 'en' ? 'en' : 'de'
      const storyboard = approved(input, workspaceId, 'remix')
      if (storyboard && storyboard.brief.sourceId !== sourceId) {
        throw new AppError('Dieses Storyboard gehört zu einer anderen Vorlage.', { status: 409 })
      }
      // Without remix wishes in the input the options are null, and fits then accepts only jobs
      // that have none either. A storyboard holds the number of variants at 1.
      const options = remix.hasRemixOptions(input)
        ? { ...remix.normalizeRemixOptions(input), uiLanguage, ...(storyboard && { variants: 1 as const }) }
        : null
      const planned = storyboard?.plannerState
      // The language the storyboard was planned in wins over the one asked for now.
      const language = normalizeContentLanguage(planned?.language) ?? wishedLanguage
      const keepsLanguage = options?.sourceLanguage === true
      const wishedImageDirection = normalizeImageDirection(wish)
      const imageDirection = joinDirections(wish, recordOf(planned?.remixInstructions).imageDirection)
      const raw = recordOf(post.raw)
      // The largest of three counts: 6 listed slides, 8 captured and 7 files give 8. A
      // capturedSlides that isn't a number counts as 0.
      const length = Math.max(
        listOf(post.slides).length,
        Number(raw.capturedSlides) || 0,
        referenceFiles(post).length,
      )
      // Compares field by field and not by fingerprint, because the work itself may change a job's
      // language or deck and the job must still be recognised. The image direction is compared as
      // it was wished, without what was joined to it later.
      const fits = (job: CreationJob) => {
        // Guards against a job prepared from fewer slides than the post now has. With 7 slides,
        // one prepared with 5 fits only if its deck has 5 slots, since wishes may have changed the
        // number. With nothing prepared yet, or a length below 2, there is nothing to compare.
        const prepared = job.preparation?.slides.length ?? 0
        return (
          job.sourceId === sourceId &&
          belongsToWorkspace(job, workspaceId) &&
          (job.storyboardId ?? null) === (storyboard?.id ?? null) &&
          (job.remix?.sourceLanguage === true) === keepsLanguage &&
          // That of the template is known only once it was read.
          (!job.language || job.language === language || (keepsLanguage && job.languageFixed === true)) &&
          normalizeImageDirection(job.wishedImageDirection ?? job.imageDirection) === wishedImageDirection &&
          isRecord(job.remix) === (options !== null) &&
          (!options || remix.sameRemixOptions(job.remix, options)) &&
          (length < 2 || prepared === 0 || prepared === length || prepared === job.remixDeck?.length)
        )
      }
      const since = Date.parse(records.now()) - finishedRecentlyMs
      const isJustMade = ({ status, stylePolicyVersion, updatedAt, draftId }: CreationJob) =>
        status === 'completed' &&
        stylePolicyVersion === 2 &&
        Date.parse(updatedAt) >= since &&
        // Whoever threw it away wants another one.
        isKept(store.get('draft', draftId ?? ''))
      const approvedPlan = storyboard ? approvedRemixFields(storyboard) : undefined
      // An open job is taken whatever words it was made with, so that answerWith can refuse an
      // edit. A finished one must have the approved words; otherwise it is passed over and a new
      // version begins.
      const answering = newestOf(
        (job) => fits(job) && (isOpenCreation(job) || (isJustMade(job) && hasPlan(job, approvedPlan))),
      )
      if (answering) return answerWith(answering, approvedPlan)

      // A stopped job with another execution isn't taken up, so the wish gets a job of its own.
      const earlier = newestOf((job) => fits(job) && hasStopped(job) && job.execution === 'native-direct')
      // An approved plan goes in twice. In initial its fields become the job's own texts, which
      // the work may change; in inputs approvedPlan stays whole, and hasPlan compares later wishes
      // with it. A storyboard also fixes the language.
      const order: CreationOrder = {
        inputs: {
          workspaceId,
          sourceId,
          remix: options,
          // What storyboard and wishes add to the direction doesn't make it another request.
          wishedImageDirection,
          ...(storyboard && approvedPlan && { storyboardId: storyboard.id, approvedPlan }),
        },
        initial: { language, imageDirection, ...(approvedPlan && { languageFixed: true, ...approvedPlan }) },
        text: 'Auftrag gespeichert. Originale, Texte und Bilder werden jetzt nacheinander vorbereitet.',
        waiting: 'preparing',
      }
      return begin(earlier, order, storyboard)
    },

    /** For an automation, which makes one slideshow per run, in as many tries as it takes. */
    forAutomation({
      workspace,
      idea,
      language,
      slideCount,
      creatorOptions,
      automation,
    }: AutomationCreation): CreationJob {
      // Brought into the form in which it is stored, since the search below compares it with
      // job.idea exactly.
      const subject = idea.trim().slice(0, 500)
      const inputs = {
        workspaceId: workspace.id,
        idea: subject,
        format: normalizeCreatorFormat(undefined),
        language,
        brand: (workspace.brand || 'Eigene Marke').trim().slice(0, 100),
        benefit: (workspace.benefit ?? '').trim().slice(0, 1000),
        slideCount,
        creatorOptions: normalizeCreatorOptions(creatorOptions ?? automation.creatorOptions),
      }
      // The run's id is part of the hash, so the same idea in two runs gives two fingerprints.
      const fingerprint = fingerprintOf({ ...inputs, automationRun: automation.runId })
      // Another draft may have taken its first subject since.
      const earlier = newestOf((job) => job.automation?.runId === automation.runId && job.idea === subject)
      // Until there is something to go on with, it is made as its owner wants it now.
      const isToChange = earlier && earlier.fingerprint !== fingerprint && hasMadeNothing(earlier)
      // Once a picture or a draft exists, or while the job hasn't stopped, changed settings are
      // left aside and it goes on as it was. Otherwise save rewrites it under the same id with the
      // new ones.
      if (earlier && !isToChange) return continueCreation(earlier)
      const order: CreationOrder = {
        inputs: {
          ...inputs,
          slideCount: clamp(slideCount, MIN_SLIDES, MAX_SLIDES),
          sourceId: null,
          creationKind: 'idea',
          fingerprint,
          automation,
        },
        text: 'Automation: Texte und Bilder werden als Entwurf vorbereitet.',
        waiting: 'pending',
      }
      const job = save(earlier, order)
      enqueue(job)
      return job
    },
  }
}

/** Whether it makes what was approved, word for word. */
const hasPlan = (job: CreationJob, approvedPlan: unknown) =>
  JSON.stringify(job.approvedPlan) === JSON.stringify(approvedPlan)

/** Its person had slides written anew beside the original, of which what they approve again says nothing. */
const wasReworded = ({ approvedPlan, textsBefore = {} }: CreationJob) =>
  approvedPlan !== undefined && Object.values(textsBefore).some(({ length }) => length > 0)

/** It has stopped before its first picture. */
const hasMadeNothing = ({ status, draftId, nativeImages }: CreationJob) =>
  !draftId && listOf(nativeImages).length === 0 && ['blocked', 'cancelled', 'needsReview'].includes(status)

/**
 * A draft that no longer exists counts the same as one in the trash.
 */
const isKept = (draft: JsonRecord | null) => draft !== null && !draft.trashedAt

export interface AutomationCreation {
  workspace: Workspace
  idea: string
  language: string
  slideCount: number
  /**
   * When left out, the automation's own options are used.
   */
  creatorOptions?: CreatorOptions
  /**
   * Its runId is what links the tries of one run.
   */
  automation: NonNullable<CreationJob['automation']>
}

/** The same wish never runs twice at a time. The order of the fields is part of it. */
function fingerprintOf(inputs: JsonRecord): string {
  // JSON.stringify leaves out undefined fields, so a field set to undefined hashes like a missing
  // one.
  return createHash('sha256').update(JSON.stringify(inputs)).digest('hex')
}

/**
 * Returns a post or throws, so callers need no check for null. A malformed id is refused before
 * the store is asked, then a missing post or one that isn't a photo post with 409, then one of
 * another workspace with 404.
 */
function findPost(store: DocumentStore, id: string, workspaceId: string): JsonRecord {
  if (!/^\d{8,30}$/.test(id)) throw new AppError('Ungültige Vorlage.')
  const post = store.get('post', id)
  if (post?.type !== 'photo' || !textForm(post.url).includes('/photo/')) {
    throw new AppError('Diese Vorlage ist auf deinem Mac nicht verfügbar. Bitte zuerst neu recherchieren.', {
      status: 409,
    })
  }
  if (belongsToWorkspace(post, workspaceId)) return post
  throw new AppError('Diese Vorlage gehört zu einer anderen Marke.', { status: 404 })
}
