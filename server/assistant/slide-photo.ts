import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { castOf } from '../../src/models/creator/art-direction.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { isDrawn, keepReceipt, SLIDE_PICTURE } from '../core/drawn-pictures.ts'
import { imageTypeOf } from '../core/image-type.ts'

export interface SlidePhotoOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  data: string
  media: { write(name: string, bytes: Buffer, record: () => void): Promise<unknown> }
  generateImage: (request: {
    prompt: string
    referencePath?: string
    workspaceId: string
    size: string
    orderId?: string
    signal?: AbortSignal
  }) => Promise<{ path: string; generator: string; provider: string | null; model: string | null }>
  now: () => string
}

export interface SlidePhotoRequest {
  prompt: string
  workspaceId: string
  /** The picture's own. Whoever asks again for one that was made long ago gets that, and pays for no other. */
  id: string
  /** By which one that was paid for and could not be kept is found again. */
  orderId?: string
  /** The slide that it is for. */
  place?: { draftId: string; slide: number }
  signal?: AbortSignal
}

/** Makes one photo for a slide and keeps it among the brand's pictures. */
export function createSlidePhotos({ store, data, media, generateImage, now }: SlidePhotoOptions) {
  /**
   * Who appears again is drawn after the first picture that an AI made of them. That one is drawn freely: whoever wants
   * other people begins there.
   */
  function castPicture({ prompt, workspaceId, place }: SlidePhotoRequest): string | undefined {
    const cast = castOf(prompt)
    const slides = (cast && place && store.get<Draft>('draft', place.draftId)?.slides) || []
    const fileOf = (image = '') => join(data, 'media', basename(image))
    const first = slides.findIndex(({ image, imagePrompt }) => {
      const asset = castOf(imagePrompt) === cast && image ? store.get('asset', parse(image).name) : null
      return asset && isDrawn(asset) && belongsToWorkspace(asset, workspaceId) && existsSync(fileOf(image))
    })
    return first < 0 || first === place?.slide ? undefined : fileOf(slides[first]?.image)
  }

  return async (request: SlidePhotoRequest) => {
    const { prompt, workspaceId, id, orderId, signal } = request
    const made = store.get('asset', id)
    if (made && belongsToWorkspace(made, workspaceId)) return { url: textForm(made.url), assetId: id }
    const { path, generator, provider, model } = await generateImage({
      prompt: `Vertical photo for a social media slideshow, no text, no letters, no logos, no watermark. ${prompt}`,
      referencePath: castPicture(request),
      workspaceId,
      size: '1024x1536',
      orderId,
      signal,
    })
    let isKept = false
    try {
      const bytes = await readFile(path)
      const type = imageTypeOf(bytes)
      if (!type) throw new AppError('Ungültige Bilddatei.')
      const url = `/media/${id}.${type}`
      const createdAt = now()
      const drawn = { createdAt, workspaceId, assetId: id, assetURL: url, generator, provider, model }
      await keepReceipt(data, bytes, drawn)
      await media.write(`${id}.${type}`, bytes, () => {
        store.put('asset', { id, workspaceId, url, name: SLIDE_PICTURE, createdAt })
      })
      return { url, assetId: id }
    } catch (error) {
      // Once there is room again, the next try finds it.
      isKept = storageProblem(error) !== null
      throw error
    } finally {
      if (!isKept) await rm(path, { force: true })
    }
  }
}
