/*
 * Turns the details of a pending consent into its German title and button labels, and these in
 * turn into the word lists for an answer that is typed. Both come from the same strings, so
 * rewording a title or a button also changes the words that typed answers are compared with.
 */
import type { TextValues } from '../locales/translate.ts'
import type { ConsentDetails } from './chat-messages.ts'
import type { QuestionWords } from './said-answer.ts'

interface AskedQuestion {
  title: string
  values: TextValues
  yes: string
  no: string
}

/** What a question says, and what stands on its buttons: German, translated where it is shown. */
export function askedQuestion(details: ConsentDetails): AskedQuestion {
  const yes = 'Ja, übernehmen'
  const no = 'Nein, so lassen'
  switch (details.kind) {
    case 'times':
      return {
        title: 'Zeiten von „{name}“ ändern?',
        values: { name: details.name },
        yes: 'Ja, Zeiten übernehmen',
        no,
      }
    case 'storyboard':
      return { title: 'Storyboard ändern?', values: {}, yes, no }
    case 'remove-slide':
      return {
        title: 'Slide {n} entfernen?',
        values: { n: details.slide },
        yes: 'Slide entfernen',
        no: 'Nein, behalten',
      }
    case 'change':
      return { title: details.title, values: { name: details.name }, yes, no }
    case 'autopilot':
    case 'resume':
      return {
        title: 'Automatisch posten?',
        values: {},
        yes: 'Ja, automatisch posten',
        no: details.kind === 'resume' ? 'Nein, pausiert lassen' : 'Nein, erst freigeben',
      }
  }
}

/** Beside a yes. */
const BEGINS = 'schalt schalte an ein anschalten einschalten turn switch on'
/**
 * Anchored at both ends, it fits one whole word: "pausiere" matches, "pausiert" does not.
 */
const ENDS = /^(?:pausier(?:en?)?|pause|stop(?:pen)?|halt|anhalten|ausschalten|schalte?|aus|turn|switch|of)$/
const REMOVES = /^(?:entfernen?|lösch(?:en?)?|weg|raus|remove|delete)$/

const CHANGES = /^(?:ändere?|übernim|change)$/

/** With what somebody may answer who types, in the interface's language or in German. */
export function wordsOfQuestion(details: ConsentDetails, t: (german: string) => string): QuestionWords {
  const { title, values, yes, no } = askedQuestion(details)
  // Only a slide number is filled in: with n = 3 the title becomes "Slide 3 entfernen?", while
  // {name} turns into nothing, which keeps the words of a name out of `asks`.
  const bare = [title, t(title)].map((text) => text.replace(/\{\w+\}/g, String(values.n ?? '')))
  const isEnd = details.kind === 'change' && details.ends
  const begins = details.kind === 'autopilot' || details.kind === 'resume' ? BEGINS : ''
  // `beside` looks at the German title, not its translation, so the interface's language makes no
  // difference to it.
  return {
    asks: [...bare, yes, t(yes), 'damit', begins].join(' '),
    refuses: `${no} ${t(no)}`,
    beside: title.includes('ändern') ? CHANGES : undefined,
    does: isEnd ? ENDS : details.kind === 'remove-slide' ? REMOVES : undefined,
  }
}
