import { readFile, rm } from 'node:fs/promises'
import { AppError } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { ASSISTANT_PICTURE_NAME } from '../../src/models/drafts/drawn-pictures.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { imageTypeOf } from '../core/image-type.ts'

export interface SlidePhotoOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  media: { write(name: string, bytes: Buffer, record: () => void): Promise<unknown> }
  generateImage: (request: {
    prompt: string
    workspaceId: string
    size: string
    orderId?: string
    signal?: AbortSignal
  }) => Promise<{ path: string }>
  now: () => string
}

export interface SlidePhotoRequest {
  prompt: string
  workspaceId: string
  /** The picture's own. Whoever asks again for one that was made long ago gets that, and pays for no other. */
  id: string
  /** By which one that was paid for and could not be kept is found again. */
  orderId?: string
  signal?: AbortSignal
}

/** Makes one photo for a slide and keeps it among the brand's pictures. */
export function createSlidePhotos({ store, media, generateImage, now }: SlidePhotoOptions) {
  return async ({ prompt, workspaceId, id, orderId, signal }: SlidePhotoRequest) => {
    const made = store.get('asset', id)
    if (made && belongsToWorkspace(made, workspaceId)) return { url: textForm(made.url), assetId: id }
    const { path } = await generateImage({
      prompt: `Vertical photo for a social media slideshow, no text, no letters, no logos, no watermark. ${prompt}`,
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
      await media.write(`${id}.${type}`, bytes, () => {
        store.put('asset', { id, workspaceId, url, name: ASSISTANT_PICTURE_NAME, createdAt: now() })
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
