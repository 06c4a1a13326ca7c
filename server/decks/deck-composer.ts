import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type CreatorOptions, normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import { PROMPTED_RULES_LENGTH } from '../../src/models/creator/creator-plan.ts'
import { lookMissing, photosMissing } from '../../src/models/decks/deck-errors.ts'
import { type ShownPhoto, type SlideFormat, shownPhotos } from '../../src/models/decks/slide-format.ts'
import {
  lookOfFormat,
  lookOfSlides,
  type TemplateLook,
  templateSlides,
  templateTextRules,
} from '../../src/models/decks/template-slides.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { TemplateReference } from '../../src/models/drafts/template-reference.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { isOriginalImage } from '../../src/models/references/reference-files.ts'
import { readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { starterPhotos } from '../../src/models/starter/starter-pictures.ts'
import { starterCreatorFormat, starterSlides } from '../../src/models/starter/starter-slides.ts'
import {
  STARTER_TEMPLATE_VERSION,
  STARTER_TEMPLATES,
  starterTemplateById,
} from '../../src/models/starter/starter-templates.ts'
import type { StarterTemplate } from '../../src/models/starter/starter-types.ts'
import { belongsToWorkspace, type Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { StarterMedia } from './starter-media.ts'

interface DeckComposerOptions {
  store: Pick<DocumentStore, 'get'>
  generate: GenerateSelected
  starterPhoto: StarterMedia['photo']
  legible: (slides: readonly Slide[]) => Promise<Slide[]>
}

export interface DeckRequest {
  template: TemplateReference | null
  workspace: Workspace
  language: ContentLanguage
  topic: string
  /** Without the closing slide. */
  slideCount: number
  creatorOptions?: CreatorOptions
  /** First titles that the new one must not resemble, the newest last. */
  avoidHooks?: readonly string[]
  /** The words of one more slide at the end. */
  closing?: string
  /** Photos in the order of the slides. The template's family has some that suit it. */
  photos: (family: () => Promise<string[]>) => readonly string[] | Promise<readonly string[]>
  signal?: AbortSignal
}

export interface ComposedDeck {
  slides: Slide[]
  /** The first title. */
  hook: string
  /** What a draft remembers of its template. */
  fields: Pick<Draft, 'format' | 'starterTemplate' | 'template'>
  /** Who wrote the texts. */
  engine: string | null
  formatName: string | null
}

export type ComposeDeck = (request: DeckRequest) => Promise<ComposedDeck>

interface ChosenLook extends TemplateLook {
  /** Whose family of photos suits the look. */
  starter: StarterTemplate | null
  /** Of the whole slideshow that it was saved from: its preview has only the first ones. */
  savedPhotos: readonly (ShownPhoto | undefined)[]
  fields: ComposedDeck['fields']
  formatName: string | null
}

const textFormat = 'Tipp-Liste'
const familySize = 4

/** Names as many of the earlier hooks as the prompt has room for. */
function hookRules(hooks: readonly string[], room: number): string {
  const rules = `Do not reuse or paraphrase these earlier hooks: ${JSON.stringify(hooks)}.`
  if (hooks.length === 0) return ''
  return rules.length <= room ? rules : hookRules(hooks.slice(1), room)
}

/** Makes slides of a topic: texts by the AI, look and photos by a template. */
export function createDeckComposer(options: DeckComposerOptions): ComposeDeck {
  const { store, generate, starterPhoto, legible } = options

  function lookFor({ template, workspace, language }: DeckRequest): ChosenLook {
    const format = template?.kind === 'format' ? store.get<SlideFormat>('slide-format', template.id) : null
    if (template && format && !format.deletedAt && belongsToWorkspace(format, workspace.id)) {
      const { kind, id } = format.source
      const saved = recordOf(kind === 'draft' ? store.get('draft', id) : null)
      const madeFrom = recordOf(saved.starterTemplate)
      const photosNow = shownPhotos(saved.slides)
      return {
        ...lookOfFormat(format),
        starter: starterTemplateById(kind === 'starter' ? id : madeFrom.id),
        // Earlier templates noted none but those of their preview, others were saved before all of them were made.
        savedPhotos: format.photos?.map((photo, index) => (photo === '' ? photosNow[index] : photo)) ?? [
          ...shownPhotos(format.preview),
          ...photosNow,
        ],
        fields: { format: textFormat, template },
        formatName: format.name,
      }
    }
    const starter = template?.kind === 'starter' ? starterTemplateById(template.id) : null
    if (!template || !starter) throw lookMissing()
    return {
      // Stickers stay behind, so it is the look that does without them.
      ...lookOfSlides(starterSlides(starter, language, { fitText: false, stickersAvailable: [] })),
      starter,
      savedPhotos: [],
      fields: {
        format: starterCreatorFormat(starter),
        starterTemplate: { id: starter.id, version: STARTER_TEMPLATE_VERSION },
        template,
      },
      formatName: null,
    }
  }

  /** Photos of the look itself. While all of these are built-in ones, those of their subject go with them. */
  async function familyPhotos({ slides, starter, savedPhotos }: ChosenLook): Promise<string[]> {
    // The right to a captured post's pictures was given for one slideshow: another one couldn't be saved with them.
    const photos = new Set([...savedPhotos, ...shownPhotos(slides)])
    const own = [...photos].flatMap((photo) => (photo && !isOriginalImage(photo) ? photo : []))
    const niche = (starter ?? STARTER_TEMPLATES[0])?.niche
    const alike = STARTER_TEMPLATES.filter((template) => template.niche === niche).slice(0, familySize)
    const files = [...(starter ? [starter] : []), ...alike].flatMap((template) => starterPhotos(template))
    const family = await Promise.all([...new Set(files)].map(starterPhoto))
    const isChosen = own.some((photo) => !family.includes(photo))
    return isChosen ? own : [...new Set([...own, ...family])]
  }

  return async (request) => {
    const { workspace, language, topic, slideCount, signal } = request
    const look = lookFor(request)
    const found = await request.photos(() => familyPhotos(look))
    const photos = found.filter(Boolean)
    if (photos.length === 0) throw photosMissing()
    const ending =
      look.ending && !request.closing
        ? ` The last slide asks for the same as ${JSON.stringify(look.ending)}, in words that suit the topic.`
        : ''
    const rules = templateTextRules(look) + ending
    const answer = await generate(
      {
        task: 'creator-plan',
        workspaceId: workspace.id,
        topic,
        format: textFormat,
        language,
        slideCount,
        titleOnly: look.titleOnly,
        brand: clipText(workspace.brand, 100),
        benefit: clipText(workspace.benefit, 1000),
        creatorOptions: normalizeCreatorOptions(request.creatorOptions),
        automationRules:
          `${rules} ${hookRules(request.avoidHooks ?? [], PROMPTED_RULES_LENGTH - rules.length - 1)}`.trim(),
      },
      { signal },
    )
    const texts = recordsOf(answer.slides)
    await readyToHyphenate(language)
    const deck = templateSlides({ look, texts, photos, language, closing: request.closing })
    const slides = await legible(deck)
    return {
      slides,
      hook: clipText(slides[0]?.title || topic, 150),
      fields: look.fields,
      engine: textForm(answer.engine) || null,
      formatName: look.formatName,
    }
  }
}
