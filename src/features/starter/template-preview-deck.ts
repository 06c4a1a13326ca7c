import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

/** Slides to look at; never stored. */
export interface TemplatePreviewDeck {
  id: string
  title: string
  language: string
  theme: 'photo'
  brand: string
  image: string
  slides: Slide[]
}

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
): Promise<TemplatePreviewDeck | null> {
  if (!template) return null
  const deck =
    template.kind === 'format'
      ? formatDeck(
          formats.find(({ id }) => id === template.id),
          language,
        )
      : await starterDeck(template.id, language)
  if (!deck || !hook) return deck
  return {
    ...deck,
    slides: deck.slides.map((slide, index) => (index === 0 ? { ...slide, title: hook } : slide)),
  }
}

function formatDeck(format: SlideFormat | undefined, language: string): TemplatePreviewDeck | null {
  if (!format) return null
  return {
    id: `format-${format.id}`,
    title: format.name,
    language: format.language || language,
    theme: 'photo',
    brand: '',
    image: '',
    slides: format.preview.map((slide) => ({ ...slide, imagePrompt: '', layers: [] })),
  }
}

async function starterDeck(id: string, language: string): Promise<TemplatePreviewDeck | null> {
  // The texts of all templates load only when one is looked at.
  const [{ starterTemplateById }, { starterPreviewDraft }] = await Promise.all([
    import('../../models/starter/starter-templates.ts'),
    import('../../models/starter/starter-slides.ts'),
  ])
  const template = starterTemplateById(id)
  return template && starterPreviewDraft(template, language)
}
