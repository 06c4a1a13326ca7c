import { basename } from 'node:path'
import type { DocumentStore } from '../core/document-store.ts'
import { findCapturedSlide } from './captured-slide.ts'
import type { ImageDownload } from './image-download.ts'
import { readLocalMedia } from './local-media.ts'
import type { MediaStore } from './media-store.ts'

/** The bytes of a local media file by its full path. */
export type ReadableMedia = (path: string) => Promise<Buffer>

interface ReadableMediaOptions {
  store: Pick<DocumentStore, 'get'>
  media: MediaStore
  imageDownload: ImageDownload
}

/** Reads a picture, and fetches a lost captured slide once more from the address it came from. */
export function createReadableMedia({ store, media, imageDownload }: ReadableMediaOptions): ReadableMedia {
  const repairs = new Map<string, Promise<Buffer>>()

  function slideAddress(name: string): string | null {
    const slide = findCapturedSlide(store, name)
    const addresses = slide?.post.slides
    const address = slide && Array.isArray(addresses) ? addresses[slide.index - 1] : null
    return typeof address === 'string' ? address : null
  }

  async function repair(name: string, address: string): Promise<Buffer> {
    const { bytes, ext } = await imageDownload(address)
    if (!name.endsWith(ext)) throw new Error('The picture now comes in another format.')
    if (slideAddress(name) !== address) throw new Error('The post was captured again meanwhile.')
    return media.write(name, bytes)
  }

  return async (path) => {
    const name = basename(path)
    try {
      return (await media.read(name)) ?? (await readLocalMedia(path))
    } catch (error) {
      const address = slideAddress(name)
      if (!address) throw error
      let running = repairs.get(name)
      if (!running) {
        running = repair(name, address).finally(() => repairs.delete(name))
        repairs.set(name, running)
      }
      return running.catch(() => {
        throw error
      })
    }
  }
}
