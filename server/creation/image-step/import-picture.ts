import { randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { AppError } from '../../../src/models/core/app-error.ts'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import type { PreparedSlide } from '../../../src/models/creation/creation-job.ts'
import type { NativeImage } from '../../../src/models/creation/native-images.ts'
import { creationPicture, keepReceipt } from '../../core/drawn-pictures.ts'
import { imageTypeOf } from '../../core/image-type.ts'
import type { CreationServices, MadePicture } from '../creation-services.ts'

interface PictureOrigin {
  jobId: string
  workspaceId: string
  index: number
  slide: Pick<PreparedSlide, 'sourceIndex' | 'sourceSlide'>
  /** What it was drawn after. */
  referencePath?: string
}

/**
 * Takes a drawn picture into the brand's media and removes the file it came in. `record` notes it on the creation:
 * a crash leaves both or neither, so that no picture is paid for twice.
 */
export type ImportPicture = (
  picture: MadePicture,
  origin: PictureOrigin,
  record: (image: NativeImage) => void,
) => Promise<NativeImage>

export function createImportPicture({
  core,
  media,
}: Pick<CreationServices, 'core' | 'media'>): ImportPicture {
  const { data, now, store } = core

  const importFile: ImportPicture = async (picture, origin, record) => {
    const { jobId, workspaceId, index, slide, referencePath } = origin
    const bytes = await readFile(picture.path)
    const type = imageTypeOf(bytes)
    if (type !== 'png' && type !== 'jpeg') {
      throw new AppError('Das native Bild ist keine gültige PNG- oder JPEG-Datei.')
    }
    const id = randomUUID()
    const createdAt = now()
    const { generator, provider, model, path } = picture
    const place = { index, sourceIndex: slide.sourceIndex ?? null, sourceSlide: slide.sourceSlide ?? null }
    const assetURL = `/media/${id}.${type}`
    const made = { generator: generator ?? 'codex-native-imagegen', provider, model }
    const image: NativeImage = {
      ...place,
      sourcePath: referencePath ?? null,
      path,
      assetURL,
      mime: `image/${type}`,
      size: bytes.length,
      ...made,
    }
    const drawn = {
      createdAt,
      jobId,
      ...place,
      workspaceId,
      assetId: id,
      assetURL,
      ...made,
      sourcePath: path,
    }
    await keepReceipt(data, bytes, drawn)
    const name = creationPicture(index)
    await media.write(`${id}.${type}`, bytes, () =>
      store.transaction(() => {
        store.put('asset', { id, workspaceId, url: assetURL, name, createdAt })
        record(image)
      }),
    )
    return image
  }

  return async (picture, origin, record) => {
    let isKept = false
    try {
      return await importFile(picture, origin, record)
    } catch (error) {
      // Once there is room again, the next try finds it.
      isKept = storageProblem(error) !== null
      throw error
    } finally {
      if (!isKept) await rm(picture.path, { force: true })
    }
  }
}
