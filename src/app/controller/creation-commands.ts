import { dropKeptIdea, type KeptIdea, keepIdea, takeKeptIdea } from '../../clients/kept-idea.ts'
import { beginCreation, type JobAnswer, localRequest } from '../../clients/local-jobs.ts'
import { readStoryboard } from '../../clients/storyboard-client.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { endWaiting } from '../../features/brief/waiting-ideas.ts'
import type { ReferencePost, RemixChoice } from '../../features/frame/screen-props.ts'
import { AppError } from '../../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import type { CreationProgress } from '../../models/creation/creation-progress.ts'
import { creationSteps } from '../../models/creation/creation-steps.ts'
import { IDEA_MAX_LENGTH, wishedSlideCount } from '../../models/creator/creation-wishes.ts'
import { creatorStyleHasNoImages, normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { makeMoreDefaults } from '../../models/creator/make-more.ts'
import { isSameIdea } from '../../models/creator/same-idea.ts'
import { splitImageSeries } from '../../models/creator/series.ts'
import { postTopic } from '../../models/drafts/post-topic.ts'
import { normalizeTemplateReference } from '../../models/drafts/template-reference.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import { remixRequest } from '../../models/remix/remix-request.ts'
import { replaceEditor } from '../open-draft/draft-commands.ts'
import { briefFields, changeDraft, isBriefStarted } from '../open-draft/open-draft.ts'
import { keepOpenIdea } from '../open-draft/saving-commands.ts'
import { aiIsReady } from './ai-readiness.ts'
import { emptyDraft } from './app-store.ts'
import type { AppController, CreationCommands } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'
import { buildBody, creationBody } from './creation-requests.ts'
import { rememberView } from './navigation-commands.ts'
import { isCreationWatched, planInView, showStudio, wantToSee, watchPage } from './studio-view.ts'

const TEXTS_FOLLOW = 'Texte für diese Slideshow entstehen gerade. Versuche es danach noch einmal.'
const VARIANTS_QUEUED = '{count} weitere Varianten entstehen und landen unter Entwürfe.'

/** It waited for the next slideshow, where another idea was begun since. It still may, for another language. */
function dropBuilt({ workspace }: AppController, { idea, language }: JsonRecord): void {
  void endWaiting(textForm(idea), workspace.id)
  dropKeptIdea(textForm(idea), workspace.id, ({ runLanguage }) => !runLanguage || runLanguage === language)
}

/** From here on the service has the idea, though it may stand in a brief again. */
export function leaveToService(app: AppController, request: JsonRecord): void {
  const { draft } = app.get()
  if (isSameIdea(draft.topic, request.idea)) changeDraft(app, draft.editor, { briefTouched: false })
  dropBuilt(app, request)
}

export function createCreationCommands(app: AppController): CreationCommands {
  const { commands, creationJob } = app
  /** For another try after the service refused to begin, with the variants that it doesn't have yet. */
  let lastStart: JsonRecord[] = []

  /** Whoever turns to another one before would miss the answer to the last, whose idea is then offered, and paid for, again. */
  async function lastIsSent(): Promise<void> {
    while (creationJob.getState().submitting) {
      const { promise, resolve } = Promise.withResolvers<void>()
      const end = creationJob.subscribe(resolve)
      await promise
      end()
    }
  }

  /** Follows the first. All are asked for at once, so that a reload leaves none behind. */
  async function start(first: JsonRecord, variants: JsonRecord[] = []): Promise<void> {
    lastStart = [first, ...variants]
    const following = creationJob.start(first)
    const queueing = queueVariants(app, variants)
    const answer = await following
    if (answer?.job) {
      // From here on the service has the idea; until then the brief leads back from a refusal.
      changeDraft(app, app.get().creation.editor, { briefTouched: false })
      dropBuilt(app, first)
      // Not only when the page goes: what is written then can come too late for a reload.
      rememberView(app)
      keepOpenIdea(app)
    }
    const refused = await queueing
    lastStart = [first, ...refused.map(({ body }) => body)]
    // Where the first was refused, too, its screen says so.
    if (answer?.job && refused[0]) commands.fail(refused[0].error)
  }

  /** What was saved when it stopped makes room for the whole, unless its person has written on it. */
  async function leavePartial(draftId: unknown): Promise<boolean> {
    if (!draftId) return true
    if (commands.textsUnderWay(String(draftId))) {
      // They would come too late for the whole, and land in the trash.
      commands.fail(new AppError(TEXTS_FOLLOW))
      return false
    }
    if (app.get().draft.draftId !== draftId) return true
    if (!(await commands.flushOpenDraft())) return false
    commands.resetEditor()
    changeDraft(app, app.get().draft.editor, { step: 'design' })
    return true
  }

  /** Another window has changed the words since they were approved: without a new approval, no try would be taken. */
  async function approvesAnew({ storyboardId }: JsonRecord): Promise<boolean> {
    const plan = storyboardId ? await readStoryboard(textForm(storyboardId)).catch(() => null) : null
    if (plan?.status !== 'draft') return false
    creationJob.clear()
    changeDraft(app, app.get().draft.editor, { step: 'brief' })
    app.update(({ creation }) => ({ creation: { ...creation, creating: false } }))
    await commands.resumeStoryboard(plan)
    return true
  }

  async function openBrief(findIdea: () => KeptIdea | null): Promise<void> {
    if (!(await commands.flushOpenDraft())) return
    const { topic: idea, ...choices } = findIdea() ?? { topic: '' }
    const { draft } = app.get()
    const { theme, generateImages, creatorOptions } = draft
    // Another idea takes its place, and gives it back once it is used.
    if (isBriefStarted(draft) && draft.topic.trim() !== idea.trim()) keepIdea(briefFields(draft))
    replaceEditor(app, null, {
      topic: idea,
      briefTouched: idea !== '',
      step: 'brief',
      theme,
      // Whoever did without an AI, took photos of their own or made a note has not decided against its pictures.
      generateImages:
        generateImages ||
        !draft.ai ||
        creatorOptions.photos !== undefined ||
        creatorStyleHasNoImages(creatorOptions.style),
      // Those of an idea that was begun come back with it.
      ...(choices.format !== undefined && {
        ...briefFields(emptyDraft({ brief: { ...choices, topic: idea } })),
        ...{ theme, step: 'brief' },
      }),
    })
    if (!isFollowing(app)) creationJob.clear()
    showStudio(app, { studioView: 'editor', creating: false })
  }

  /** For whoever has turned to something else since they approved a storyboard: they aren't called back from it. */
  async function startsUnseen(request: JsonRecord): Promise<boolean> {
    const { page, creation } = app.get()
    const isSeen =
      page === 'studio' &&
      planInView(creation) === request.storyboardId &&
      app.workspace.id === activeWorkspaceId()
    if (!request.storyboardId || isSeen) return false
    await startUnseen(request)
    return true
  }

  async function startUnseen(request: JsonRecord): Promise<void> {
    try {
      const { job } = await beginCreation(request, app.workspace.id)
      leaveToService(app, { ...job, ...request })
      if (app.workspace.id !== activeWorkspaceId()) rememberView(app)
      keepOpenIdea(app)
    } catch (error) {
      commands.fail(error)
    }
  }

  async function startRemix(source: ReferencePost, request: JsonRecord, isRemix: boolean): Promise<void> {
    await lastIsSent()
    if (await startsUnseen(request)) return
    commands.closeDialog()
    if (!aiIsReady({ images: true })) return
    const { draft } = app.get()
    if (isBriefStarted(draft)) keepIdea(briefFields(draft))
    if (!(await commands.flushOpenDraft())) return
    commands.resetEditor()
    creationJob.clear()
    const { editor } = app.get().draft
    changeDraft(app, editor, { step: 'design' })
    showStudio(app, {
      studioView: 'progress',
      storyboard: null,
      creating: true,
      remix: isRemix,
      source,
      editor,
    })
    await start(request)
  }

  async function startAdaptation(
    source?: ReferencePost | null,
    idea = '',
    options?: RemixChoice,
  ): Promise<void> {
    if (!source) return openBrief(() => ({ topic: idea }))
    try {
      const request = remixRequest(source, options?.imageDirection, options?.remix)
      if (options) await startRemix(source, request, Boolean(options.remix))
      else commands.openDialog({ kind: 'remix-brief', source })
    } catch (error) {
      commands.fail(error)
    }
  }

  async function startCreation(input: JsonRecord = {}): Promise<void> {
    if (input.storyboardId) await lastIsSent()
    const { draft } = app.get()
    const isBuild = Boolean(input.storyboardId)
    const idea = String(isBuild ? input.idea : draft.topic).trim()
    if (!idea || creationJob.getState().submitting) return
    const needed = { images: draft.generateImages, brand: app.workspace.id }
    if (draft.ai && !aiIsReady(needed)) return
    const variants = Number(input.variants) || 1
    if (!isBuild && draft.ai && draft.generateImages && variants <= 1) return commands.planStoryboard()

    const body = isBuild
      ? buildBody(app.get(), input, idea.slice(0, IDEA_MAX_LENGTH))
      : creationBody(app.get(), idea)
    if (await startsUnseen(body)) return
    const { first, rest } = splitImageSeries(body, variants)
    if (!(await commands.flushOpenDraft())) return
    creationJob.clear()
    const editor = replaceEditor(app, null, { ...briefFields(draft), step: 'design' })
    // The storyboard goes only now, so that the brief never comes up in between.
    showStudio(app, {
      studioView: 'progress',
      storyboard: null,
      creating: true,
      remix: false,
      source: null,
      editor,
    })
    await start(first, rest)
  }

  return {
    startAdaptation,
    startCreation,

    async createPost(idea) {
      const { draft } = app.get()
      // The way back to a brief that was begun, from wherever the user went meanwhile. What is being written goes on alone.
      if (!idea && isBriefStarted(draft) && !draft.studioBusy) {
        changeDraft(app, draft.editor, { step: 'brief' })
        return showStudio(app, { studioView: 'editor', creating: false })
      }
      if (idea && isBriefStarted(draft)) keepIdea(briefFields(draft))
      const unmade = idea ? null : unmadeIdea(app)
      await openBrief(() => unmade ?? takeKeptIdea(idea) ?? { topic: idea ?? '' })
    },

    async makeMore(origin) {
      const isThere = watchPage(app)
      // Without the slideshow, what the post tells of itself has to do.
      const draft = origin.draftId
        ? await commands.readDraft(origin.draftId).catch(() => undefined)
        : undefined
      const asked = normalizeContentLanguage(draft?.language)
      const language =
        draft && asked
          ? await import('../../models/language/detect-language.ts')
              .then(({ writtenLanguage }) => writtenLanguage(draft.slides, asked))
              .catch(() => asked)
          : null
      if (!isThere()) return
      const idea = postTopic({ ...origin }, draft).slice(0, IDEA_MAX_LENGTH)
      // Without words of its own, it begins empty, not with an idea that was left.
      await openBrief(() => ({ topic: idea }))
      const defaults = makeMoreDefaults({ draft, ...origin })
      // One that was opened from the start page and edited names its template elsewhere.
      const template =
        normalizeTemplateReference(draft?.template) ??
        normalizeTemplateReference({ kind: 'starter', ...recordOf(draft?.starterTemplate) })
      changeDraft(app, app.get().draft.editor, {
        ...(template && { template }),
        // Its viewers read that one, whatever the brand writes in otherwise.
        ...(language && language !== draftBrand(app.get()).brandLanguage && { runLanguage: language }),
        ...(defaults.creatorOptions && { creatorOptions: normalizeCreatorOptions(defaults.creatorOptions) }),
        ...(defaults.format && { format: defaults.format }),
        ...(defaults.slideCount && { ideaSlideCount: wishedSlideCount(defaults.slideCount) }),
        hookStyle: defaults.hookStyle,
        ...(idea && { briefTouched: true }),
      })
    },

    async retryCreation(jobId) {
      const isThere = watchPage(app)
      if (jobId) await lastIsSent()
      const { job } = creationJob.getState()
      const id = jobId ?? job?.id
      if (!id) {
        const [first, ...variants] = lastStart
        if (first && !(await approvesAnew(first))) await start(first, variants)
        return
      }
      if (!aiIsReady({ images: true })) return
      const isOther = id !== job?.id
      const stopped: JobAnswer = { job: { id, status: 'cancelled' } }
      const progress = isOther ? await localRequest('public-adapt', null, id).catch(() => stopped) : { job }
      if (!(await leavePartial(progress.job?.partialDraftId))) return
      if (isOther && !isThere()) return startUnseen({ jobId: id })
      // Whatever becomes of this try, the next one is for the same, not for what was begun or followed before.
      if (isOther) creationJob.adopt(progress)
      showStudio(app, {
        studioView: 'progress',
        creating: true,
        ...(isOther && { remix: false, source: null }),
      })
      // The service knows the rest.
      const answer = await creationJob.start({ jobId: id })
      if (!answer) return commands.fail(new AppError(creationJob.getState().error))
      if (answer.job?.idea) leaveToService(app, answer.job)
      keepOpenIdea(app)
    },

    async takeUpCreations([first, ...variants]) {
      if (!first) return
      const { draft } = app.get()
      const isOther = isBriefStarted(draft) && !isSameIdea(draft.topic, first.idea)
      if (draft.slides.length > 0 || isOther) {
        const begun = [first, ...variants].map((body) => beginCreation(body, app.workspace.id))
        return void (await Promise.all(begun).catch(commands.fail))
      }
      const { editor } = draft
      changeDraft(app, editor, { step: 'design' })
      const shown = {
        studioView: 'progress',
        storyboard: null,
        creating: true,
        source: null,
        editor,
      } as const
      // Whoever has left the studio finds it there.
      app.update(({ creation }) => ({ creation: { ...creation, ...shown, remix: Boolean(first.remix) } }))
      await start(first, variants)
    },

    async openCreation(jobId) {
      const isThere = watchPage(app)
      const { editor } = app.get().draft
      const isLast = wantToSee(jobId)
      const { job: followed } = creationJob.getState()
      const isFollowed = followed?.id === jobId
      // One that has ended is no longer followed: its draft may lie in the trash by now.
      if (!isFollowed || !isOpenCreation(followed)) {
        try {
          const answer = await localRequest('public-adapt', null, jobId)
          await lastIsSent()
          // Whoever has turned to another one since, or begun one, is not called back from it.
          if (!isThere() || !isLast() || app.get().draft.editor !== editor) return
          const { job, draft, source, remix } = answer as Partial<CreationProgress>
          const steps = job ? creationSteps(job, job.missingPhotos) : []
          // Nothing is left to decide but what becomes of the slideshow.
          if (!isFollowed && draft && steps.every((step) => step === 'open-draft'))
            return await commands.openDraftById(draft.id)
          creationJob.adopt(answer)
          app.update(({ creation }) => ({
            creation: {
              ...creation,
              remix: Boolean(remix),
              source: (source as ReferencePost | null | undefined) ?? null,
              creating: isOpenCreation(job),
            },
          }))
        } catch (error) {
          return commands.fail(error)
        }
      }
      showStudio(app, { studioView: 'progress' })
    },
  }
}

function isFollowing(app: AppController): boolean {
  const { job, submitting } = app.creationJob.getState()
  return submitting || isOpenCreation(job)
}

/** Of the creation that was followed last: refused, or stopped by its person, it is there to be changed. */
function unmadeIdea(app: AppController): KeptIdea | null {
  const { job } = app.creationJob.getState()
  const { status, idea, draftId, partialDraftId, storyboardId, ...choices } = recordOf(job)
  // After a start, the service names whatever was refused last, also to an automation.
  if (status !== 'cancelled' && !isCreationWatched(app)) return null
  // A storyboard is offered anyway.
  if (!idea || isOpenCreation(job) || draftId || partialDraftId || storyboardId) return null
  const { format, creatorOptions, slideCount, language } = choices
  const runLanguage = language === draftBrand(app.get()).brandLanguage ? null : language
  return { topic: textForm(idea), format, creatorOptions, slideCount, runLanguage }
}

/** Further variants wait in the service's queue; nobody follows them here. Answers with those that were refused. */
async function queueVariants(
  app: AppController,
  bodies: JsonRecord[],
): Promise<{ body: JsonRecord; error: unknown }[]> {
  const answers = await Promise.all(
    bodies.map((body) =>
      beginCreation(body, app.workspace.id).then(
        () => [],
        (error: unknown) => [{ body, error }],
      ),
    ),
  )
  const refused = answers.flat()
  const count = bodies.length - refused.length
  if (count > 0) app.commands.notify(VARIANTS_QUEUED, { count })
  return refused
}
