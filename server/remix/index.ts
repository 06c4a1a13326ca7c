import { basename, join } from 'node:path'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import type { RemixDetails } from '../../src/models/remix/remix-details.ts'
import type { StickerItem } from '../../src/models/remix/sticker-plan.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { changesDeck, insertedRemixSlide, remixDeck, wishedStickers } from './remix-deck.ts'
import { publicRemix } from './remix-details.ts'
import { interpretRemixInstructions } from './remix-instructions.ts'
import { hasRemixOptions, normalizeRemixOptions, sameRemixOptions } from './remix-options.ts'
import { createRemixRoutes, type RemixRoutesOptions } from './remix-routes.ts'
import { createStickerLane } from './remix-sticker-lane.ts'
import { planRemixStickers } from './remix-stickers.ts'
import { checkRemixText, draftRemixText, generateRemixText, guardRemixText } from './remix-text.ts'
import { createStickerMaker, type MakeSticker, type StickerMakerOptions } from './sticker-maker.ts'
import { applyRemixStickers } from './sticker-placement.ts'
import { buildRemixTextRequest } from './text-request.ts'

/** The rules of own versions. The service's other domains use them as they are. */
const engine = {
  hasRemixOptions,
  normalizeRemixOptions,
  sameRemixOptions,
  interpretRemixInstructions,
  changesDeck,
  remixDeck,
  insertedRemixSlide,
  buildRemixTextRequest,
  generateRemixText,
  draftRemixText,
  guardRemixText,
  checkRemixText,
  planRemixStickers,
  wishedStickers,
  createStickerLane,
  applyRemixStickers,
}

interface RemixOptions
  extends Pick<RemixRoutesOptions, 'regenerateImage'>,
    Pick<StickerMakerOptions, 'readMedia' | 'generateImage' | 'stickers'> {
  core: ServiceCore
  generate: GenerateSelected
}

export type Remix = typeof engine & {
  makeSticker: MakeSticker
  /** What a screen is told about a creation that is an own version. */
  publicRemix(job: CreationJob): RemixDetails | null
  routes: RouteHandler
}

/** Own versions of captured posts: their texts, their stickers, and what becomes of the user's wishes. */
export function createRemix({ core, generate, regenerateImage, ...drawing }: RemixOptions): Remix {
  const { data, now, store } = core
  const sourceOf = (job: JsonRecord) => store.get('post', textForm(job.sourceId))

  function originalPath({ sourceIndex }: StickerItem, job: JsonRecord): string | null {
    const original = referenceFiles(sourceOf(job)).find(({ index }) => index - 1 === sourceIndex)
    return original ? join(data, 'media', basename(original.url)) : null
  }

  return {
    ...engine,
    makeSticker: createStickerMaker({ data, originalPath, ...drawing }),
    publicRemix: (job) => publicRemix(job, sourceOf(job)),
    routes: createRemixRoutes({ store, now, generate, regenerateImage }),
  }
}
