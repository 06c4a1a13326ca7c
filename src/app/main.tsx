import '../clients/older-phones.ts'
import '../clients/opening-address.ts'
import { desktopBridge } from '../clients/desktop-bridge.ts'
import { askEarly } from '../clients/early-answers.ts'
import { loadEnglish } from '../clients/load-english.ts'
import { getInitialLocale } from '../locales/translate.ts'

// Small, so that the texts and the brand are on their way while the app itself still loads.
if (!desktopBridge()) {
  askEarly('/api/mobile-session')
  askEarly('/api/state?parts=')
}
// Without its English texts, the interface shows its German ones.
const texts = getInitialLocale() === 'en' ? loadEnglish().catch(() => {}) : Promise.resolve()
void import('./start.tsx').then(({ start }) => start(texts))
