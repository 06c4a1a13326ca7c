import { deepFreeze } from '../core/deep-freeze.ts'
import type { Test } from '../core/late-pattern.ts'
import { about, type IdeaLines, type Line, photos } from './idea-lines.ts'

// Some ideas ask for what only somebody who knows could tell: facts, reasons, recipes, a list of places. Without
// an AI their slides ask the viewers instead. A line has to stand under any idea of its kind.

/** Of things; the number of a year has more digits. */
const NUMBER =
  '(?:\\d{1,2}|zwei|drei|vier|fünf|sechs|sieben|acht|neun|zehn|two|three|four|five|six|seven|eight|nine|ten)'

interface Kind extends IdeaLines {
  readonly asks: Test
}

const curious = photos('rabbit-03 rabbit-01 rabbit-05 rabbit-04 rabbit-06 rabbit-02')
const winners = photos('rules-03 goal-01 goal-02 flags-01 rules-07 rules-06')

const sendIt = {
  de: ['Wer weiß noch mehr?', 'Schick es dieser Person.'],
  en: ['Who knows even more?', 'Send it to them.'],
} satisfies Record<string, Line>

/** "I only wanted to" */
const unfinished: Kind = {
  ends: 'reply',
  asks: /(?:…|\.\.\.|,|(?<!\p{L})(?:weil|und|oder|aber|dass|wenn|obwohl|für|zum|zur|der|den|dem|eine?|einen|meine?|deine?|nur|because|and|or|but|the|an?|if|my|your|to))$/iu,
  photos: photos('late-02 late-06 late-09 late-07 late-05 late-01'),
  de: [
    ['Beende den Satz', 'Das Erste, was dir einfällt, zählt.'],
    ['Und was kam dann?', 'Erzähl ruhig die ganze Geschichte.'],
    ['Kennst du das auch?', 'Dann bist du damit nicht allein.'],
    ['An wen denkst du gerade?', 'Schick es dieser Person.'],
  ],
  en: [
    ['Finish the sentence', 'The first thing that comes to mind counts.'],
    ['And what happened next?', 'Go on, tell the whole story.'],
    ['Sounds familiar?', 'You’re not the only one.'],
    ['Who are you thinking of?', 'Send it to them.'],
  ],
}

/** "Coffee or tea?", "Guitar vs piano" */
const choice: Kind = {
  ends: 'reply',
  asks: /\s(?:(?:oder|or)\s.*\p{L}.*\?$|(?:vs\.?|versus)\s.*\p{L})/iu,
  photos: photos('flags-02 rules-03 flags-01 goal-01 rules-07 rules-06'),
  de: [
    ['Du musst dich entscheiden', '„Beides“ gilt nicht.'],
    ['Frag den Menschen neben dir', 'Aber bitte ohne Streit.'],
    ['Schon immer?', 'Du darfst deine Meinung auch ändern.'],
    ['Wer sieht das ganz anders?', 'Schick es dieser Person.'],
  ],
  en: [
    ['You have to pick one', '“Both” doesn’t count.'],
    ['Ask the person next to you', 'But no fighting, please.'],
    ['Has it always been that one?', 'You’re allowed to change your mind.'],
    ['Who would disagree?', 'Send it to them.'],
  ],
}

/** "Why do cats purr?", "How volcanoes form" */
const explanation: Kind = {
  ends: 'reply',
  asks: /^(?:warum|weshalb|wieso|wie|was|wer|wann|wo|woher|wozu|welche[rsnm]?|ist|sind|hat|haben|kann|können|macht|why|how|what|who|when|where|which|is|are|do|does|did|can|has|have)\s/iu,
  photos: curious,
  de: [
    ['Rate erst einmal', 'Nachschauen kannst du danach immer noch.'],
    ['Frag den Menschen neben dir', 'Die erste Antwort ist oft die lustigste.'],
    ['Wie sicher bist du dir?', 'Auf einer Skala von eins bis zehn.'],
    sendIt.de,
  ],
  en: [
    ['Take a guess first', 'You can still look it up afterwards.'],
    ['Ask the person next to you', 'The first answer is often the funniest.'],
    ['How sure are you?', 'On a scale from one to ten.'],
    sendIt.en,
  ],
}

