/** The words of a question, in every language that its person may repeat them in. */
export interface QuestionWords {
  /** What it asks, and its button for a yes: whoever agrees may repeat them. */
  asks: string
  /** The button for a no. */
  refuses: string
  /** Other words for what it asks: they say nothing without a yes. */
  beside?: RegExp
  /** What it would do, as people call it themselves: saying so agrees by itself. */
  does?: RegExp
}

// Below a question, only words that can mean nothing else answer it. With a single word more, such as "but", "later" or
// another slide's number, the assistant is asked what was meant, and nothing is done until then.

const PHRASES =
  /\b(?:auf jeden(?: fall)?|in ordnung|of course|go ahead|go for it|do it|sounds good|sure thing|ist ok(?:ay)?|ja,? ist gut|mach['’]?s(?!.*gut))\b/g
const AGREES = /^(?:ja|jo|joa|jau|yo|j[aeou]p|jawoh?l|klaro?|natürlich|gerne?|y|ya|yes|yep|yup|yeah?|sure)$/
/** With thanks or praise, these may be for what was said before. */
const ACCEPTS =
  /^(?:k|ok|oki|okey?|okay|passt|genau|sicher|einverstanden|meinetwegen|unbedingt|mache?n?|tu|fine|absolutely|👍)$/
/** "Passt doch so" wants it left as it is. */
const LEAVES = /\b(?:passt|ok(?:ay)?) (?:doch|so)\b(?! mach)/i
const THANKS = /^(?:danke?|thanks?|thx|super|perfe[ck]t|prima|great)$/
const REFUSES = /^(?:n[eö]|nein|no|nope|nah|nicht|not|dont|las|👎)$/
const STOPS = /^(?:stop|halt|abbrechen|cancel)$/
/** "Dann halt so" wants it done. */
const GIVES_IN = /\bdann halt\b/i
const BESIDE =
  /^(?:bitte|please|pl[sz]|mal?|los|go|ruhig|doch|sehr|so|dan|gut|das|es|sie|die|wir|jetzt|sofort|it|that|you|do)$/
/** Whoever agrees to all that is asked agrees to this one. After a no, it may ask for more. */
const ALL = /^(?:alle|beide|al|both)$/

/** "Passt das so", from people who write without question marks. "Die passt" wants it left as it is. */
const ASKS =
  /\?|\b(?:passt (?:das|es|sie|die)|(?:sie|die) (?:passt|ist|posten)|machen die|you sure|(?:do|so) you)\b/i

/** Their last letter once: "Jaaa", "nee" and "stopp" are "ja", "ne" and "stop". */
const wordsOf = (text: string) =>
  (
    text
      .toLowerCase()
      .replaceAll(/['’]/g, '')
      .match(/[\p{L}\p{N}]+|[👍👎]/gu) ?? []
  ).map((word) => word.replace(/(\p{L})\1+$/u, '$1'))

/**
 * What somebody answers who types below a question instead of pressing a button; null where that isn't clear. Mere
 * thanks answer nothing.
 */
export function saidAnswer(said: string, question?: QuestionWords): 'yes' | 'no' | 'stop' | 'thanks' | null {
  if (ASKS.test(said)) return null
  const words = wordsOf(said.toLowerCase().replaceAll(PHRASES, 'ok').replace('na klar', 'klar'))
  const has = (kind: RegExp | undefined) => words.some((word) => kind?.test(word))
  const isAll = (kinds: readonly (RegExp | undefined)[], repeated = '') => {
    const known = wordsOf(repeated)
    return words.every((word) => known.includes(word) || kinds.some((kind) => kind?.test(word)))
  }
  const does = question?.does
  const isDone = words.some((word) => does?.test(word) && !STOPS.test(word))
  const agrees = has(AGREES) || isDone || (has(ACCEPTS) && !has(THANKS) && !LEAVES.test(said))
  if (agrees && isAll([AGREES, ACCEPTS, THANKS, BESIDE, ALL, question?.beside, does], question?.asks))
    return 'yes'
  if (has(REFUSES) && isAll([REFUSES, THANKS, BESIDE], `lieber one ${question?.refuses}`)) return 'no'
  // Where something would end, "stop" may mean that or the assistant.
  if (has(STOPS) && isAll([STOPS, BESIDE]) && !GIVES_IN.test(said)) return has(does) ? null : 'stop'
  return has(THANKS) && isAll([THANKS, ACCEPTS, BESIDE]) ? 'thanks' : null
}

/** What comes before it, as in "ach nein" and "bitte stopp". */
const SIGHS = /^(?:(?:ach|oh|äh|hm+|hey|ups|oops|sorry|bitte|please|ok(?:ay)?|ja|yes)[\s,.!…]+)+/i
/** "Actually, great" and "vergiss das Logo nicht" want the rest, too. */
const GOES_ON =
  /^(?:actually,? (?:(?:can|could) you also|also|great|good|nice|perfect)|vergiss [^,.]+ nicht|nicht [^,.]+ vergessen)(?![\wäöüß])/i
const OBJECTS =
  /^(?:stopp?|halt|abbrechen|cancel|hör auf|aufhören|warte?|wait|moment|hold on|hang on|nein|nee?|nö|no(?! problem| worries| rush| hurry)|not th(?:at|e)|actually|i meant?|ich mein(?:t?e)?|(?:doch )?lieber|doch nicht|(?:nicht|lass) (?:die|das|den|mal|es)|vergiss (?:es|das)|forget (?:it|that)|never ?mind)(?![\wäöüß])/i

/** Whether somebody wants something else than what is being done, or nothing of it. */
export function objects(said: string): boolean {
  const answer = saidAnswer(said)
  if (answer === 'no' || answer === 'stop') return true
  const words = said.replace(SIGHS, '')
  return OBJECTS.test(words) && !GOES_ON.test(words)
}

const AGAIN =
  /\b(?:nochmals?|noch (?:mal|ein\w*|'?ne?|so)|wieder|erneut|ander(?:e[nrs]?|s)|again|another|more)\b/i
/** "Noch kürzer", and not "noch der Titel" or "noch Bilder". */
const STILL_MORE = /\b(?:[Nn]och|[Ee]ven) (?:etwas |viel )?(?!immer|unser|unter)[a-zäöüß]{3,}er\b/
const NOT_AGAIN =
  /\b(?:danke|thanks?|(?:no|not|nicht|keine?n?) (?:noch|wieder|erneut|ander|again|another|more))/i

/** "Nochmal bitte", "noch kürzer" and "another one" ask for what was done before. "Danke, noch einen schönen Tag" doesn't. */
export const asksAgain = (said: string): boolean =>
  (AGAIN.test(said) || STILL_MORE.test(said)) && !NOT_AGAIN.test(said)
