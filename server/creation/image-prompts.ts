import { isRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { OWN_SUBJECT } from '../../src/models/creator/picture-scene.ts'
import { ATTACHED_ORIGINAL } from '../../src/models/drafts/source-snapshot.ts'
import { IMAGE_IDEA_LENGTH } from '../../src/models/storyboard/storyboard-cards.ts'

// What a picture of a version is asked for. What varies is cut, so that the wishes and the last sentence always fit.

const longestPrompt = 5000
const longestDirection = 2000
/** As long as people may describe a photo in a storyboard. */
const longestSubject = IMAGE_IDEA_LENGTH

/** The user's free words for the look of all pictures. */
export function normalizeImageDirection(value: unknown): string {
  return typeof value === 'string' ? value.trim().slice(0, longestDirection) : ''
}

/** The wish for the whole slideshow, then that for one slide. */
export function joinDirections(...directions: unknown[]): string {
  return normalizeImageDirection(directions.map(normalizeImageDirection).filter(Boolean).join(' '))
}

const subjectOf = (subject: unknown, fallback = '') =>
  textForm(subject).trim().slice(0, longestSubject) || fallback

function prompt(body: string, wish: string, closing: string): string {
  return body.slice(0, longestPrompt - wish.length - closing.length) + wish + closing
}

interface Direction {
  imageDirection?: unknown
}

const overriding = ({ imageDirection }: Direction, what: string) => {
  const direction = normalizeImageDirection(imageDirection)
  return direction && ` User visual direction (overrides the ${what} where it conflicts): ${direction}.`
}

/** After the analysis of a template's slide. */
export function referenceImagePrompt({
  imageBrief,
  imageStyle,
  imageDirection,
}: Direction & { imageBrief?: unknown; imageStyle?: unknown }): string {
  const brief =
    textForm(imageBrief).trim() || 'Originales Bildmotiv mit derselben Szenenrolle und Komposition.'
  const body = isRecord(imageStyle) ? `${brief} ${JSON.stringify(imageStyle)}` : brief
  const direction = normalizeImageDirection(imageDirection)
  const closing = ' Background artwork without text, logo or watermark.'
  if (!direction) return (body + closing).slice(0, longestPrompt)
  const wish = ` User visual direction (supplement; override only the aspects explicitly requested): ${direction}. Otherwise preserve the analyzed source medium, visual style, framing, palette, lighting and composition.`
  return prompt(body, wish, closing)
}

/** Another subject in the look of the template. */
export function remixImagePrompt({
  subject,
  imageStyle,
  design,
  ...wishes
}: Direction & { subject?: unknown; imageStyle?: unknown; design?: unknown }): string {
  const zone = isRecord(design) ? textForm(design.textZone) : ''
  const body = [
    `${OWN_SUBJECT} photograph for one social carousel slide. Subject: ${subjectOf(subject, 'a calm, everyday scene that fits the slide')}.`,
    isRecord(imageStyle) && `Rendering to match (style only, not the scene): ${JSON.stringify(imageStyle)}.`,
    zone && `Keep the ${zone} area calm for text.`,
  ]
  return prompt(
    body.filter(Boolean).join(' '),
    overriding(wishes, 'style'),
    ' A new scene, not a recreation of any existing creator image. No text, logo, watermark or app screen.',
  )
}

/** Another subject in the style of a picture that is sent along. */
export function styledInsertPrompt({
  subject,
  textZone,
  ...wishes
}: Direction & { subject?: unknown; textZone?: unknown }): string {
  const zone = textForm(textZone)
  const body =
    `Create a new, original portrait 9:16 image for one slide of a social carousel. Use the ${ATTACHED_ORIGINAL} ONLY for its visual style and match it closely: the same rendering medium (photograph, painting, engraving …), colour palette and saturation (keep black-and-white or desaturated if the reference is), light and contrast, grain and texture, era and mood. Show a NEW subject, not the reference's subject or composition: ` +
    `${subjectOf(subject, 'a calm scene that fits the deck')}. ` +
    (zone ? `Keep the ${zone} area calm for text.` : 'Leave calm space for overlaid text.')
  const closing = ' No text, letters, caption, logo, watermark or app screen in the image.'
  return prompt(body, overriding(wishes, 'style'), closing)
}

/** The same kind of picture as the one that is sent along, taken anew. */
export function sourceRecreationPrompt({ subject, ...wishes }: Direction & { subject?: unknown }): string {
  const topic = subjectOf(subject)
  const body =
    `Recreate the ${ATTACHED_ORIGINAL} as a new, original portrait 9:16 image, almost 1:1: the same composition, camera angle and distance, framing, subject type, pose, setting, props, light direction, colour palette, rendering medium and mood. It must be a new photo, not a copy of the reference: when a person is visible, show a different person of similar age and style (never the same face), shift the camera position slightly and vary small details such as clothing details, props and background objects, so it reads as the same kind of shot taken anew.` +
    (topic && ` The slide is about: ${topic}.`)
  const closing =
    ' Remove every text, caption, sticker, emoji, logo, watermark and app screen from the image: background artwork only.'
  return prompt(body, overriding(wishes, 'reference'), closing)
}
