import { randomUUID } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { collectionPhotoOrder } from '../../src/models/creator/create-form.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { localImage } from '../../src/models/drafts/source-snapshot.ts'
import { normalizeTemplateReference } from '../../src/models/drafts/template-reference.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { createPaidWork } from '../core/until-stored.ts'
import type { ComposeDeck } from './deck-composer.ts'
import type { PhotoCollections, StudioRequest } from './studio-generation.ts'

interface TemplateDraftsOptions {
  store: Pick<DocumentStore, 'put' | 'cachedList'>
  compose: ComposeDeck
  collections: PhotoCollections
  now: () => string
}

export interface TemplateDraft {
  draft: Draft
  /** Something that went another way than asked for. */
  notice: { code: 'collection-empty' } | null
}

export type DraftFromTemplate = (request: StudioRequest) => Promise<TemplateDraft>

/** Makes a new draft of an idea in the look of a template. */
export function createTemplateDrafts(options: TemplateDraftsOptions): DraftFromTemplate {
  const { store, compose, collections, now } = options
  const composed = createPaidWork<Awaited<ReturnType<ComposeDeck>>>()

  const ownPhotos = (workspaceId: string) =>
    store
      .cachedList('asset')
      .filter((asset) => asset.kind !== 'sticker' && belongsToWorkspace(asset, workspaceId))
      .map(({ url }) => localImage(url))

  /** Those shown longest ago come first, as the person saw them; none where no collection is named. */
  function collectionPhotos(collectionId: unknown, workspaceId: string): string[] {
    if (typeof collectionId !== 'string' || !/^[\w-]{1,80}$/.test(collectionId)) return []
    try {
      const { items, usage } = collections.owned(collectionId, workspaceId)
      return collectionPhotoOrder(items, usage)
    } catch (cause) {
      throw new AppError('Die gewählte Sammlung ist nicht mehr verfügbar.', {
        status: 404,
        code: 'collection-missing',
        cause,
      })
    }
  }

  return async ({ input, workspace, language, signal }) => {
    const { images } = input
    const collected = collectionPhotos(input.collectionId, workspace.id)
    const template = normalizeTemplateReference(input.template)
    if (!template) throw new AppError('Wähle eine Vorlage.', { code: 'template-missing' })
    const topic = clipText(oneLine(input.topic), 500)
    if (topic.length < 3) {
      throw new AppError('Beschreibe zuerst kurz deine Idee.', { code: 'topic-missing' })
    }
    const usesCollection = images === 'collection' && collected.length > 0
    const make = () =>
      compose({
        template,
        workspace,
        language,
        topic,
        slideCount: clamp(Math.round(Number(input.slideCount ?? 6)) || 6, 2, 10),
        async photos(family) {
          const photos = usesCollection
            ? collected
            : images === 'own'
              ? ownPhotos(workspace.id)
              : await family()
          return [...new Set(photos)]
        },
        signal,
      })
    const draft = await composed([workspace.id, language, input], make, ({ slides, hook, fields }) => {
      // Only now: whoever tries again after a failure gets the same ones.
      try {
        const shown = slides.filter(({ image }) => image).length
        if (usesCollection) collections.draw(String(input.collectionId), workspace.id, shown)
      } catch {
        // Deleted while the texts were written, which may be paid for.
      }
      return store.put<Draft>('draft', {
        id: randomUUID(),
        workspaceId: workspace.id,
        title: hook,
        caption: hook,
        language,
        slides,
        ...fields,
        theme: 'photo',
        brand: clipText(workspace.brand, 100),
        image: '',
        source: null,
        sourceImageRightsConfirmed: false,
        idea: topic,
        updatedAt: now(),
      })
    })
    const isReplaced = images === 'collection' && !usesCollection
    return { draft, notice: isReplaced ? { code: 'collection-empty' } : null }
  }
}
