import type { Slide } from '../slide/slide-types.ts'

/** The picture of the captured post that a slide stands for. */
export function sourceFileForSlide<File extends { index?: unknown }>(
  slide: Pick<Slide, 'sourceIndex' | 'sourceSlide'> | null | undefined,
  source: { files?: readonly File[] | null } | null | undefined,
): File | null {
  if (!slide || !Array.isArray(source?.files)) return null
  const number = slide.sourceSlide ?? null
  const position = slide.sourceIndex ?? (number === null ? null : number - 1)
  if (position === null || !Number.isInteger(position) || position < 0) return null
  if (number !== null && number !== position + 1) return null
  return source.files.find((file: File) => file?.index === position + 1) ?? null
}
