import { setCurrentLocale } from '../../src/locales/translate.ts'

// The pages of all component tests share one storage. Whoever chooses German there means their own page alone.
setCurrentLocale('en')
