import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createDraftLifecycleRoutes } from './draft-lifecycle-routes.ts'
import {
  createDraftSaveRoute,
  createSaveDraft,
  type DraftBrands,
  type KeepStarterPhotos,
  refusePurged,
  type SaveDraft,
} from './draft-routes.ts'
import { createTranslateDraft } from './draft-translation.ts'
import { type CreationEstimate, estimateCreation, savePartialDrafts } from './draft-utilities.ts'
import { createExamplesRoute } from './example-drafts.ts'
import { createImageUploadRoute, type ImageUploadOptions } from './image-upload.ts'
import { createTranslateRoute } from './translate-route.ts'
import { createWaitingIdeasRoute } from './waiting-ideas.ts'

interface DraftsOptions extends Pick<ImageUploadOptions, 'media'> {
  core: ServiceCore
  brands: DraftBrands
  generate: GenerateSelected
  youtubeHistory: () => readonly JsonRecord[] | Promise<readonly JsonRecord[]>
  keepStarterPhotos: KeepStarterPhotos
  /** Its film goes with the translated slides. */
  onTranslated: (draft: Draft, before: Draft['slides']) => Promise<void>
}

export interface Drafts {
  /** What `POST /api/drafts` does, for the service's own work. */
  save: SaveDraft
  /** Throws when the draft was deleted for good. */
  refusePurged(id: string): void
  /** How long a creation usually takes. */
  creationEstimate(): CreationEstimate
  /** Keeps what creations had made that ended without a draft since shortly before the service started. */
  savePartial(partialRemixDraft: (job: JsonRecord) => JsonRecord | null): void
  routes: RouteHandler[]
}

const partialDraftGraceMs = 600_000

export function createDrafts({
  core,
  brands,
  media,
  generate,
  youtubeHistory,
  keepStarterPhotos,
  onTranslated,
}: DraftsOptions): Drafts {
  const { store, now } = core
  const since = Date.now() - partialDraftGraceMs
  const save = createSaveDraft({ store, brands, now })
  return {
    save,
    refusePurged: (id) => refusePurged(store, id),
    creationEstimate: () => estimateCreation(store.cachedList('adaptation-job')),
    savePartial: (partialRemixDraft) =>
      savePartialDrafts({ store, saveDraft: save, partialRemixDraft, since }),
    routes: [
      createExamplesRoute(brands),
      createDraftLifecycleRoutes({ store, brands, youtubeHistory, now }),
      createTranslateRoute({
        store,
        brands,
        translateDraft: createTranslateDraft(generate),
        onTranslated,
        now,
      }),
      createDraftSaveRoute(save, keepStarterPhotos),
      createWaitingIdeasRoute({ store, brands, now }),
      createImageUploadRoute({ store, brands, media, now }),
    ],
  }
}
