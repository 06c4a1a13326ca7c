import type { Locale } from '../../../locales/translate.ts'

/** German has one word for the page "Plan" and for what a button does to a post; English has two. */
export const scheduleWord = (locale: Locale, t: (german: string) => string): string =>
  locale === 'en' ? 'Schedule' : t('Planen')
