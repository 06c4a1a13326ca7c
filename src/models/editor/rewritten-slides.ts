import { AppError } from '../core/app-error.ts'
import { type CurrentSlideText, isTextList, MAX_SLIDES } from '../drafts/slide-mapping.ts'
import { carryColors } from '../slide/rich-text.ts'
import type { Slide, SlideLayer } from '../slide/slide-types.ts'
import { isShownText, sentencesOf } from '../slide/slide-words.ts'
import { isTextRoleVisible } from '../slide/text-frames.ts'
import { plainText } from '../slide/text-spans.ts'

export interface GeneratedSlide {
  title: string
  body: string
  [field: string]: unknown
}

/** Texts that a person has put on the slide, such as their name, are nobody else's to write. */
const isTemplateText = ({ id }: SlideLayer) => /^starter-.+-\d+-\d+$/.test(id)

/** Where they have left title and body empty, or hidden them, what they have put there instead is what it says. */
const speaksThroughLayers = (slide: Slide) =>
  !isTextRoleVisible(slide, 'title') && !isTextRoleVisible(slide, 'body')

/** What an AI writes anew on each slide: its own two texts, and those that came with its template. */
export function wordsToRewrite(slides: readonly Slide[]): CurrentSlideText[] {
  const layers = slides.map((slide) => slide.layers.filter(isShownText))
  const written = layers.map((shown) => shown.map(({ text }) => plainText(text)))
  return slides.map((slide, index) => {
    const isSilent = speaksThroughLayers(slide)
    const texts = isSilent
      ? sentencesOf(written[index]!, written)
      : layers[index]!.filter(isTemplateText).map(({ text }) => plainText(text))
    const [title, body] = isSilent ? ['', ''] : [plainText(slide.title), plainText(slide.body)]
    return { title, body, ...(texts.length > 0 && { texts }) }
  })
}

const isSame = (one: string, other: string) => plainText(one) === plainText(other)
/** Colours belong to words, of which some may stay. */
const recoloured = (before: string, written: string) => carryColors(before, plainText(written))

function rewriteLayers(layers: SlideLayer[], sent: readonly string[], written: unknown): SlideLayer[] {
  if (sent.length === 0 || !isTextList(written) || written.length !== sent.length) return layers
  return layers.map((layer) => {
    if (layer.type !== 'text') return layer
    const text = written[sent.findIndex((before) => isSame(before, layer.text))]?.trim()
    return text ? { ...layer, text: recoloured(layer.text, text) } : layer
  })
}

function isComplete(generated: unknown, expected: number): generated is GeneratedSlide[] {
  return (
    Array.isArray(generated) &&
    generated.length > 0 &&
    generated.length <= MAX_SLIDES &&
    (expected === 0 || generated.length === expected) &&
    generated.every((slide) => typeof slide?.title === 'string' && typeof slide.body === 'string')
  )
}

/**
 * Puts new texts into the deck. `before` is the deck that was sent away: what has been edited since then
 * stays.
 */
export function mergeRewrittenSlides(
  before: (Slide & Partial<CurrentSlideText>)[],
  now: Slide[],
  generated: unknown,
): Slide[] {
  if (!isComplete(generated, before.length)) {
    throw new AppError('Die neuen Texte sind unvollständig. Dein Entwurf bleibt erhalten.')
  }
  if (before.length === 0) return now.length > 0 ? now : (generated as unknown as Slide[])
  // A slide came or went meanwhile: the texts can't be matched any more.
  if (now.length !== before.length) return now
  return now.map((slide, index) => {
    const [sent, { texts, ...written }] = [before[index]!, generated[index]!]
    const layers = rewriteLayers(slide.layers, sent.texts ?? [], texts)
    // Others would cover what stands there.
    if (sent.texts && speaksThroughLayers(sent)) return { ...slide, layers }
    return {
      ...written,
      ...slide,
      layers,
      title: isSame(slide.title, sent.title) ? recoloured(slide.title, written.title) : slide.title,
      body: isSame(slide.body, sent.body) ? recoloured(slide.body, written.body) : slide.body,
    }
  })
}
