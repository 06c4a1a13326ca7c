/*
 * Wires the sticker features together and hands out their routes and job controls. One cutout
 * function and one import function are created here and shared by the job queue, the picture
 * stickers and the cutting out of single photos. Image generation goes either to the brand's
 * provider or to a local stub.
 */
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import type { CreationBusy } from '../core/work-priority.ts'
import { createCutoutProgram } from './cutout-program.ts'
import { createPictureStickers, type PictureStickers } from './picture-stickers.ts'
import { createStickerCutout } from './sticker-cutout.ts'
import { createStickerImport } from './sticker-import.ts'
import { createStickerJobs, type GeneratedSticker } from './sticker-jobs.ts'
import { createStickerRoutes } from './sticker-routes.ts'
import { createStubStickers } from './stub-sticker.ts'

interface StickersOptions {
  core: ServiceCore
  media: { read(name: string): Promise<Buffer | null>; write(name: string, bytes: Buffer): Promise<unknown> }
  workspaceFor: (id: unknown) => Workspace
  /** Not null while a creation goes first. */
  creationBusy: () => CreationBusy | null
  /** The brand's image provider. */
  generateImage: (request: {
    prompt: string
    workspaceId: string
    background: 'transparent'
    size: string
    orderId: string
    signal: AbortSignal
  }) => Promise<GeneratedSticker>
}

export interface Stickers extends PictureStickers {
  busy(): boolean
  holdBack(): void
  /** Takes up the waiting jobs once requests are answered. */
  recover(): void
  routes: RouteHandler
}

/**
 * Ends in a space because the job's prompt is appended directly.
 */
const stickerPrompt =
  'Create a single isolated sticker with a transparent background, crisp alpha edges, no text, logo or watermark. '

/**
 * What is left in the rest object, here the workspace lookup, goes to the routes only.
 */
export function createStickers({
  core,
  media,
  generateImage,
  creationBusy,
  ...others
}: StickersOptions): Stickers {
  const { data, now, root, store } = core
  const cutout = createCutoutProgram({ root, data })
  const importAsset = createStickerImport({ data, store, media, now })
  // Either variable switches to the stub, but only with the exact value 1; "true" leaves the
  // provider in use. Read once, when the stickers are created.
  const isOffline = [process.env.RADAREZ_STICKER_STUB, process.env.RADAREZ_AI_STUB].includes('1')
  // The fixed prompt text, background and size are set after the job's own request is spread, so
  // they win over values of the same name in it. The stub is used without this wrapper.
  const jobs = createStickerJobs({
    store,
    now,
    cutout,
    importAsset,
    // A function and not a value, so that the jobs see the state at the moment they ask.
    mustWait: () => creationBusy() !== null,
    generateImage: isOffline
      ? createStubStickers(data)
      : ({ prompt, ...request }) =>
          generateImage({
            ...request,
            prompt: stickerPrompt + prompt,
            background: 'transparent',
            size: '1024x1024',
          }),
  })
  const cutOutPhoto = createStickerCutout({ cutout, importAsset })
  return {
    ...createPictureStickers({ cutout, importAsset }),
    busy: jobs.busy,
    holdBack: jobs.holdBack,
    recover: jobs.recover,
    routes: createStickerRoutes({ data, store, media, jobs, cutOutPhoto, ...others }),
  }
}
