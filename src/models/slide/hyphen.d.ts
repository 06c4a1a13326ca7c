/**
 * Types just what the pattern loader uses of the untyped `hyphen` modules.
 */
declare module 'hyphen' {
  export default function createHyphenator(
    patterns: unknown,
    options: { html: boolean; hyphenChar: string },
  ): (word: string) => string
}

declare module 'hyphen/patterns/*.js' {
  const patterns: unknown
  export default patterns
}
