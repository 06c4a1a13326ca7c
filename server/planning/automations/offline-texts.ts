import type { AiRequest, OfflineAnswers } from '../../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import { clamp } from '../../../src/models/core/numbers.ts'
import { oneLine } from '../../../src/models/core/text.ts'

// Fixed texts for automations on a computer without an AI.

const OFFLINE_SWITCH = 'RADAREZ_AUTOMATION_STUB'
export const isOffline = (): boolean => process.env[OFFLINE_SWITCH] === '1'

const angles = {
  en: [
    'small habits that changed everything for {t}',
    'mistakes everyone makes with {t}',
    'what nobody tells you about {t}',
    'a 7-day reset for {t}',
    'things I wish I knew sooner about {t}',
    'the lazy guide to {t}',
    'myths about {t} to stop believing',
    'one week of {t}: what happened',
  ],
  de: [
    'kleine Gewohnheiten, die bei {t} alles ändern',
    'Fehler, die fast alle bei {t} machen',
    'was dir keiner über {t} sagt',
    'ein 7-Tage-Reset für {t}',
    'was ich früher über {t} hätte wissen wollen',
    'der faule Guide für {t}',
    'Mythen über {t}, die du vergessen kannst',
    'eine Woche {t}: was passiert ist',
  ],
}

export const offlineAutomationTexts: OfflineAnswers = {
  switches: [OFFLINE_SWITCH],
  answer(request) {
    const answer = request.task === 'creator-plan' ? slidesFor(request) : null
    return answer && { ...answer, engine: 'stub', provider: 'stub', model: null }
  },
}

function slidesFor({ topic, language, slideCount = 6 }: AiRequest): JsonRecord {
  const isGerman = language === 'de'
  const subject = oneLine(topic)
  const count = clamp(slideCount, 2, 35)
  const slides = Array.from({ length: count }, (_, index) => {
    if (index === 0) return { title: `${count - 1} ${subject}`.slice(0, 150), body: '' }
    if (index === count - 1) {
      return isGerman
        ? { title: 'Speicher dir das für später', body: 'Womit fängst du an?' }
        : { title: 'Save this for later', body: 'Which one are you trying first?' }
    }
    return isGerman
      ? {
          title: `${index}. Schritt ${index}: ${subject}`.slice(0, 150),
          body: `Ein kurzer, konkreter Tipp Nummer ${index}.`,
        }
      : {
          title: `${index}. Step ${index}: ${subject}`.slice(0, 150),
          body: `A short, concrete tip number ${index}.`,
        }
  })
  return { slides }
}

export function offlineIdeas(theme: string, language: string, seed: number): string[] {
  const isGerman = language === 'de'
  const subject = theme || (isGerman ? 'dein Thema' : 'your topic')
  const patterns = isGerman ? angles.de : angles.en
  return patterns.map((_, index) =>
    (patterns[(seed + index) % patterns.length] ?? '').replace('{t}', () => subject),
  )
}
