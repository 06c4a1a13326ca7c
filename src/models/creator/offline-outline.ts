import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { textForm } from '../core/text.ts'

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

/** Six slides to fill in by hand, for those who work without an AI. */
export function outline({ topic, brand, benefit, format, language = 'de' }: OutlineInput): OutlineSlide[] {
  const subject = clipText(textForm(topic).trim(), 150)
  if (!subject) throw new AppError('Bitte ein Thema eingeben.')
  const spoken = language === 'de' ? 'de' : 'en'
  const named = textForm(brand)
  const cards = (format === 'Fehler & Lösung' ? mistakes : guide)[spoken]({
    topic: subject,
    brand: named && named !== defaults.de.brand ? named : defaults[spoken].brand,
    benefit: clipText(textForm(benefit), 250) || defaults[spoken].benefit,
  })
  return cards.map(([title, body]) => ({ title, body }))
}
