import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import {
  STARTER_IMAGE_DIR,
  STARTER_STICKER_DIR,
  stickerFile,
} from '../../src/models/starter/starter-pictures.ts'
import { imageTypeOf } from '../core/image-type.ts'

/** The pictures of the built-in templates, as drafts use them. Every version of a picture is copied once. */
export interface StarterMedia {
  /** The media address of a photo; empty when the photo isn't there. */
  photo(file: string): Promise<string>
  sticker(name: string): Promise<string>
  keepPhotos: KeepStarterPhotos
}

/** Copies the photos that slides show straight from the program's own files. */
export type KeepStarterPhotos = <Slide extends { image?: unknown }>(
  slides: readonly Slide[],
) => Promise<Slide[]>

const starterPhotoAddress = new RegExp(`^/${STARTER_IMAGE_DIR}/([\\w-]+\\.jpg)$`)

interface StarterMediaOptions {
  /** Folders with the interface's static files, in the order in which they are asked. */
  roots: readonly string[]
  media: { read(name: string): Promise<Buffer | null>; write(name: string, bytes: Buffer): Promise<unknown> }
}

const kinds = {
  photo: { folder: STARTER_IMAGE_DIR, prefix: 'starter', type: 'jpeg', ending: '.jpg', maxBytes: 12_000_000 },
  sticker: {
    folder: STARTER_STICKER_DIR,
    prefix: 'starter-sticker',
    type: 'png',
    ending: '.png',
    maxBytes: 8_000_000,
  },
} as const

export function createStarterMedia({ roots, media }: StarterMediaOptions): StarterMedia {
  async function read(path: string): Promise<Buffer | null> {
    for (const root of roots) {
      const bytes = await readFile(join(root, path)).catch(() => null)
      if (bytes?.length) return bytes
    }
    return null
  }

  async function copy(kind: keyof typeof kinds, file: string): Promise<string> {
    const { folder, prefix, type, ending, maxBytes } = kinds[kind]
    const bytes = await read(join(folder, file))
    if (!bytes || bytes.length > maxBytes || imageTypeOf(bytes) !== type) return ''
    const title = file.slice(0, -extname(file).length).replace(/[^\w-]/g, '')
    const digest = createHash('sha256').update(bytes).digest('hex').slice(0, 16)
    const name = `${prefix}-${title}-${digest}${ending}`
    // One that a failing disk has ruined comes back, for all slideshows that show it.
    if (!(await media.read(name))?.equals(bytes)) await media.write(name, bytes)
    return `/media/${name}`
  }

  const keepPhotos: KeepStarterPhotos = async (slides) => {
    const kept: (typeof slides)[number][] = []
    for (const slide of slides) {
      const [, file] = starterPhotoAddress.exec(String(slide.image)) ?? []
      kept.push(file ? { ...slide, image: await copy('photo', file) } : slide)
    }
    return kept
  }

  return {
    keepPhotos,
    photo: (file) => copy('photo', file),
    sticker: (name) => copy('sticker', stickerFile(name)),
  }
}
