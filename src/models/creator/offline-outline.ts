import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { textForm } from '../core/text.ts'
import { isPlaceholderBrandName } from '../workspace/workspaces.ts'

interface OutlineInput {
  topic: unknown
  brand?: unknown
  benefit?: unknown
  format?: unknown
  language?: unknown
}

interface OutlineSlide {
  title: string
  body: string
}

interface Words {
  topic: string
  brand: string
  benefit: string
}

type Cards = (words: Words) => [title: string, body: string][]

const defaults = {
  de: { brand: 'Deine Marke', benefit: 'Klein anfangen. Bewusst dranbleiben.' },
  en: { brand: 'your brand', benefit: 'Start small. Stay with it.' },
}

/** "Your guide to" goes with "slow mornings", but not with "How I start without my phone". */
const standsAlone = (topic: string) => topic.split(/\s+/).length > 3

const guide: Record<'de' | 'en', Cards> = {
  de: ({ topic, brand, benefit }) => [
    [standsAlone(topic) ? topic : `Dein Einstieg in ${topic}`, 'Ein einfacher Anfang. Schritt für Schritt.'],
    ['01 / Finde dein Warum', 'Was möchtest du verändern? Halte einen Wunsch fest.'],
    ['02 / Starte klein', 'Wähle eine Handlung, die in deinen Alltag passt.'],
    ['03 / Schaffe Raum', 'Nimm dir einen Moment ohne Ablenkungen.'],
    ['04 / Mach es zu deinem', benefit],
    ['Dein nächster Schritt', `Speichere diesen Guide und entdecke ${brand}.`],
  ],
  en: ({ topic, brand, benefit }) => [
    [standsAlone(topic) ? topic : `Your guide to ${topic}`, 'A simple place to start.'],
    ['01 / Find your why', 'What would you like to change? Write down one thing.'],
    ['02 / Start small', 'Choose one action that fits into your day.'],
    ['03 / Make room', 'Choose a moment without distractions.'],
    ['04 / Make it yours', benefit],
    ['Your next step', `Save this guide and explore ${brand}.`],
  ],
}

const mistakes: Record<'de' | 'en', Cards> = {
  de: ({ topic, brand, benefit }) => [
    [`${topic}: Es geht auch anders`, 'Drei Gewohnheiten, die du hinterfragen kannst.'],
    ['01 / Zu viel auf einmal', 'Wähle einen kleinen Schritt, den du wiederholen kannst.'],
    ['02 / Ohne klaren Plan', 'Lege einen Zeitpunkt fest und mache den nächsten Schritt konkret.'],
    ['03 / Ständig vergleichen', 'Achte darauf, was für dich funktioniert.'],
    ['Finde deinen eigenen Weg', benefit],
    ['Für später speichern', `Entdecke mehr mit ${brand}.`],
  ],
  en: ({ topic, brand, benefit }) => [
    [`${topic}: a better way`, 'Three habits worth rethinking.'],
    ['01 / Too much at once', 'Choose one small step you can repeat.'],
    ['02 / No clear plan', 'Pick a time and make the next step concrete.'],
    ['03 / Comparing yourself', 'Pay attention to what works for you.'],
    ['Make it your own', benefit],
    ['Save this for later', `Explore more with ${brand}.`],
  ],
}

/** "Three soups for cold days" promises things, one a slide. */
const promisesList = {
  de: /^(\d{1,2}|zwei|drei|vier|fünf|sechs|sieben|acht|neun|zehn)\s/i,
  en: /^(\d{1,2}|two|three|four|five|six|seven|eight|nine|ten)\s/i,
}

const list: Record<'de' | 'en', Cards> = {
  de: ({ topic, brand, benefit }) => [
    [topic, 'Such dir deinen Favoriten aus.'],
    ['01 / Das Einfachste zuerst', 'Was ist es, und was macht es gut?'],
    ['02 / Die Überraschung', 'Etwas, das kaum jemand kennt.'],
    ['03 / Der Favorit', 'Das würdest du selbst wählen. Sag auch, warum.'],
    ['Und noch ein Tipp', benefit],
    ['Für später speichern', `Entdecke mehr mit ${brand}.`],
  ],
  en: ({ topic, brand, benefit }) => [
    [topic, 'Pick your favorite.'],
    ['01 / The easy one', 'What is it, and what makes it good?'],
    ['02 / The surprise', 'One that hardly anyone knows.'],
    ['03 / The favorite', 'The one you would choose yourself. Say why.'],
    ['One more tip', benefit],
    ['Save this for later', `Explore more with ${brand}.`],
  ],
}

/** Six slides to fill in by hand, for those who work without an AI. */
export function outline({ topic, brand, benefit, format, language = 'de' }: OutlineInput): OutlineSlide[] {
  const subject = clipText(textForm(topic).trim(), 150)
  if (!subject) throw new AppError('Bitte ein Thema eingeben.')
  const spoken = language === 'de' ? 'de' : 'en'
  const named = textForm(brand)
  const shape = format === 'Fehler & Lösung' ? mistakes : promisesList[spoken].test(subject) ? list : guide
  const cards = shape[spoken]({
    topic: subject,
    brand: isPlaceholderBrandName(named) ? defaults[spoken].brand : named,
    benefit: clipText(textForm(benefit), 250) || defaults[spoken].benefit,
  })
  return cards.map(([title, body]) => ({ title, body }))
}

/** As many of them as asked for, always with the first and the last one. */
export function outlineOf(input: OutlineInput & { slideCount: number }): OutlineSlide[] {
  const cards = outline(input)
  if (input.slideCount > cards.length) {
    throw new AppError(`Ohne KI sind höchstens ${cards.length} Vorlagen-Slides verfügbar.`)
  }
  return [...cards.slice(0, input.slideCount - 1), ...cards.slice(-1)]
}
