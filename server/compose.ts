import { creatorPlanTask, offlineCreatorPlan } from '../src/models/creator/creator-plan.ts'
import { strategy } from '../src/models/research/format-groups.ts'
import { provideHyphenation } from '../src/models/slide/hyphenation.ts'
import { loadHyphenationPatterns } from '../src/models/slide/hyphenation-patterns.ts'
import { createAiChoice, repairedAiChoice } from './ai/ai-choice.ts'
import { createAi } from './ai/index.ts'
import { findProvider } from './ai/providers/catalog.ts'
import { structuredAgentTask } from './assistant/assistant-turn.ts'
import { structuredAgentRewriteTask } from './assistant/editor-rewrite.ts'
import { createAssistant } from './assistant/index.ts'
import { structuredBrandProfileTask } from './brand-website/brand-profile-task.ts'
import { createBrandWebsite } from './brand-website/index.ts'
import { createBrands } from './brands/index.ts'
import { createCollections } from './collections/index.ts'
import { createProviderCredentialStore } from './core/provider-credentials.ts'
import type { ServiceCore } from './core/service-core.ts'
import { createStateProjection } from './core/state-projection.ts'
import { createWorkPriority } from './core/work-priority.ts'
import { contentIdeasTask } from './creation/content-ideas.ts'
import { createCreation } from './creation/index.ts'
import { offlineStoryboardAnswers, structuredStoryboardTask } from './decks/deck-ai-tasks.ts'
import { createDecks } from './decks/index.ts'
import { structuredTranslationTask } from './drafts/draft-translation.ts'
import { isUntouchedBundledExample } from './drafts/example-drafts.ts'
import { createDrafts } from './drafts/index.ts'
import { createMedia } from './media/index.ts'
import { createMobile } from './mobile/index.ts'
import { offlineAutomationTexts } from './planning/automations/offline-texts.ts'
import { createPlanning } from './planning/index.ts'
import { createPostCopy } from './publishing/copy/index.ts'
import { socialCopyTask } from './publishing/copy/social-copy-task.ts'
import { createPublishing } from './publishing/index.ts'
import { structuredBreakdownTask } from './references/breakdown-task.ts'
import { createReferences } from './references/index.ts'
import { referenceTask } from './references/reference-contract.ts'
import { createRemix } from './remix/index.ts'
import { offlineRemixAnswers } from './remix/remix-stub.ts'
import { structuredRemixTask } from './remix/remix-tasks.ts'
import { createResearch } from './research/index.ts'
import { createResults } from './results/index.ts'
import { createStickers } from './stickers/index.ts'
import { createVideo } from './video/index.ts'
import { hookVariantsTask } from './writing/hook-lab.ts'
import { createWriting } from './writing/index.ts'
import { structuredTextAssistTask } from './writing/text-assist.ts'
import { createYoutube } from './youtube/index.ts'

/**
 * Builds every domain of the service once, in this order. To add one:
 *
 * 1. Write `create<Domain>` in `server/<domain>/index.ts`. It takes what it needs from others in one options
 *    object and returns plain operations, and its `routes` where it answers requests.
 * 2. Add its line below and to the returned object, and the line of its routes to `routes.ts`.
 * 3. A domain never imports another one. What it needs from a later line is passed as a function that looks it
 *    up when it is called: `busy: () => creation.busy()`. No such function may be called while building.
 */