/** "5 facts about octopuses" */
const facts: Kind = {
  ends: 'reply',
  asks: about(
    '\\p{L}*fakten~ fakt~ facts?~ wissenswertes wusstest did.you.know trivia geschichte.(?:der|des|von)~ history.of~',
  ),
  photos: curious,
  de: [
    ['Nenn drei Dinge', 'Ohne nachzuschauen. Du hast zehn Sekunden.'],
    ['Was davon stimmt wirklich?', 'Jetzt darfst du nachschauen.'],
    ['Was hat dich überrascht?', 'Erzähl es heute Abend jemandem.'],
    sendIt.de,
  ],
  en: [
    ['Name three things', 'Without looking. You have ten seconds.'],
    ['Which of them are true?', 'Now you may look them up.'],
    ['What surprised you?', 'Tell someone about it tonight.'],
    sendIt.en,
  ],
}

/** "Myths about coffee" */
const myths: Kind = {
  ends: 'reply',
  asks: about('mythos~ mythen~ irrtum irrtümer die.wahrheit.über~ myths?~ misconception the.truth.about~'),
  photos: curious,
  de: [
    ['Was hast du lange geglaubt?', 'Hier darfst du ehrlich sein.'],
    ['Woher hattest du es?', 'Familie, Schule oder Internet?'],
    ['Und was stimmt wirklich?', 'Schau es heute noch nach.'],
    sendIt.de,
  ],
  en: [
    ['What did you believe for years?', 'You can be honest here.'],
    ['Where did you hear it?', 'Family, school or the internet?'],
    ['And what’s really true?', 'Look it up today.'],
    sendIt.en,
  ],
}

/** "3 recipes with lentils" */
const recipes: Kind = {
  ends: 'reply',
  asks: about('\\p{L}*rezepte?~ recipes?~'),
  photos: photos('mealprep-02 plate-01 full-till-lunch-04 full-till-lunch-01 full-till-lunch-03 plate-02'),
  de: [
    ['Zehn Minuten oder drei Stunden?', 'Beides kann großartig schmecken.'],
    ['Was darf auf keinen Fall fehlen?', 'Verrat uns deine Geheimzutat.'],
    ['Von wem hast du das Rezept?', 'Ein guter Grund, mal wieder anzurufen.'],
    ['Wer darf mitessen?', 'Schick es dieser Person.'],
  ],
  en: [
    ['Ten minutes or three hours?', 'Both can taste amazing.'],
    ['What can’t be missing?', 'Tell us your secret ingredient.'],
    ['Who gave you the recipe?', 'A good reason to call them again.'],
    ['Who gets a plate?', 'Send it to them.'],
  ],
}

const BEST =
  '(?:besten|schönsten|liebsten|lieblings\\p{L}+|best|most\\s\\p{L}+|favou?rite)(?!\\p{L}|\\s(?:freund|friend))'
/** "10 minutes of yoga" lists nothing. */
const UNIT =
  '(?:sekunden?|minuten?|stunden?|tagen?|tage|wochen?|monaten?|monate|jahren?|jahre|uhr|euro|prozent|km|kg|seconds?|minutes?|hours?|days?|weeks?|months?|years?|dollars?|percent|miles?|pounds?)(?!\\p{L})'

