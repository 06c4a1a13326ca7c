import '../../src/locales/english-texts.ts'
import { getInitialLocale, setCurrentLocale } from '../../src/locales/translate.ts'

// Test files that share a thread share its texts and its language, too: each begins with the same ones.
setCurrentLocale(getInitialLocale())
