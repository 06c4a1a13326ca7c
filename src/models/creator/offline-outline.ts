import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { textForm } from '../core/text.ts'
import { GENERATED_TEXT_BUDGET, shortenToWords } from '../slide/text-budget.ts'
import { isPlaceholderBrandName } from '../workspace/workspaces.ts'
import { linesForIdea, type SubjectLines } from './idea-subjects.ts'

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

const mistakes: SubjectLines = {
  de: [
    ['Zu viel auf einmal', 'Nimm dir eine Sache vor, nicht fünf.'],
    ['„Irgendwann“ steht nicht im Kalender', 'Such dir jetzt einen Tag aus.'],
    ['Sich mit anderen vergleichen', 'Du siehst nur ihre guten Tage.'],
    ['Nach einem Fehler aufhören', 'Morgen geht es einfach weiter.'],
  ],
  en: [
    ['Too much at once', 'Pick one thing, not five.'],
    ['“Someday” isn’t on the calendar', 'Choose a day right now.'],
    ['Comparing yourself', 'You only see their good days.'],
    ['Quitting after one slip', 'Tomorrow you simply go on.'],
  ],
}

const namesMistakes = /fehler|mistake/i

/** "5 tips for better sleep" counts what follows; "10 minutes of yoga" doesn't. */
const countedThings =
  /^(\d{1,2}|zwei|drei|vier|fünf|sechs|sieben|acht|neun|zehn|two|three|four|five|six|seven|eight|nine|ten)(?=(?:\s+\p{L}+)?\s+(?:tipps?|tricks?|ideen|dinge|fehler|wege|gründe|regeln|schritte|gewohnheiten|tips?|ideas|things|mistakes|ways|reasons|rules|steps|habits|hacks?)(?!\p{L}))/iu

/** The idea as a title that can be read at a glance and promises no more than there is. */
function coverTitle(idea: string, points: number, language: Language): string {
  const line = idea.replace(/\s+/g, ' ').replace(/(?<!\.)\.$/, '')
  const kept = points > 1 ? line.replace(countedThings, String(points)) : line
  const title = shortenToWords(kept, GENERATED_TEXT_BUDGET.hookWords, { language })
  return title.charAt(0).toLocaleUpperCase() + title.slice(1)
}

const save = {
  de: {
    title: 'Speicher dir das für später',
    more: 'Mehr davon gibt es bei',
    share: 'Und schick es jemandem, dem es hilft.',
  },
  en: {
    title: 'Save this for later',
    more: 'More like this from',
    share: 'And send it to someone who needs it.',
  },
}

function lastSlide(language: Language, format: unknown, brand: string, benefit: string): OutlineSlide {
  const { title, more, share } = save[language]
  if (!brand) return { title, body: share }
  // A product's slideshow ends with its name.
  return format === 'App-Promo'
    ? { title: brand, body: shortenToWords(benefit, GENERATED_TEXT_BUDGET.prompt.bodyWords, { language }) }
    : { title, body: `${more} ${brand}.` }
}

/** Up to six slides on an idea, for those who work without an AI. */
export function outlineOf({
  topic,
  brand,
  benefit,
  format,
  language = 'de',
  slideCount,
}: OutlineInput): OutlineSlide[] {
  const idea = clipText(textForm(topic).trim(), 150)
  if (!idea) throw new AppError('Bitte ein Thema eingeben.')
  const spoken = language === 'de' ? 'de' : 'en'
  const lines = (format === 'Fehler & Lösung' || namesMistakes.test(idea) ? mistakes : linesForIdea(idea))[
    spoken
  ]
  const most = lines.length + 2
  if (slideCount > most) throw new AppError(`Ohne KI sind höchstens ${most} Vorlagen-Slides verfügbar.`)
  const points = lines.slice(0, slideCount - 2)
  const named = textForm(brand).trim()
  return [
    {
      title: coverTitle(idea, points.length, spoken),
      // A checklist is seen at once.
      body: format === 'Checkliste' ? points.map(([point]) => `– ${point}`).join('\n') : '',
    },
    ...points.map(([title, body], index) => ({
      title: format === 'Tipp-Liste' ? `${index + 1}. ${title}` : title,
      body,
    })),
    lastSlide(
      spoken,
      format,
      isPlaceholderBrandName(named) ? '' : named,
      clipText(textForm(benefit).trim(), 250),
    ),
  ]
}
