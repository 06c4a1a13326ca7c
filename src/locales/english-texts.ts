import { catalogs } from './catalog-order.ts'
import { learnEnglish } from './translate.ts'

// Importing this module teaches the translation engine English.
for (const catalog of catalogs) learnEnglish(catalog)
