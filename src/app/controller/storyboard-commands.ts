/*
 * Opens, resumes, leaves and builds storyboards in the studio. Before a new plan is shown, the
 * service is asked for a waiting one with the same choices, and that one is resumed instead. Most
 * ways in end in `openStoryboard`, which puts a screen into the creation state; `record` is null
 * there until a stored storyboard exists. Lookups take time, so page, workspace or editor are
 * compared again after them, and a late answer doesn't pull anyone back. Building hands the
 * storyboard's id to the creation or adaptation commands.
 */
import { keepIdea } from '../../clients/kept-idea.ts'
import {
  begunPlan,
  dropFailure,
  isPlanned,
  joinPlan,
  takeWritten,
  writtenPlan,
} from '../../clients/lasting-plans.ts'
import { readPost } from '../../clients/state-reader.ts'
import { readLatestStoryboard, readStoryboard } from '../../clients/storyboard-client.ts'
import { unplannedBrief } from '../../clients/unplanned-versions.ts'
import { activeWorkspaceId, lastingFetch } from '../../clients/workspace-scope.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { getCurrentLocale } from '../../locales/translate.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { normalizeCreatorFormat } from '../../models/creator/creator-formats.ts'
import { isSameIdea, wholeIdea } from '../../models/creator/same-idea.ts'
import { previewSlideCount, slidePreviews } from '../../models/references/reference-media.ts'
import {
  normalizeBrief,
  type StoryboardKind,
  storyboardBrief,
} from '../../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import { briefFields, isBriefStarted } from '../open-draft/open-draft.ts'
import { aiIsReady } from './ai-readiness.ts'
import type { AppController, StoryboardCommands, StoryboardScreen } from './app-types.ts'
import { brandFacts, draftBrand } from './brand-facts.ts'
import { showStudio, wantToSee, watchPage } from './studio-view.ts'

/**
 * Bounds the search for a waiting plan. After three seconds the request is aborted, which counts
 * as nothing found, and planning goes on.
 */
const LOOK_LIMIT_MS = 3000

