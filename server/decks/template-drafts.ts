import { randomUUID } from 'node:crypto'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { recordOf, recordsOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import type { SlideFormat } from '../../src/models/decks/slide-format.ts'
import {
  lookOfFormat,
  lookOfSlides,
  type TemplateLook,
  templateSlides,
  templateTextRules,
} from '../../src/models/decks/template-slides.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { localImage } from '../../src/models/drafts/source-snapshot.ts'
import {
  normalizeTemplateReference,
  type TemplateReference,
} from '../../src/models/drafts/template-reference.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { starterPhotos } from '../../src/models/starter/starter-pictures.ts'
import { starterCreatorFormat, starterSlides } from '../../src/models/starter/starter-slides.ts'
import {
  STARTER_TEMPLATE_VERSION,
  STARTER_TEMPLATES,
  starterTemplateById,
} from '../../src/models/starter/starter-templates.ts'
import type { StarterTemplate } from '../../src/models/starter/starter-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { StarterMedia } from './starter-media.ts'
import type { PhotoCollections, StudioRequest } from './studio-generation.ts'

interface TemplateDraftsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  generate: GenerateSelected
  starterPhoto: StarterMedia['photo']
  legible: (slides: readonly Slide[]) => Promise<Slide[]>
  collections: Pick<PhotoCollections, 'owned'>
  now: () => string
}

export interface TemplateDraft {
  draft: Draft
  /** Something that went another way than asked for. */
  notice: { code: 'collection-empty' } | null
}

export type DraftFromTemplate = (request: StudioRequest) => Promise<TemplateDraft>

/** The look, and what a draft remembers of where it came from. */
interface ChosenLook extends TemplateLook {
  /** Whose family of photos suits the look. */
  starter: StarterTemplate | null
  fields: Pick<Draft, 'format' | 'starterTemplate'>
}

const textFormat = 'Tipp-Liste'
const familySize = 4

/** Makes a new draft of an idea: texts by the AI, look and photos by a template. */
export function createTemplateDrafts(options: TemplateDraftsOptions): DraftFromTemplate {
  const { store, generate, starterPhoto, legible, collections, now } = options

  function lookFor(template: TemplateReference, workspaceId: string, language: ContentLanguage): ChosenLook {
    const format = template.kind === 'format' ? store.get<SlideFormat>('slide-format', template.id) : null
    if (format && !format.deletedAt && belongsToWorkspace(format, workspaceId)) {
      const { kind, id } = format.source
      const madeFrom = recordOf(store.get('draft', id)?.starterTemplate)
      return {
        ...lookOfFormat(format),
        starter: starterTemplateById(kind === 'starter' ? id : madeFrom.id),
        fields: { format: textFormat },
      }
    }
    const starter = template.kind === 'starter' ? starterTemplateById(template.id) : null
    if (!starter) throw new AppError('Diese Vorlage ist nicht mehr verfügbar.', { code: 'look-missing' })
    return {
      // Stickers stay behind, so it is the look that does without them.
      ...lookOfSlides(starterSlides(starter, language, { fitText: false, stickersAvailable: [] })),
      starter,
      fields: {
        format: starterCreatorFormat(starter),
        starterTemplate: { id: starter.id, version: STARTER_TEMPLATE_VERSION },
      },
    }
  }

  /** Photos of the look itself, then of templates on the same subject. */
  async function familyPhotos({ slides, starter }: ChosenLook): Promise<string[]> {
    const niche = (starter ?? STARTER_TEMPLATES[0])?.niche
    const family = STARTER_TEMPLATES.filter((template) => template.niche === niche).slice(0, familySize)
    const files = [...(starter ? [starter] : []), ...family].flatMap((template) => starterPhotos(template))
    const own = slides.map(({ image }) => localImage(image))
    return [...own, ...(await Promise.all([...new Set(files)].map(starterPhoto)))]
  }

  const ownPhotos = (workspaceId: string) =>
    store
      .cachedList('asset')
      .filter((asset) => asset.kind !== 'sticker' && belongsToWorkspace(asset, workspaceId))
      .map(({ url }) => localImage(url))

  /** None where no collection is named. */
  function collectionPhotos(collectionId: unknown, workspaceId: string): string[] {
    if (typeof collectionId !== 'string' || !/^[\w-]{1,80}$/.test(collectionId)) return []
    try {
      return collections.owned(collectionId, workspaceId).items.map(({ url }) => url)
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
    const slideCount = clamp(Math.round(Number(input.slideCount ?? 6)) || 6, 2, 10)
    const look = lookFor(template, workspace.id, language)
    const usesCollection = images === 'collection' && collected.length > 0
    const photos = usesCollection
      ? collected
      : images === 'own'
        ? ownPhotos(workspace.id)
        : await familyPhotos(look)
    const pool = [...new Set(photos.filter(Boolean))]
    if (pool.length === 0) {
      throw new AppError('Keine eigenen Fotos gefunden. Lade Fotos hoch oder nimm die Startfotos.', {
        code: 'no-photos',
      })
    }
    const answer = await generate(
      {
        task: 'creator-plan',
        workspaceId: workspace.id,
        topic,
        format: textFormat,
        language,
        slideCount,
        brand: clipText(workspace.brand, 100),
        benefit: clipText(workspace.benefit, 1000),
        creatorOptions: normalizeCreatorOptions(),
        automationRules: templateTextRules(look),
      },
      { signal },
    )
    const texts = recordsOf(answer.slides)
    const slides = await legible(templateSlides({ look, texts, photos: pool, language }))
    const hook = clipText(slides[0]?.title || topic, 150)
    const createdAt = now()
    const draft = store.put<Draft>('draft', {
      id: randomUUID(),
      workspaceId: workspace.id,
      title: hook,
      caption: hook,
      language,
      slides,
      ...look.fields,
      theme: 'photo',
      brand: clipText(workspace.brand, 100),
      image: '',
      source: null,
      sourceImageRightsConfirmed: false,
      idea: topic,
      template,
      updatedAt: createdAt,
    })
    const isReplaced = images === 'collection' && !usesCollection
    return { draft, notice: isReplaced ? { code: 'collection-empty' } : null }
  }
}
