import { basename, join } from 'node:path'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { localImage } from '../../src/models/drafts/source-snapshot.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { type ComposeDeck, createDeckComposer } from './deck-composer.ts'
import { createIdeaPlanner } from './plan-create.ts'
import { createRemixPlanner, type RemixPlannerOptions, type RemixServices } from './plan-remix.ts'
import { createFormatRoutes, createSlideFormats, type SlideFormats } from './slide-formats.ts'
import { type BuildStarterDraft, createStarterDrafts, createStarterRoute } from './starter-drafts.ts'
import { createStarterMedia, type KeepStarterPhotos } from './starter-media.ts'
import { createStoryboardRoutes } from './storyboard-routes.ts'
import { createStoryboards, type Storyboards } from './storyboards.ts'
import { createStudioGeneration, type PhotoCollections } from './studio-generation.ts'
import { createStudioRoutes, type StudioRoutesOptions } from './studio-routes.ts'
import { createTemplateDrafts } from './template-drafts.ts'
import { legibleSlides } from './text-legibility.ts'

interface MediaFiles {
  read(name: string): Promise<Buffer | null>
  has(name: string): Promise<boolean>
  write(name: string, bytes: Buffer): Promise<unknown>
}

interface DecksOptions
  extends Pick<StudioRoutesOptions, 'brands' | 'creationBusy' | 'savePostImages' | 'analyzePost'>,
    Pick<RemixPlannerOptions, 'whyUnread'> {
  core: ServiceCore
  media: MediaFiles
  generate: GenerateSelected
  collections: PhotoCollections
  /** Null while this service has no remix engine. */
  remix: RemixServices | null
  aiRoute: RemixPlannerOptions['aiRoute']
  /** The one change that the brand's results suggest to try. */
  nextTest: (workspaceId: string) => unknown
}

export interface Decks {
  formats: SlideFormats
  storyboards: Storyboards
  /** Makes texts readable on the photos they stand on. */
  legible(
    slides: readonly Slide[],
    options?: { darken?: boolean; before?: readonly Slide[] },
  ): Promise<Slide[]>
  starterDraft: BuildStarterDraft
  keepStarterPhotos: KeepStarterPhotos
  compose: ComposeDeck
  routes: RouteHandler[]
}

const planNoRemix = async (): Promise<never> => {
  throw new AppError('Diese Funktion ist in der Mac-App noch nicht verfügbar.', { status: 501 })
}

/** What is made around a slideshow before and beside its creation. */
export function createDecks({
  core,
  media,
  generate,
  collections,
  remix,
  aiRoute,
  nextTest,
  whyUnread,
  ...others
}: DecksOptions): Decks {
  const { now, root, store } = core
  const { workspaceFor } = others.brands
  const storyboards = createStoryboards({
    store,
    now,
    generate,
    checkTexts: remix?.checkRemixText,
    planners: {
      create: createIdeaPlanner({ generate, workspaceFor }),
      remix: remix
        ? createRemixPlanner({
            store,
            savePostImages: others.savePostImages,
            whyUnread,
            remix,
            generate,
            workspaceFor,
            aiRoute,
          })
        : planNoRemix,
    },
  })
  const formats = createSlideFormats({ store, now })
  const starterMedia = createStarterMedia({ roots: [join(root, 'dist/app'), join(root, 'public')], media })
  const legible: Decks['legible'] = (slides, options) =>
    legibleSlides(slides, {
      ...options,
      photoBytes: async (address) => (localImage(address) ? media.read(basename(address)) : null),
    })
  const starterDraft = createStarterDrafts({ media: starterMedia, now })
  const compose = createDeckComposer({ store, generate, starterPhoto: starterMedia.photo, legible })
  return {
    formats,
    storyboards,
    legible,
    starterDraft,
    keepStarterPhotos: starterMedia.keepPhotos,
    compose,
    routes: [
      createFormatRoutes({ formats, workspaceFor }),
      createStarterRoute({
        store,
        brands: others.brands,
        starterDraft,
      }),
      createStoryboardRoutes({ storyboards, generate, workspaceFor }),
      createStudioRoutes({
        store,
        writeSlides: createStudioGeneration({
          ...{ store, generate, collections, nextTest, legible },
          keepStarterPhotos: starterMedia.keepPhotos,
        }),
        draftFromTemplate: createTemplateDrafts({ store, compose, collections, now }),
        ...others,
      }),
    ],
  }
}