export function createStoryboardCommands(app: AppController): StoryboardCommands {
  const { commands } = app

  function openStoryboard(storyboard: StoryboardScreen): void {
    commands.closeDialog()
    showStudio(app, { storyboard, studioView: 'storyboard' })
  }

  return {
    planStoryboard: () => planStoryboard(app, openStoryboard),

    async takeUpPlan(wish, replaces) {
      const workspaceId = app.workspace.id
      // Joined before the page is looked at, so the plan goes on wherever its person is. It isn't
      // awaited, and a failure is swallowed here.
      if (!isPlanned(wish, workspaceId)) joinPlan(wish, workspaceId, { takesUp: true }).catch(() => {})
      // Elsewhere, its person is led back to it.
      if (app.get().page !== 'studio') return
      const isThere = watchPage(app)
      // An earlier storyboard that can't be read counts as none, and the wish is shown as a new
      // plan.
      const earlier = replaces && (await readStoryboard(replaces, { workspaceId }).catch(() => null))
      if (!isThere()) return
      if (earlier) return commands.resumeStoryboard(earlier)
      // What was on the screen when the plan was asked for wins over the same fields of the wish.
      const screen = { ...wish, ...wish.opened }
      const source = wish.kind === 'remix' ? await storyboardSource(app, screen) : null
      if (!isThere()) return
      openStoryboard({ ...screen, record: null, source: source && withPreview(source) })
    },

    async startRemixBrief(source, { remix = {}, imageDirection = '' }) {
      // Not as the slideshow that happens to be open was written: it may have another name and language.
      const brand = brandFacts(app.get().brandForm, null, getCurrentLocale())
      // Stands in when the preview count is 0: a source with 7 slides and no counted previews
      // still gives a brief for 7.
      const slides = Array.isArray(source.slides) ? source.slides.length : 0
      const options = { ...remix, imageDirection }
      const isThere = watchPage(app)
      // Looked up by source and options together, so the same source with another image direction
      // is another plan.
      const known = await waitingPlan(app, { kind: 'remix', sourceId: String(source.id) }, options)
      if (!isThere()) return
      if (known) return commands.resumeStoryboard(known)
      openStoryboard({
        kind: 'remix',
        record: null,
        brief: storyboardBrief({
          kind: 'remix',
          topic: remix.highlight,
          slideCount: previewSlideCount(source) || slides,
          brand,
          source,
          language: remix.language || brand.language,
        }),
        options,
        source: withPreview(source),
      })
    },

    async resumeStoryboard(storyboard) {
      const isThere = watchPage(app)
      // If A and then B are resumed quickly and A's source arrives last, A's check fails and B
      // stays on the screen.
      const isLast = wantToSee(storyboard.id)
      const source = storyboard.kind === 'remix' ? await storyboardSource(app, storyboard) : null
      if (!isThere() || !isLast()) return
      // Only after the checks, so a storyboard that isn't going to be shown isn't marked as taken.
      takeWritten(storyboard.id)
      openStoryboard({
        kind: storyboard.kind,
        record: storyboard,
        brief: storyboard.brief,
        options: storyboard.options ?? {},
        source: source && withPreview(source),
      })
    },

    // Answers false only when an id is known but its storyboard can't be continued. Having moved
    // on meanwhile answers true, although nothing is opened.
    async returnToStoryboard({ kind, ...left }) {
      const workspaceId = app.workspace.id
      const { editor } = app.get().draft
      // It may have been built in another window since: then it isn't written again.
      const isRemix = kind === 'remix'
      const screen = { kind: isRemix ? 'remix' : 'create', options: left.options ?? {} } as const
      const planned = { ...screen, brief: normalizeBrief(left.brief, screen.kind) }
      // Without an id of its own, the plan is looked up by its normalized brief and options. If
      // that finds none either, the screen opens from what was left, with no record.
      const id = left.id ?? writtenPlan(planned, workspaceId)
      const record = id ? await readStoryboard(id, { workspaceId, fetchImpl: lastingFetch }) : null
      // A storyboard that wasn't found has no status and ends here too, just like one that is
      // `building`.
      if (id && record?.status !== 'draft' && record?.status !== 'approved') {
        takeWritten(id)
        return false
      }
      // The stored record goes before what was left, as it may have changed since.
      const { brief, options } = record ?? left
      const source = isRemix ? await storyboardSource(app, { brief }) : null
      const { page, draft } = app.get()
      if (page !== 'studio' || draft.editor !== editor || workspaceId !== activeWorkspaceId()) return true
      if (id) takeWritten(id)
      openStoryboard({
        kind: isRemix ? 'remix' : 'create',
        record,
        brief,
        options: options ?? {},
        source: source && withPreview(source),
      })
      return true
    },

    async leaveStoryboard() {
      // Read before the update, which clears the storyboard and with it the kind.
      const wasRemix = app.get().creation.storyboard?.kind === 'remix'
      app.update(({ creation }) => ({ creation: { ...creation, storyboard: null, studioView: 'editor' } }))
      if (wasRemix) commands.returnToList()
    },

    async openBuiltStoryboard({ jobId, draftId }) {
      app.update(({ creation }) => ({ creation: { ...creation, storyboard: null, studioView: 'editor' } }))
      if (jobId) await commands.openCreation(jobId)
      else if (draftId) await commands.openDraftById(draftId)
    },

    async buildStoryboard(storyboard) {
      const { storyboard: screen } = app.get().creation
      // Until then the storyboard stays where it can be built.
      if (!screen || !aiIsReady({ images: true, brand: app.workspace.id })) return
      // A storyboard without options of its own is built with those of the screen.
      const options = storyboard.options ?? screen.options
      if (storyboard.kind === 'create') {
        const { draft } = app.get()
        // A plan from earlier is built: what the brief says now is another idea.
        if (isBriefStarted(draft) && !isSameIdea(draft.topic, screen.brief.topic))
          keepIdea(briefFields(draft))
        const { language } = storyboard.brief
        const idea = wholeIdea(storyboard.brief, options)
        // Counted from the planned slides and not from the brief: a brief for 6 whose plan has 8
        // slides is built with 8.
        const slideCount = storyboard.slides.length
        return commands.startCreation({ ...options, storyboardId: storyboard.id, idea, language, slideCount })
      }
      // Another one may be on the screen by now.
      const isOwn = textForm(screen.source?.id) === textForm(storyboard.brief.sourceId)
      // The screen's source saves a lookup, but only if its id matches the brief's. Otherwise the
      // storyboard would be built from another post's pictures.
      const source = (isOwn && screen.source) || (await storyboardSource(app, storyboard))
      if (!source) {
        throw new AppError('Die Vorlage ist auf diesem Mac nicht mehr verfügbar.')
      }
      // Taken out of the options because the adaptation expects it beside `remix`. If missing it
      // becomes an empty string, not the text "undefined".
      const { imageDirection, ...remix } = options
      await commands.startAdaptation(source, '', {
        imageDirection: String(imageDirection ?? ''),
        remix: { ...remix, storyboardId: storyboard.id },
      })
    },
  }
}

