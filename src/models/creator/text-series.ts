import { AppError } from '../core/app-error.ts'
import type { JsonRecord } from '../core/json.ts'
import { type HookStyleId, seriesHookStyles, variantTitle } from './series.ts'

export interface TextSeriesInput {
  idea: string
  format: string
  creatorOptions: unknown
  brand: string
  benefit: string
  language: string
  theme: string
  slideCount: number
}

export interface TextSeriesOptions<Signal> {
  /** Posts a body as JSON to the service. */
  request: (
    path: string,
    body: JsonRecord,
    options?: { signal?: Signal; takesUp?: boolean },
  ) => Promise<JsonRecord>
  count: number
  /** After a reload: the variant that is on its way. Those before it have their texts. */
  left?: number
  input: TextSeriesInput
  signal?: Signal
  onWritten?: (written: number) => void
  onSaved?: (draft: JsonRecord) => void
}

/** What the texts of one variant are asked for with. */
export function variantWish(input: TextSeriesInput, hookStyle: HookStyleId): JsonRecord {
  const { idea: topic, theme: _, ...wish } = input
  return { ...wish, topic, ai: true, hookStyle }
}

/** Writes and saves one draft after another. The first failure ends the series; what was saved stays saved. */
export async function writeTextSeries<Signal>({
  request,
  count,
  left,
  input,
  signal,
  onWritten,
  onSaved,
}: TextSeriesOptions<Signal>): Promise<{ saved: JsonRecord[]; error: unknown }> {
  const { idea, format, creatorOptions, brand, language, theme, slideCount } = input
  const saved: JsonRecord[] = []
  try {
    for (const [index, hookStyleId] of seriesHookStyles(count).entries()) {
      if (left !== undefined && index < left) continue
      const wish = variantWish(input, hookStyleId)
      const texts = await request('studio/generate', wish, { signal, takesUp: index === left })
      if (!Array.isArray(texts.slides) || texts.slides.length !== slideCount)
        throw new AppError('incomplete-series', { code: 'incomplete-series', details: { slideCount } })
      onWritten?.(index + 1)
      // Without the abort handle: texts that have arrived are saved even after the user stopped.
      const draft = await request('drafts', {
        id: null,
        title: variantTitle(idea, hookStyleId, language),
        idea,
        slides: texts.slides,
        format,
        creatorOptions,
        theme,
        language,
        brand,
        image: '',
        caption: '',
        musicMood: texts.musicMood || '',
        carouselLexicon: texts.carouselLexicon || null,
      })
      saved.push(draft)
      onSaved?.(draft)
    }
    return { saved, error: null }
  } catch (error) {
    return { saved, error }
  }
}
