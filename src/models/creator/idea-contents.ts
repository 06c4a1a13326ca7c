import { about, type IdeaLines } from './idea-lines.ts'
import {
  askingTitle,
  isUnfinished,
  openQuestions,
  questionsFor,
  wantsAdvice,
  withQuestionMark,
} from './idea-questions.ts'
import { anything, forms, mistakes, moment, ours, scenes, story, subjects } from './idea-subjects.ts'

/** "Why I never eat alone" */
const tellsOfOneself = about('(?:warum|weshalb|wieso|was|wie).(?:ich|mir|mich)~ (?:why|what|how).i~')
/** "I stopped drinking coffee" */
const begins = /^(?:ich|als ich|i|i[’']\p{L}+|when i)\s/iu
/** "My dog turns one today", "The day my phone died", "Why I love rain", but not "My morning routine" */
const showsOwnLife =
  /^(?:(?:meine?|unsere?|my|our)\s(?!.*(?:routine|tipps?|tips?|regeln?|rules?|gewohnheit|habit|plan|top|best|lieblings|schönst|favou?rite))|(?:der tag, an dem|the day|ein tag als|a day as)\s|vorher.{0,5}nachher|before.{0,5}after|(?:warum ich\s.*\sliebe$|why i love\s))/iu
/** "What our bakery does differently" */
const tellsOfBusiness = about(
  '(?:unser|our)\\p{L}*.(?:\\p{L}+.)?(?:bäckerei|laden|café|cafe|shop|geschäft|studio|salon|praxis|restaurant|werkstatt|team|firma|produkt|angebot|kurs|bakery|store|company|product|menu|class|offer)',
)

const names = (idea: string, brand: string) =>
  brand !== '' &&
  ` ${idea.toLowerCase()} `
    .split(/[^\p{L}\p{N}]+/u)
    .join(' ')
    .includes(` ${brand.toLowerCase()} `)

const namesMistakes = about('fehler mistakes?~')

/** What the program has for an idea. */
export interface IdeaContents extends IdeaLines {
  /** The idea, or what it asks. */
  readonly title: string
}

function toldBy(idea: string, brand: string): IdeaLines | null {
  const form = forms.find(({ words }) => words.test(idea))
  if (form) return form
  if (names(idea, brand) || tellsOfBusiness.test(idea)) return ours
  if (showsOwnLife.test(idea)) return moment
  return begins.test(idea) ? story : null
}

/** `brand` is empty while the brand has no name of its own. */
export function contentsForIdea(idea: string, brand = ''): IdeaContents {
  const subject = subjects.find(({ words }) => words.test(idea))
  const told = isUnfinished(idea) ? null : toldBy(idea, brand)
  const asked = told ? null : questionsFor(idea)
  const otherwise = () => (tellsOfOneself.test(idea) ? story : wantsAdvice(idea) ? anything : openQuestions)
  const lines = told ?? asked ?? (namesMistakes.test(idea) ? mistakes : (subject ?? otherwise()))
  const shown = subject ?? scenes.find(({ words }) => words.test(idea)) ?? lines
  return {
    ...{ de: lines.de, en: lines.en, photos: shown.photos },
    title: asked ? askingTitle(idea) : withQuestionMark(idea),
    ends: lines.ends,
  }
}
