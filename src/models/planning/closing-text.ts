// What an automation says on its last slide.

/** Elsewhere the brand's name stands alone: it reads well in every language. */
export const moreIn = (language: string) => ({ de: 'Mehr in ', en: 'More in ' })[language] ?? ''

/** What a new automation ends its posts with, after their language was changed. What its owner wrote stays. */
export const closingIn = (language: string, text: string): string =>
  text.replace(/^(?:Mehr|More) in (?=\p{Lu})/u, moreIn(language))
