import { ENGLISH_CATALOG } from './catalog-order.ts'
import { packEnglish } from './english-pack.ts'
import { learnEnglish } from './translate.ts'

// Importing this module teaches the translation engine English. A build writes the packed texts in here.
learnEnglish(packEnglish(ENGLISH_CATALOG))
