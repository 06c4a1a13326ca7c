import { clipText } from '../core/clip-text.ts'
import { distinctHashtags, hashtagsIn } from '../core/hashtags.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { contentLanguageName } from '../language/content-language.ts'

export type ObservedMusic = { trackId?: string; url?: string; title?: string }

/** What was visibly there when the post was captured. Nothing is guessed. */
export type ObservedSourceMetadata = {
  caption: string
  title: string
  hashtags: string[]
  music: ObservedMusic | null
  format: string | null
}

/** The captured post as a draft remembers it. */
export type SourceSnapshot = {
  id: unknown
  url: unknown
  handle: unknown
  caption: string
  views: number | null
  likes: number | null
  type: unknown
  observedAt: unknown
  format: unknown
  analysis: string
  blueprint: JsonRecord | null
  sourceMetadata: ObservedSourceMetadata
  files: { index: unknown; url: string }[]
}

export type MusicPreference = {
  mode: 'same-if-available-else-similar' | 'similar-if-available'
  sourceTrack: ObservedMusic | null
  status: 'selection-required'
}

/** What social copy may take from the captured post. */
export type SocialCopyGuidance = {
  sourceCaption: string
  sourceTitle: string
  sourceHashtags: string[]
  sourceMusic: ObservedMusic | null
  musicPreference: MusicPreference
  instruction: string
}

export type MediaDisclosure =
  | { status: 'known'; containsSyntheticMedia: true; disclosureRequired: true; provenance: string }
  | { status: 'unknown'; containsSyntheticMedia: null; disclosureRequired: null; provenance: null }

/** The value when it is the address of a file in the media store, else empty. */
export function localImage(value: unknown): string {
  return typeof value === 'string' && /^\/media\/[\w.-]+$/.test(value) ? value : ''
}

export function sourceSnapshot(post: JsonRecord | null | undefined): SourceSnapshot | null {
  if (!post) return null
  return {
    id: post.id,
    url: post.url,
    handle: post.handle,
    caption: clipText(textForm(post.caption), 1200),
    views: numberOrNull(post.views),
    likes: numberOrNull(post.likes),
    type: post.type,
    observedAt: post.observedAt,
    format: post.format,
    analysis: clipText(textForm(post.notes), 1600),
    blueprint: isRecord(post.blueprint) ? post.blueprint : null,
    sourceMetadata: observedSourceMetadata(post),
    files: recordsOf(post.files).map((file) => ({ index: file.index, url: localImage(file.url) })),
  }
}

/** Takes a captured post or its snapshot, which carries the metadata it was made with. */
export function observedSourceMetadata(post: JsonRecord | null | undefined): ObservedSourceMetadata {
  const nested = isRecord(post?.sourceMetadata) ? post.sourceMetadata : {}
  const raw = isRecord(post?.raw) ? post.raw : {}
  const caption = clipText(textForm(nested.caption ?? post?.caption), 1200)
  const listed = nested.hashtags ?? post?.hashtags ?? raw.hashtags ?? raw.tags
  const format = nested.format ?? post?.format
  return {
    caption,
    title: clipText(textForm(nested.title ?? post?.title), 240),
    hashtags: distinctHashtags([...listedHashtags(listed), ...hashtagsIn(caption)]),
    music: observedMusic(nested.music ?? raw.music ?? raw.sound ?? raw.audio),
    format: typeof format === 'string' ? format : null,
  }
}

export function sourceSocialCopyGuidance(
  source: JsonRecord | null | undefined,
  draft: { language?: unknown } = {},
): SocialCopyGuidance {
  const { caption, title, hashtags, music } = observedSourceMetadata(source)
  const language = contentLanguageName(draft.language ?? 'de')
  return {
    sourceCaption: caption,
    sourceTitle: title,
    sourceHashtags: hashtags,
    sourceMusic: music,
    musicPreference: {
      mode: music ? 'same-if-available-else-similar' : 'similar-if-available',
      sourceTrack: music,
      status: 'selection-required',
    },
    instruction: [
      "Keep the source's intent, format and approximate text density.",
      `Reword concisely in ${language} for the actual draft and for verified product facts.`,
      'Choose relevant hashtags only from observed source or local-post evidence.',
      'An observed "#viral" may be used sparingly when it suits, but never claim that it guarantees reach.',
      'Do not copy long creator captions, identity, distinctive wording, logos or unverified claims.',
      'Prefer the observed track when it is available; otherwise ask for a similar available track, without downloading or selecting audio that was not observed.',
    ].join(' '),
  }
}

