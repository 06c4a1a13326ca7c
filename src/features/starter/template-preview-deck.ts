import { loadPatiently } from '../../clients/load-patiently.ts'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { formatPreviewDraft, type PreviewDeck } from '../templates/format-preview.ts'

export interface TemplatePreviewOptions {
  /** The brand's saved formats. */
  formats?: readonly SlideFormat[]
  language?: string
  /** In place of the first slide's title. */
  hook?: string
}

/** How a template looks, slide by slide; null when it is gone. */
export async function templatePreviewDeck(
  template: TemplateReference | null,
  { formats = [], language = 'en', hook = '' }: TemplatePreviewOptions = {},
): Promise<PreviewDeck | null> {
  if (!template) return null
  const deck =
    template.kind === 'format'
      ? savedDeck(formats, template.id, language)
      : await starterDeck(template.id, language)
  if (!deck || !hook) return deck
  return {
    ...deck,
    slides: deck.slides.map((slide, index) => (index === 0 ? { ...slide, title: hook } : slide)),
  }
}

function savedDeck(formats: readonly SlideFormat[], id: string, language: string): PreviewDeck | null {
  const format = formats.find((known) => known.id === id)
  return format ? formatPreviewDraft(format, language) : null
}

async function starterDeck(id: string, language: string): Promise<PreviewDeck | null> {
  // The texts of all templates load only when one is looked at.
  const [{ starterTemplateById }, { starterPreviewDraft }] = await Promise.all([
    loadPatiently(() => import('../../models/starter/starter-templates.ts')),
    loadPatiently(() => import('../../models/starter/starter-slides.ts')),
  ])
  const template = starterTemplateById(id)
  return template && starterPreviewDraft(template, language)
}
