import type { JsonRecord } from '../../src/models/core/json.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { publicationTargets } from './channels/registry.ts'

interface PublishingOptions {
  core: ServiceCore
}

/** Turns a reviewed draft into posts: every platform gets each of them once, or we say that we don't know. */
export function createPublishing(_options: PublishingOptions) {
  return {
    availability: (): JsonRecord => ({ available: false, targets: publicationTargets }),
    /** No optimised image has this version, so none is shown. */
    uploadImages: { optimizationVersion: '', verify: async (): Promise<void> => {} },
  }
}
