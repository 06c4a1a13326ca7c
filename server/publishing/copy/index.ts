import type { GenerateSelected } from '../../../src/models/ai/structured-task.ts'
import { type JsonRecord, recordsOf } from '../../../src/models/core/json.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import type { ContentLanguage } from '../../../src/models/language/content-language.ts'
import { writtenLanguage } from '../../../src/models/language/detect-language.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import type { ServiceCore } from '../../core/service-core.ts'
import { createCopyRoutes } from './copy-routes.ts'
import { createPublishCopyService } from './publish-copy.ts'
import { createSocialCopyJobs } from './social-copy-jobs.ts'

interface PostCopyOptions {
  core: ServiceCore
  workspaceFor: (id: unknown) => Workspace
  draftContentLanguage: (draft: Draft) => ContentLanguage
  draftBrandName: (draft: Draft) => string
  generate: GenerateSelected
  /** What a running creation answers to everyone else who needs the AI. */
  creationBusy: () => unknown
}

/** Captions, titles and hashtags: written for every slideshow before anyone asks for them. */
export function createPostCopy(options: PostCopyOptions) {
  const { core, workspaceFor, draftContentLanguage, draftBrandName, generate, creationBusy } = options
  const { store, data, maintenance, now } = core
  /** Slides that their person or the assistant has translated since are read in their new language. */
  const languageOf = (draft: Draft) => writtenLanguage(recordsOf(draft.slides), draftContentLanguage(draft))
  const jobs = createSocialCopyJobs({
    ...{ store, data, generate, now },
    draftLanguage: languageOf,
    draftBrandName,
  })
  const copy = createPublishCopyService({
    store,
    generate: jobs.makeSocialCopy,
    languageOf,
    draftBrandName,
    // Slideshows may be in the making for an hour, and a post would wait for its texts as long.
    mustWait: (isAwaited) => maintenance.active() || (!isAwaited && Boolean(creationBusy())),
  })
  store.attachPublishCopy(copy.hooks)
  return {
    ensure: copy.ensure,
    areStandIns: (draft: Draft) => copy.areStandIns(draft),
    isBeingWritten: copy.isBeingWritten,
    isInHand: copy.isInHand,
    makeSocialCopy: jobs.makeSocialCopy,
    saveSocialCopy: (draft: Draft, result: JsonRecord) =>
      copy.saveSocialCopy(jobs.saveSocialCopy, draft, result),
    isWritingCopy: jobs.isWriting,
    dropCopyRequests: jobs.forget,
    preparesTexts: jobs.busy,
    resume: copy.resume,
    routes: createCopyRoutes({
      store,
      copy,
      jobs,
      workspaceFor,
      maintenanceActive: maintenance.active,
      now,
    }),
  }
}
