import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { STARTER_TEMPLATES, starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { isDrawn } from '../core/drawn-pictures.ts'

export interface FallbackPhotosOptions {
  store: Pick<DocumentStore, 'cachedList'>
  /** Copies the photos of the template into the media store. */
  starterDraft(request: {
    templateId: string
    language: ContentLanguage
    workspaceId: string
  }): Promise<Pick<Draft, 'slides'>>
}

interface FallbackPhotosRequest {
  source: 'template' | 'own'
  workspaceId: string
  language: string
  templateId: string | null
  count: number
}

export type FallbackPhotos = (request: FallbackPhotosRequest) => Promise<string[]>

const photoAddress = /^\/media\/[\w.-]+\.(?:png|jpe?g|webp)$/i
const relatedTemplates = 4

/** Photos that stand in where no image could be made. */
export function createFallbackPhotos({ store, starterDraft }: FallbackPhotosOptions): FallbackPhotos {
  /** Pictures that an AI drew show what other slideshows are about: they only help out where there are no photos. */
  function ownPhotos(workspaceId: string): string[] {
    const pictures = store
      .cachedList('asset')
      .filter((asset) => belongsToWorkspace(asset, workspaceId) && asset.kind !== 'sticker')
      .filter(({ url }) => typeof url === 'string' && photoAddress.test(url))
      .reverse()
    const photos = pictures.filter((picture) => !isDrawn(picture))
    return (photos.length > 0 ? photos : pictures).map(({ url }) => String(url))
  }

  /** Those of the template first, then those of others on its subject. */
  async function starterPhotos({
    templateId,
    workspaceId,
    language,
  }: FallbackPhotosRequest): Promise<string[]> {
    const template = starterTemplateById(templateId) ?? STARTER_TEMPLATES[0]
    if (!template) return []
    const related = STARTER_TEMPLATES.filter(({ niche }) => niche === template.niche).slice(
      0,
      relatedTemplates,
    )
    const photos = new Set<string>()
    for (const { id } of new Set([template, ...related])) {
      const content = { templateId: id, workspaceId, language: normalizeContentLanguage(language) || 'de' }
      const { slides } = await starterDraft(content)
      for (const { image } of slides) if (image?.startsWith('/media/')) photos.add(image)
    }
    return [...photos]
  }

  return async (request) => {
    const { source, workspaceId, count } = request
    if (source === 'own') return ownPhotos(workspaceId)
    return (await starterPhotos(request)).slice(0, Math.max(2 * count, count + 4))
  }
}