/** "The best places in Glasgow", "10 films for cold evenings" */
const favorites: Kind = {
  ends: 'reply',
  asks: new RegExp(
    `^(?:(?:die|meine|deine|unsere|the|my|your|our)\\s+)?(?:top\\s+)?(?:(?:${NUMBER}\\s+)?${BEST}|${NUMBER}\\s(?!${UNIT})\\p{L})`,
    'iu',
  ),
  photos: winners,
  de: [
    ['Was ist dein Platz eins?', 'Nicht zu lange nachdenken.'],
    ['Was fehlt auf fast jeder Liste?', 'Das, worüber kaum jemand spricht.'],
    ['Wem würdest du es empfehlen?', 'Schick es dieser Person.'],
    ['Und wer hat es dir gezeigt?', 'Zeit für ein kleines Danke.'],
  ],
  en: [
    ['What’s your number one?', 'Don’t think too long.'],
    ['What do most lists miss?', 'The one hardly anyone talks about.'],
    ['Who would you recommend it to?', 'Send it to them.'],
    ['And who showed it to you?', 'Time for a little thank-you.'],
  ],
}

/** "When you can’t get up on Mondays", "5 signs you need a break" */
const familiar: Kind = {
  ends: 'reply',
  asks: new RegExp(
    `^(?:(?:pov:?\\s.*|wenn du|when you|that moment when|der moment,? wenn)(?!\\p{L})|(?:${NUMBER}\\s+)?(?:an)?(?:zeichen|signs)\\s)`,
    'iu',
  ),
  photos: photos('late-09 late-02 late-06 late-07 late-05 late-01'),
  de: [
    ['Kennst du das auch?', 'Dann bist du damit nicht allein.'],
    ['Wann war es bei dir zuletzt so?', 'Hier darfst du ehrlich sein.'],
    ['An wen denkst du gerade?', 'Schick es dieser Person.'],
    ['Und was hilft dir dann?', 'Andere freuen sich über deinen Tipp.'],
  ],
  en: [
    ['Sounds familiar?', 'You’re not the only one.'],
    ['When did it last happen to you?', 'You can be honest here.'],
    ['Who are you thinking of?', 'Send it to them.'],
    ['And what helps you then?', 'Others will be glad to know.'],
  ],
}

/** For whatever else nothing is known about. */
export const openQuestions: IdeaLines = {
  ends: 'reply',
  photos: photos('late-12 late-06 late-04 late-11 late-08 late-01'),
  de: [
    ['Was fällt dir zuerst dazu ein?', 'Ein Wort genügt.'],
    ['Was würdest du gern fragen?', 'Hier ist jede Frage willkommen.'],
    ['Wem möchtest du davon erzählen?', 'Schreib dieser Person noch heute.'],
    ['Was möchtest du dir merken?', 'Ein Satz für später reicht.'],
  ],
  en: [
    ['What comes to mind first?', 'One word is enough.'],
    ['What would you like to ask?', 'Every question is welcome here.'],
    ['Who would you tell about it?', 'Text them today.'],
    ['What will you remember?', 'Keep one sentence for later.'],
  ],
}

deepFreeze([unfinished, choice, explanation, facts, myths, recipes, favorites, familiar, openQuestions])

/** "How do I fall asleep?", "Why you should stretch": advice helps there. */
const asksForAdvice =
  /^(?:wie|how|was|what|warum|why|womit|wann|when|wo|where)\s(?:(?:\p{L}+\s){0,2}(?:ich|du|man|wir|i|you|we|to|tun|hilft|helps)(?!\p{L}))/iu
/** "5 tips for beekeeping" */
const listsAdvice =
  /^(?:\p{L}+\s+)?(?:\p{L}+\s+|\d{1,2}\s+)(?:\p{L}+\s+){0,2}(?:tipps?|tricks?|hacks?|wege|fehler|regeln|schritte|gewohnheiten|tips?|ways|mistakes|rules|steps|habits)(?!\p{L})/iu
export const wantsAdvice = (idea: string): boolean => asksForAdvice.test(idea) || listsAdvice.test(idea)
/** "Where to find the best coffee in Vienna" */
const asksWhere = /^(?:wo|where)\s.*(?<!\p{L})(?:beste|schönste|best|nicest)/iu
/** "What makes you happy?" */
const asksTheViewer = /^(?:was|welche[rsn]?|what|which).*(?<!\p{L})(?:dich|dir|dein\p{L}*|your?)(?!\p{L})/iu

