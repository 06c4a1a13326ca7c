import { loadEnglish } from '../clients/load-english.ts'
import { getInitialLocale } from '../locales/translate.ts'

// Small, so that the texts are on their way while the app itself still loads.
// Without its English texts, the interface shows its German ones.
const texts = getInitialLocale() === 'en' ? loadEnglish().catch(() => {}) : Promise.resolve()
void import('./start.tsx').then(({ start }) => start(texts))
