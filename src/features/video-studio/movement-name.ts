import type { t as translate } from '../../locales/translate.ts'

/** The name of a movement. "Einblenden" also means to show what is hidden, which has another word in English. */
export const movementName = (t: typeof translate, label: string): string =>
  label === 'Einblenden' ? t('Einblenden{movement}', { movement: '' }) : t(label)