const reasons = new RegExp(`^(?:${NUMBER}\\s+)?(?:gründe|reasons),?\\s+(?=warum|weshalb|wieso|why)`, 'iu')
const counted = new RegExp(
  `^((?:die|meine|deine|unsere|the|my|your|our)\\s+)?(?:top\\s+)?${NUMBER}\\s+`,
  'iu',
)

const withoutCount = (idea: string) => idea.replace(reasons, '').replace(counted, '$1')

export const isUnfinished = (idea: string): boolean => unfinished.asks.test(idea)

/** What an idea asks its viewers, if there is nothing to tell them without knowing more. */
export function questionsFor(wholeIdea: string): IdeaLines | null {
  const idea = wholeIdea.replace(reasons, '')
  if (unfinished.asks.test(idea)) return unfinished
  if (familiar.asks.test(idea)) return familiar
  if (choice.asks.test(idea)) return choice
  if (asksTheViewer.test(idea) || asksWhere.test(idea)) return favorites
  if (wantsAdvice(idea)) return null
  if (explanation.asks.test(idea)) return explanation
  return [facts, myths, recipes, favorites].find(({ asks }) => asks.test(idea)) ?? null
}

type Rewording = readonly [from: RegExp, to: string]

// What follows "über", "about", "mit" or "warum" stays as it was written, and so does its grammar.
const rewordings: readonly Rewording[] = [
  [/^(?:\p{L}+ )?fakten über ([^,?]+).*$/iu, 'Was weißt du über $1?'],
  [/^(?:\p{L}+ )?facts about ([^,?]+).*$/iu, 'What do you know about $1?'],
  [/^rezepte? ((?:mit|ohne|für|aus) [^?]+)$/iu, 'Dein bestes Rezept $1?'],
  [/^recipes? ((?:with|without|for|from) [^?]+)$/iu, 'Your best recipe $1?'],
  // "Why juggling makes you happy", "Why good bread takes time", but not "Why do cats purr"
  [
    /^((?:warum|weshalb|wieso|wie|was|wer|woher) (?:der|die|das|den|dem|eine?|unsere?|\p{Lu}\p{L}*|\p{Ll}+e[rs](?= \p{Lu})) [^?]+)$/u,
    'Weißt du, $1?',
  ],
  [
    /^((?:why|how|what|who|where|when) (?!(?:do|does|did|is|are|was|were|can|could|will|would|should|has|have|many|much|long|old|far|big|fast) )[^?]+)$/u,
    'Do you know $1?',
  ],
  [/^((?:warum|weshalb|wieso|wie|was|wer|woher|wann|wo|why|how|what|who|where|when) [^?]+)$/u, '$1?'],
  [/^my (?=.)/iu, 'your '],
  [/^meine (?=.)/iu, 'deine '],
]

/** "How can I fall asleep faster" */
const lacksItsMark =
  /^(?:(?:wie|was|wann|wo|warum|womit) \p{Ll}+ (?:ich|wir|du|man)|(?:how|what|when|where|why) (?:can|could|do|does|did|is|are|should)) [^?]+$/u

export const withQuestionMark = (idea: string): string =>
  lacksItsMark.test(idea.charAt(0).toLowerCase() + idea.slice(1)) ? `${idea}?` : idea

/** The idea as a title that promises none of what only its viewers know. */
export function askingTitle(idea: string): string {
  if (unfinished.asks.test(idea)) return `${idea.replace(/(?:…|\.\.\.|,)$/, '')}…`
  const line = withoutCount(idea)
  if (familiar.asks.test(idea)) return line
  const first = line.charAt(0).toLowerCase() + line.slice(1)
  const rewording = rewordings.find(([from]) => from.test(first))
  return rewording ? first.replace(...rewording) : line
}
