import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { type JsonRecord, recordsOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { sourceFileForSlide } from '../../models/editor/source-file.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

export interface ImageChoice {
  url: string
  /** German for the first two kinds, a file's own name for the brand's pictures. */
  label: string
}

export interface SourceFile {
  /** One-based. */
  index: number
  url: string
}

/** The pictures of the post that the slideshow was made from. */
export function sourceFiles(source: JsonRecord | null): SourceFile[] {
  return recordsOf(source?.files).filter(
    (file): file is JsonRecord & SourceFile => typeof file.url === 'string' && typeof file.index === 'number',
  )
}

/** The slide for somebody who may not use the original pictures. */
export function withoutOriginal(slide: Slide, files: readonly SourceFile[]): Slide {
  return files.some(({ url }) => url === slide.image) ? { ...slide, image: '' } : slide
}

/** What a slide can show, its current picture first. */
export function imageChoices(
  slide: Slide,
  { source, vault }: Pick<StudioEditorProps, 'source' | 'vault'>,
): ImageChoice[] {
  const { image } = slide
  const own = vaultImages(vault)
  const original = sourceFileForSlide(slide, { files: sourceFiles(source) })?.url
  const choices = [
    ...(image && image === original ? [{ url: image, label: 'Originalbild (Rechte bestätigt)' }] : []),
    ...(image && image !== original && !own.some(({ url }) => url === image)
      ? [{ url: image, label: 'Aktuelles eigenes Bild' }]
      : []),
    ...own,
  ]
  return [...choices.filter(({ url }) => url === image), ...choices.filter(({ url }) => url !== image)]
}

/** The newest first: what was uploaded lately is what one looks for. */
export function vaultImages(vault: readonly JsonRecord[]): ImageChoice[] {
  // A voice of the brand lies there, too.
  const pictures = vault.filter(({ mime }) => !textForm(mime).startsWith('audio/'))
  const newestFirst = pictures.sort((one, other) =>
    textForm(other.createdAt).localeCompare(textForm(one.createdAt)),
  )
  return newestFirst.flatMap(({ url, name }) =>
    typeof url === 'string' && url ? [{ url, label: typeof name === 'string' ? name : '' }] : [],
  )
}
