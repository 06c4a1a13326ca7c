import type { SubjectLines } from './idea-lines.ts'

type Language = keyof SubjectLines

// Only words that the other language doesn't have.
const frequent: Readonly<Record<Language, ReadonlySet<string>>> = {
  de: new Set(
    'der die das den dem des und oder ist sind nicht mit ich du wir ein eine einen für zu zum zur wie auch warum wer wo wann von vom über im bei beim mein meine dein deine unser unsere ohne gegen nach nur mehr als auf aus wenn'.split(
      ' ',
    ),
  ),
  en: new Set(
    'the and or is are not with i you we for to how why who where when what this that of it its from about my your our without against only more than a an at do does if on be by'.split(
      ' ',
    ),
  ),
}

/** English that looks like German articles: "Bakeries in Des Moines", "ALS awareness", "Die-cut stickers". */
const LOOKS_GERMAN = /(?<!\p{L})(?:Des(?= (?:Moines|Plaines))|ALS(?!\p{L})|[Dd]ie(?=-cut))/gu

/** The language that an idea is written in; few words may leave it open. */
export function languageOfIdea(idea: string, otherwise: Language): Language {
  const words =
    idea
      .replace(LOOKS_GERMAN, '')
      .toLowerCase()
      .match(/[\p{L}’']+/gu) ?? []
  const count = (language: Language) => words.filter((word) => frequent[language].has(word)).length
  const german = count('de') + (/[äöüß]/i.test(idea) ? 1 : 0)
  const english = count('en')
  if (german === english) return otherwise
  return german > english ? 'de' : 'en'
}