export function compose(core: ServiceCore) {
  const { store } = core
  // Texts are placed here as the page draws them.
  provideHyphenation(loadHyphenationPatterns)
  const priority = createWorkPriority(store)
  const projection = createStateProjection({ store, isUntouchedExample: isUntouchedBundledExample })
  const research = createResearch({
    core,
    priority,
    projection,
    media: () => media,
    plan: () => ai,
    workspaceFor: (id) => brands.workspaceFor(id),
  })
  const publishing = createPublishing({
    core,
    workspaceFor: (id) => brands.workspaceFor(id),
    plannedTimes: () => planning.plannedTimes(),
    video: {
      enqueue: (id) => youtube.enqueue(id),
      history: () => youtube.history(),
      revision: () => youtube.revision(),
      startWaiting: (id, input) => youtube.startWaiting(id, input),
      recreateDeleted: (id, input) => youtube.recreateDeleted(id, input),
      purge: (ids, workspaceId, steps) => youtube.purge(ids, workspaceId, steps),
      renderedVideo: (id, workspaceId) => youtube.renderedVideo(id, workspaceId),
      resolveChannel: (channelId, brand) => youtube.resolveChannel(channelId, brand),
      isGone: (id) => youtube.isGone(id),
      isForgotten: (id) => youtube.isForgotten(id),
      isSignedOut: (channelId, brand) => youtube.isSignedOut(channelId, brand),
      isExchanged: (channelId, brand) => youtube.isExchanged(channelId, brand),
      prefetchMusic: (trackId) => video.prefetchMusic(trackId),
      resolveMusic: (selection) => video.resolveMusic(selection),
      postedFilm: (draft) => video.postedFilm(draft),
      freezeUpload: (exportId, slideCount) => video.freezeUpload(exportId, slideCount),
      removeFiles: (films, needed) => video.removeFiles(films, needed),
    },
  })
  const media = createMedia({ core, uploadImages: publishing.uploadImages, ...research })
  const brands = createBrands({
    core,
    projection,
    media: media.store,
    ai: {
      choiceFor: createAiChoice(store),
      modelsOf: (provider) => findProvider(provider)?.models,
      repairedChoice: repairedAiChoice,
    },
    onChanged: (...brands) => {
      planning.followBrand(...brands)
      decks.storyboards.followBrand(...brands)
    },
  })
  const collections = createCollections({ core, media: media.store, ...brands })
  const planning = createPlanning({
    store,
    starterDraft: (request) => decks.starterDraft(request),
    workspaceFor: brands.workspaceFor,
    contentLanguageFor: brands.contentLanguageFor,
    creationBusy: priority.creationBusy,
    excludedPostIds: research.excludedPostIds,
    generate: (request, options) => ai.generateSelected(request, options),
    compose: (request) => decks.compose(request),
    legible: (slides, before) => decks.legible(slides, { before }),
    startIdeaCreation: (request) => creation.startIdeaCreation(request),
    collection: collections.owned,
    writePostTexts: (draft) => postCopy.ensure(draft),
    hasStandInTexts: (draft) => postCopy.areStandIns(draft),
    isInHand: (draftId) => postCopy.isInHand(draftId),
    // Whoever closes its publishing panel has read that it goes out with the earlier texts.
    isBeingReworded: (publication) =>
      postCopy.isBeingWritten(publication.draftId) &&
      publishing.publisher.versionOf(publication).hasEarlierTexts === true,
    publisher: publishing.publisher,
    shortOf: (publicationId) => youtube.shortOf(publicationId),
  })
  const youtube = createYoutube({
    core,
    workspaceFor: brands.workspaceFor,
    ...publishing.shorts,
    renderSlideshow: (request) => video.renderSlideshow(request),
    renderProject: (request) => video.renderProject(request),
  })
  const ai = createAi({
    core,
    credentials: createProviderCredentialStore({ store }),
    workspaceFor: brands.workspaceFor,
    connections: { publisher: publishing.availability, research: research.bridgeStatus },
    onSettled: planning.askAnotherAi,
    photos: {
      ...planning.photos,
      draw: collections.draw,
      legible: (slides, before) => decks.legible(slides, { before }),
    },
    tasks: {
      // Asked from top to bottom. Each module knows its own task names and answers null for all others.
      modules: [
        structuredRemixTask,
        structuredBreakdownTask,
        structuredBrandProfileTask,
        structuredTranslationTask,
        structuredStoryboardTask,
        structuredTextAssistTask,
        structuredAgentTask,
        structuredAgentRewriteTask,
      ],
      // By task name, for tasks whose prompt the dispatch writes.
      described: {
        'content-ideas': contentIdeasTask,
        'creator-plan': creatorPlanTask,
        'hook-variants': hookVariantsTask,
        reference: referenceTask,
        'social-copy': socialCopyTask,
      },
      // Local answers for tests and demonstrations, asked from top to bottom before any provider.
      offline: [offlineRemixAnswers, offlineAutomationTexts, offlineCreatorPlan, offlineStoryboardAnswers],
    },
  })
  const postCopy = createPostCopy({
    core,
    ...brands,
    generate: ai.generateSelected,
    creationBusy: priority.creationBusy,
  })
  const brandWebsite = createBrandWebsite({
    workspaceFor: brands.workspaceFor,
    media: media.store,
    generate: ai.generateSelected,
    now: core.now,
  })
  const drafts = createDrafts({
    core,
    brands,
    media: media.store,
    generate: ai.generateSelected,
    youtubeHistory: youtube.history,
    keepStarterPhotos: (slides) => decks.keepStarterPhotos(slides),
    onTranslated: (draft, before) => video.followSlides(draft, before),
  })
  const references = createReferences({
    core,
    readMedia: media.read,
    savePostImages: media.savePostImages,
    ...ai,
  })
  const stickers = createStickers({
    core,
    media: media.store,
    workspaceFor: brands.workspaceFor,
    creationBusy: priority.creationBusy,
    generateImage: ai.generateSingleImage,
  })
  const remix = createRemix({
    core,
    readMedia: media.read,
    generate: ai.generateSelected,
    generateImage: ai.generateCommercialImage,
    stickers,
    regenerateImage: () => creation.regenerateImage,
  })
  const decks = createDecks({
    core,
    media: media.store,
    brands,
    generate: ai.generateSelected,
    creationBusy: priority.creationBusy,
    savePostImages: media.savePostImages,
    whyUnread: research.whyUnread,
    collections,
    aiRoute: ai.codexRouteFor,
    analyzePost: references.analyzePost,
    remix: { ...remix, ...references, analyze: references.analyzePost },
    nextTest: (workspaceId) => results.nextTest(workspaceId),
  })
  const mobile = createMobile({
    core,
    workspaceFor: brands.workspaceFor,
    pagesLocale: () => brands.requestUiLocale(),
    publishing,
  })
  const assistant = createAssistant({
    core,
    brands,
    media: media.store,
    generate: ai.generateSelected,
    generateImage: ai.generateSingleImage,
    isMadeElsewhere: (draftId, slide) => creation.isMakingFor(draftId, slide),
    orderOf: (idea, now) => creation.pictureOrderOf(idea, now),
  })
  const creation = createCreation({
    core,
    brands,
    priority,
    media: media.store,
    generate: ai.generateSelected,
    generateImage: ai.generateCommercialImage,
    imagePool: ai.imagePool,
    saveDraft: drafts.save,
    postCopy: { make: postCopy.makeSocialCopy, save: postCopy.saveSocialCopy },
    estimate: drafts.creationEstimate,
    legible: decks.legible,
    storyboards: decks.storyboards,
    aiRoute: ai.codexRouteFor,
    savePostImages: media.savePostImages,
    savePartialDrafts: drafts.savePartial,
    wakeResearch: research.wakeResearch,
    awaitRunAgain: planning.awaitRunAgain,
    isDrawingFor: assistant.isDrawingFor,
    remix: { ...remix, ...references },
  })
  const video = createVideo({
    core,
    workspaceFor: brands.workspaceFor,
    refusePurged: drafts.refusePurged,
  })
  const results = createResults({
    core,
    ...brands,
    history: publishing.history,
    youtube: () => youtube.logins,
    usageToday: planning.usageToday,
  })
  const writing = createWriting({ brands, generate: ai.generateSelected })

  return {
    priority,
    ai,
    brands,
    brandWebsite,
    media,
    drafts,
    references,
    remix,
    decks,
    stickers,
    collections,
    mobile,
    postCopy,
    publishing,
    projection,
    research: { ...research, strategy },
    creation,
    video,
    youtube,
    results,
    planning,
    assistant,
    writing,
  }
}

export type Domains = ReturnType<typeof compose>
