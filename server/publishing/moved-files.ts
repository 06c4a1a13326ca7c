import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { pathNow } from '../core/path-now.ts'
import { publicationFolder } from './publication-preparation.ts'

/** The publication with its files where they lie since its library was moved; null when they lie where it says. */
export function withMovedFiles(publication: StoredPublication, data: string): StoredPublication | null {
  const { imagePaths, videoImagePaths, optimizedTiktokImages, optimizedInstagramImages } = publication
  const { id, youtubeMusic } = publication
  const named = JSON.stringify({
    imagePaths,
    videoImagePaths,
    optimizedTiktokImages,
    optimizedInstagramImages,
    youtubeMusic,
  })
  const found = JSON.parse(named, (field, value) => {
    if (typeof value !== 'string') return value
    return pathNow(value, data, field === 'assetPath' ? 'music-library' : publicationFolder('', id))
  })
  return JSON.stringify(found) === named ? null : { ...publication, ...found }
}
