import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { endSentence } from '../core/sentence-ends.ts'
import { textForm } from '../core/text.ts'
import {
  countWords,
  GENERATED_TEXT_BUDGET,
  READABLE_HOOK_WORDS,
  READABLE_SLIDE_WORDS,
  shortenToWords,
} from '../slide/text-budget.ts'
import { publicBenefit } from '../workspace/brand-benefit.ts'
import { isPlaceholderBrandName } from '../workspace/workspaces.ts'
import { contentsForIdea } from './idea-contents.ts'
import { languageOfIdea } from './idea-language.ts'
import type { Line, SubjectLines } from './idea-lines.ts'
import { mistakes } from './idea-subjects.ts'

interface OutlineInput {
  topic: unknown
  brand?: unknown
  benefit?: unknown
  format?: unknown
  language?: unknown
  slideCount: number
}

interface OutlineSlide {
  title: string
  body: string
}

type Language = keyof SubjectLines

/** What a pasted list puts before each idea. "2. Advent" is German for the second one. */
const LIST_MARKS: Readonly<Record<Language, RegExp>> = {
  de: /^(?:[•·▪◦●*–-]|#+|\d{1,3}(?:\)|\.(?=\s+(?:\*\*)?\d)))\s+/,
  en: /^(?:[•·▪◦●*–-]|#+|\d{1,3}[.)])\s+/,
}

/** "5 tips for better sleep" counts what follows; "10 minutes of yoga" doesn't. */
const countedThings =
  /^(\d{1,2}|zwei|drei|vier|fünf|sechs|sieben|acht|neun|zehn|two|three|four|five|six|seven|eight|nine|ten)(?=(?:\s+\p{L}+)?\s+(?:tipps?|tricks?|ideen|dinge|fehler|wege|gründe|regeln|schritte|gewohnheiten|tips?|ideas|things|mistakes|ways|reasons|rules|steps|habits|hacks?)(?!\p{L}))/iu

/** The idea as a title that promises no more than there is. A whole sentence may be longer, where there is room. */
function coverTitle(idea: string, points: number, language: Language, hasRoom: boolean): string {
  // "Open until 3 p.m." keeps its point.
  const line = idea.replace(/\s+/g, ' ').replace(/(?<!\.|\.\p{L})\.$/u, '')
  const kept = points > 1 ? line.replace(countedThings, String(points)) : line
  // A note has a header, too.
  const limits = hasRoom ? [READABLE_HOOK_WORDS, READABLE_SLIDE_WORDS - 1] : [READABLE_HOOK_WORDS]
  const titles = limits.map((words) => shortenToWords(kept, words, { language }))
  const isWhole = (title: string) => title === kept || (/[.!?]$/.test(title) && kept.startsWith(title))
  const title = titles.find(isWhole) ?? titles[0]!
  // "iPhone" stays as it is.
  return title.replace(/^\p{Ll}(?!\p{Lu})/u, (letter) => letter.toLocaleUpperCase())
}

const save = {
  de: {
    title: 'Speicher dir das für später',
    more: 'Mehr davon gibt es bei',
    share: 'Und schick es jemandem, dem es hilft.',
    find: 'Mehr davon findest du bei uns.',
  },
  en: {
    title: 'Save this for later',
    more: 'More like this from',
    share: 'And send it to someone who needs it.',
    find: 'Find more like this with us.',
  },
}

const replyIn = {
  de: ['Jetzt bist du dran', 'Schreib es in die Kommentare.', 'ist gespannt.'],
  en: ['Your turn', 'Tell us in the comments.', 'is all ears.'],
} as const
const visitIn = {
  de: ['Bis bald', 'bei', 'Wir freuen uns auf dich.'],
  en: ['See you soon', 'at', 'We can’t wait to meet you.'],
} as const

/** The first page of a note has no photo to keep its title company. */
const leads = {
  reply: { de: 'Lies weiter, dann bist du dran.', en: 'Read on, then it’s your turn.' },
  visit: { de: 'Wir haben etwas zu erzählen.', en: 'We have something to tell you.' },
}

const endings = {
  reply(language: Language, brand: string): OutlineSlide {
    const [title, body, listens] = replyIn[language]
    return { title, body: brand ? `${body} ${brand} ${listens}` : body }
  },
  visit(language: Language, brand: string): OutlineSlide {
    const [title, at, body] = visitIn[language]
    return { title: brand ? `${title} ${at} ${brand}` : title, body }
  },
}

function lastSlide(language: Language, format: unknown, brand: string, benefit: string): OutlineSlide {
  const { title, more, share, find } = save[language]
  if (!brand) return { title, body: share }
  // A product's slideshow ends with its name.
  return format === 'App-Promo'
    ? {
        title: brand,
        body: shortenToWords(benefit || find, GENERATED_TEXT_BUDGET.prompt.bodyWords, { language }),
      }
    : { title, body: endSentence(`${more} ${brand}`) }
}

/** As many points as can be read beside the title and the header of a note. */
function checklist(title: string, points: readonly Line[]): string {
  const list = points.map(([point]) => `– ${point}`).join('\n')
  return countWords(`${title}\n${list}`) >= READABLE_SLIDE_WORDS
    ? checklist(title, points.slice(0, -1))
    : list
}

interface Outline {
  slides: OutlineSlide[]
  /** The idea's own language. */
  language: Language
  /** Names of starter photos, the cover's first. */
  photos: readonly string[]
}

/** Up to six slides on an idea, for those who work without an AI. */
export function outlineOf({
  topic,
  brand,
  benefit,
  format,
  language: wanted = 'de',
  slideCount,
}: OutlineInput): Outline {
  const given = textForm(topic).trim()
  if (!given) throw new AppError('Bitte ein Thema eingeben.')
  const language = languageOfIdea(clipText(given, 150), wanted === 'de' ? 'de' : 'en')
  // Below it follow the points of a pasted list, or how the idea is meant.
  const [firstLine = '', next = ''] = given.split(/\s*\n\s*/)
  // "Idee:" only says what comes.
  const isHeading = /^(?:\S+\s+){0,2}\S+:$/.test(firstLine) && !/^(?:[•·▪◦●*–-]|\d+[.)])\s/.test(next)
  const line = (isHeading ? `${firstLine} ${next}` : firstLine)
    .replace(LIST_MARKS[language], '')
    .replace(/\*\*(.+?)\*\*/g, '$1')
  const idea = clipText(line, 150)
  const named = textForm(brand).trim()
  const ownName = isPlaceholderBrandName(named) ? '' : named
  const contents = contentsForIdea(idea, ownName)
  const { ends, photos } = contents
  const lines = (format === 'Fehler & Lösung' && !ends ? mistakes : contents)[language]
  const most = lines.length + 2
  if (slideCount > most) throw new AppError(`Ohne KI sind höchstens ${most} Vorlagen-Slides verfügbar.`)
  const points = lines.slice(0, slideCount - 2)
  // A checklist is seen at once.
  const isChecklist = format === 'Checkliste'
  // What was clipped may end in mid-word.
  const title = coverTitle(contents.title, points.length, language, !isChecklist && idea === line)
  const cover = {
    title,
    body: isChecklist ? (ends ? leads[ends][language] : checklist(title, points)) : '',
  }
  const middle = points.map(([title, body], index) => ({
    title: format === 'Tipp-Liste' && !ends ? `${index + 1}. ${title}` : title,
    body,
  }))
  const last = ends
    ? endings[ends](language, ownName)
    : lastSlide(language, format, ownName, clipText(publicBenefit(textForm(benefit)), 250))
  return { slides: [cover, ...middle, last], language, photos }
}