/** One that was asked for in the same way, and paid for, but not built yet. */
async function waitingPlan(
  { workspace }: AppController,
  plan: { kind: StoryboardKind; sourceId?: string },
  options: JsonRecord,
): Promise<PublicStoryboard | null> {
  const road = {
    workspaceId: workspace.id,
    fetchImpl: lastingFetch,
    signal: AbortSignal.timeout(LOOK_LIMIT_MS),
  }
  // The string follows the order in which the options were set, so the same options built in
  // another order give a different one. Keep that order stable where options are put together.
  const choices = JSON.stringify(options)
  const open = await readLatestStoryboard({ ...plan, choices }, road).catch(() => null)
  // A plan that is being built already isn't offered again. None found, a failed request and a
  // timeout all come out as null.
  return open?.status === 'building' ? null : open
}

/** Pictures are made only after their plan was approved. */
async function planStoryboard(
  app: AppController,
  openStoryboard: (storyboard: StoryboardScreen) => void,
): Promise<void> {
  const state = app.get()
  // Taken before the wait. The editor is compared afterwards to tell whether this draft is still
  // the open one.
  const { topic, ideaSlideCount, runLanguage, format, creatorOptions, hookStyle, editor } = state.draft
  const brand = draftBrand(state)
  const language = runLanguage || brand.language
  const brief = storyboardBrief({ topic, slideCount: ideaSlideCount, brand, language })
  // The whole idea goes along only if the brief shortened it: with 900 characters typed and 600
  // kept, `idea` carries all 900. These options are also the key for finding the plan again, so a
  // change in `asked` leads to a new plan.
  const options = {
    format: normalizeCreatorFormat(format),
    creatorOptions,
    ...(hookStyle && { hookStyle }),
    ...(topic.trim().length > brief.topic.length && { idea: topic.trim() }),
    // What was planned may say something else by now.
    asked: [brief.topic, brief.slideCount, brief.language],
  }
  const opened = { kind: 'create', brief: normalizeBrief(brief, 'create'), options } as const
  const workspaceId = app.workspace.id
  // Before the lookup, so a failure kept from an earlier try with this brief and these options
  // doesn't stand in the way of the new one.
  dropFailure(opened, workspaceId)
  const known = await waitingPlan(app, { kind: 'create' }, options)
  const { draft, page } = app.get()
  if (draft.editor !== editor || page !== state.page || workspaceId !== activeWorkspaceId()) {
    // It is planned all the same, and waits for the way back.
    const wish = begunPlan(opened, workspaceId) ?? { ...opened, brief: unplannedBrief(opened.brief), opened }
    // A plan that was found is not joined again. Otherwise planning goes on unseen, with its
    // failure swallowed here.
    if (!known) joinPlan(wish, workspaceId).catch(() => {})
    return
  }
  // Whoever went back a step finds the plan again, with all that was written there, also after another idea.
  if (known) return app.commands.resumeStoryboard(known)
  openStoryboard({ kind: 'create', record: null, brief, options, source: null })
}

async function storyboardSource(
  app: AppController,
  { brief }: { brief: { sourceId?: unknown } },
): Promise<ReferencePost | null> {
  const posts = (app.get().brandState?.posts ?? []) as ReferencePost[]
  // Compared as text, so the number 12 and the string "12" are the same post.
  const known = posts.find(({ id }) => String(id) === String(brief.sourceId))
  // The state lists captured posts only where they are shown.
  return known ?? ((await readPost(brief.sourceId).catch(() => null)) as ReferencePost | null)
}

function withPreview(source: ReferencePost): ReferencePost {
  // A copy, so the post held in the state keeps its own fields. Without any preview the address is
  // an empty string.
  return { ...source, preview: slidePreviews(source)[0]?.url ?? '' }
}
