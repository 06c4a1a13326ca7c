import { type BrandProfile, type ProfileRequest, validateBrandProfile } from './brand-profile-task.ts'
import { tidyText } from './tidy-text.ts'

const commonTopics = {
  de: ['Einblicke', 'Tipps', 'Vorher und nachher', 'Häufige Fehler', 'Hinter den Kulissen'],
  en: ['Insights', 'Tips', 'Before and after', 'Common mistakes', 'Behind the scenes'],
}

/** The answer for tests and demonstrations, taken from the page itself. */
export function stubBrandProfile(request: ProfileRequest, fallbackName: string): BrandProfile {
  const { headings, description, siteName } = request
  const isGerman = request.language === 'de'
  const topics = headings
    .map((heading) => tidyText(heading, 40))
    .filter(Boolean)
    .slice(0, 6)
  return validateBrandProfile({
    topics: [...topics, ...commonTopics[isGerman ? 'de' : 'en'].slice(topics.length)],
    description: description || request.text.slice(0, 200),
    audience: isGerman
      ? 'Creator und kleine Marken, die regelmäßig posten'
      : 'Creators and small brands who post regularly',
    tone: isGerman ? 'klar, freundlich, direkt' : 'clear, friendly, direct',
    cta: isGerman ? 'Jetzt ausprobieren' : 'Try it now',
    productName: siteName || fallbackName,
  })
}
