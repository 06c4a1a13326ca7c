import type { TextValues } from '../../locales/translate.ts'
import { clipAtSentence } from '../../models/core/clip-at-sentence.ts'
import type { StoryboardBrief } from '../../models/storyboard/storyboard-brief.ts'
import { ownBrandName } from '../../models/workspace/workspaces.ts'

interface SentenceOptions {
  /** Of the captured post. */
  handle: string
  /** As the interface names it; empty for that of the original, as long as nobody has read it. */
  language: string
  t: (german: string, values?: TextValues) => string
}

/** What an own version is going to be, in words. */
export function briefSentences(brief: StoryboardBrief, { handle, language, t }: SentenceOptions): string {
  const topic = clipAtSentence(brief.topic, 160)
  // A brand's description may be a sentence of its own.
  const audience = clipAtSentence(brief.audience, 120).replace(/[.!]+$/, '')
  const hook = clipAtSentence(brief.hook, 120)
  const tone = clipAtSentence(brief.tone, 60)
  const { slideCount: count } = brief
  const brand = ownBrandName(brief.brand)
  const about = () => {
    if (!handle) {
      return topic
        ? t('Deine Version handelt von „{topic}“.', { topic })
        : t('Deine Version folgt dem Original.')
    }
    return topic
      ? t('Deine Version von @{handle} handelt von „{topic}“.', { handle, topic })
      : t('Deine Version folgt dem Original von @{handle}.', { handle })
  }
  const form = () => {
    if (!language) {
      const parts = [t('{count} Slides', { count }), tone && `${t('Tonfall')}: ${tone}`]
      return `${parts.filter(Boolean).join(', ')}.`
    }
    return tone
      ? t('{count} Slides auf {language}, Ton: {tone}.', { count, language, tone })
      : t('{count} Slides auf {language}.', { count, language })
  }
  return [
    about(),
    audience
      ? t('Sie richtet sich an {audience}.', { audience })
      : t('Die Zielgruppe kommt aus deiner Marke.'),
    hook ? t('Der Einstieg: {hook}', { hook }) : t('Den Einstieg schlägt die KI vor.'),
    form(),
    brand && t('Absender ist {brand}.', { brand }),
  ]
    .filter(Boolean)
    .join(' ')
}