/** Counts only images whose maker is on record; anything else stays unknown, never "no AI". */
export function generatedMediaDisclosure(records: readonly JsonRecord[] = []): MediaDisclosure {
  const generated = records.filter((record) => {
    const provenance = recordOf(record.provenance)
    return (
      record.native === true || isImageGenerator(record.generator) || isImageGenerator(provenance.generator)
    )
  })
  if (generated.length === 0) {
    return { status: 'unknown', containsSyntheticMedia: null, disclosureRequired: null, provenance: null }
  }
  const isCommercial = generated.some((record) => record.generator === 'provider-imagegen')
  return {
    status: 'known',
    containsSyntheticMedia: true,
    disclosureRequired: true,
    provenance: isCommercial ? 'commercial AI image generation' : 'native Codex ImageGen',
  }
}

const defaultImageStyle = 'Editorial photo'

const subjectOf = ({ title, body }: JsonRecord) =>
  `Visual subject: ${textForm(title)} Context: ${textForm(body)}`

/** The English description of one new slide background. */
export function imageBrief(
  slide: JsonRecord,
  index: number,
  brand: string,
  style = defaultImageStyle,
): string {
  const design = recordOf(slide.design)
  const observed = [design.imageStyle, slide.imageStyle].find(isRecord) ?? {}
  const observedLook = [
    observed.medium,
    observed.technique,
    observed.texture,
    observed.edges,
    observed.lighting,
    observed.contrast,
    observed.detailLevel,
  ].filter(Boolean)
  const rendering = style === defaultImageStyle ? observedLook.join(', ') || defaultImageStyle : style
  const palette = listOf(observed.palette)
  const avoid = listOf(observed.avoid)
  const structure = [
    design.imagePlacement && `image placement ${design.imagePlacement}`,
    design.imageFocal && `focal point ${design.imageFocal}`,
    design.textZone && `leave the ${design.textZone} text zone clear`,
    design.background && `palette anchored by ${design.background}`,
    design.accent && `accent ${design.accent}`,
    observed.composition && `reference composition ${observed.composition}`,
  ].filter(Boolean)
  return [
    `Create one original portrait 9:16 ${rendering} background for slide ${index + 1} of a carousel for ${brand}.`,
    "Preserve the source's subject or devotional scene role and the abstract camera relationship; make only an original rendering and pose variation, without forcing a different setting.",
    subjectOf(slide),
    palette.length > 0 && `Use only this observed palette: ${palette.join(', ')}.`,
    avoid.length > 0 && `Avoid: ${avoid.join('; ')}.`,
    structure.length > 0 && `Use this abstract visual structure: ${structure.join('; ')}.`,
    'Background artwork only: no lettering, logo, app interface, collage, watermark or claims.',
    'Keep the central 4:5 safe area legible for later text.',
    'Keep appropriate religious figures when the source role calls for them; use fictional people only when people appear.',
    'Never reproduce the reference creator, identity or distinctive composition pixel for pixel.',
  ]
    .filter(Boolean)
    .join(' ')
}

/** By these words, a picture is drawn after its original. Only the creation of a version sends that along. */
export const ATTACHED_ORIGINAL = 'attached reference image'

/** What its person wished for in such an idea: a subject of its own, or words for its look. */
const WISHES = /(?<=subject or composition: ).+|(?<= )User visual direction .+/s

/** A chosen style is kept without a subject, which is what the slide says by now. */
export const withSubject = (idea: string, slide: object): string =>
  idea.replace(subjectOf({}), () => subjectOf({ ...slide }))

/** What a new picture for a slide is asked for with, until its person changes that. */
export function imageIdea(slide: JsonRecord, index: number, brand: string, style?: string): string {
  const idea = textForm(slide.imagePrompt)
  if (idea.includes(ATTACHED_ORIGINAL)) {
    const [wishes] = WISHES.exec(idea) ?? []
    return imageBrief(slide, index, brand) + (wishes ? ` Above all: ${wishes}` : '')
  }
  return withSubject(idea, slide) || imageBrief(slide, index, brand, style)
}

function numberOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

function isImageGenerator(value: unknown): boolean {
  return value === 'codex-native-imagegen' || value === 'provider-imagegen'
}

function listedHashtags(value: unknown): string[] {
  const entries = listOf(value)
  return entries
    .filter((entry) => typeof entry === 'string')
    .map((entry) => entry.trim())
    .filter(Boolean)
    .slice(0, 20)
}

function observedMusic(value: unknown): ObservedMusic | null {
  if (!isRecord(value)) return null
  const music = Object.entries({
    trackId: value.trackId ?? value.id,
    url: value.url ?? value.href,
    title: value.title ?? value.name,
  }).filter(([, entry]) => typeof entry === 'string' && entry !== '')
  return music.length > 0 ? Object.fromEntries(music) : null
}
