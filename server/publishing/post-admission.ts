import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { type PostStep, whyNot } from '../../src/models/publishing/post-steps.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { FactSources } from './post-facts.ts'
import { publicView } from './public-view.ts'
import { withShorts } from './publication-glue.ts'
import type { PublicationStore } from './publication-store.ts'
import type { VideoServices } from './video-services.ts'

interface AdmissionParts {
  publications: PublicationStore
  video: VideoServices
  factsOf: FactSources['factsOf']
}

/** Refuses a step that a post doesn't offer, whoever asks for it: a page, a phone, the plan. */
export function createAdmission({ publications, video, factsOf }: AdmissionParts) {
  function assertOffered(id: string, step: PostStep, input: JsonRecord = {}): void {
    const publication = publications.find(id)
    // The step itself says so.
    if (!publication || !belongsToWorkspace(publication, input.workspaceId ?? publication.workspaceId)) return
    const [listed] = withShorts([publicView(publication)], video.history())
    if (!listed) return
    // The others may still go on.
    const resumed = step === 'send' ? publication.resumeChannels : undefined
    const isOfOne = step === 'deleted' || step === 'found'
    const channels = isOfOne
      ? [String(input.channel)]
      : listOf(step === 'continue' ? input.channels : resumed).map(String)
    const post = { ...(listed as ListedPublication), ...factsOf(publication) }
    const reason = whyNot(post, step, channels.length > 0 ? channels : undefined)
    if (reason) throw new AppError(reason.message, { code: reason.code })
  }

  return <Answer>(step: PostStep, run: (id: string, input: JsonRecord) => Answer) =>
    (id: string, input: JsonRecord = {}): Answer => {
      assertOffered(id, step, input)
      return run(id, input)
    }
}
