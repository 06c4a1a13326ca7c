/*
 * Creates a draft from a template: a starter is asked for by its id, while for a format of the
 * brand the preview deck is made here and sent as the draft's content.
 */
import { askOnce } from '../../clients/ask-once.ts'
import { isWrittenOn } from '../../clients/draft-reads.ts'
import { AppError } from '../../models/core/app-error.ts'
import { DEFAULT_CREATOR_FORMAT } from '../../models/creator/creation-wishes.ts'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { templatePreviewDeck } from '../starter/template-preview-deck.ts'

const options = {
  failure: 'Die Vorlage konnte nicht geöffnet werden.',
  mostTries: 1,
  isUsed: isWrittenOn,
}

/**
 * Formats and brand matter only for the brand's own templates; a starter needs just its id and the
 * language.
 */
interface ExampleOptions {
  formats: readonly SlideFormat[]
  language: string
  brand: string
}

/** Makes an ordinary slideshow of what a template shows. Costs nothing. */
export async function openTemplateExample(
  template: TemplateReference,
  { formats, language, brand }: ExampleOptions,
): Promise<Draft> {
  if (template.kind === 'starter') {
    return askOnce<Draft>('starter-templates/use', { id: template.id, language }, options)
  }
  const deck = await templatePreviewDeck(template, { formats, language })
  if (!deck) throw new AppError('Diese Vorlage ist nicht mehr verfügbar.')
  // The id belongs to the preview, so it isn't sent along. The brand comes after the spread below
  // and replaces the deck's own.
  const { id: _, ...content } = deck
  return askOnce<Draft>('drafts', { ...content, brand, format: DEFAULT_CREATOR_FORMAT }, options)
}
