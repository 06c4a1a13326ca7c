let segmenter: Intl.Segmenter | undefined

/** The characters of a text as its reader sees them: a joined emoji is one. */
export function graphemesOf(text: string): Intl.Segments {
  // Made at its first use: loading its rules takes a noticeable part of a page's start.
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  return segmenter.segment(text)
}
