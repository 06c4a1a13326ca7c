import type { Start } from './visit.ts'

const PAGES = [
  'workspace',
  'discover',
  'resources',
  'library',
  'plan',
  'results',
  'help',
  'published-library',
  'studio',
  ...['brand', 'accounts', 'mobile', 'ai', 'about'].map((section) => `settings?section=${section}`),
]
/** These look different while a brand has nothing yet. */
const EMPTY_PAGES = ['workspace', 'discover', 'library', 'plan', 'results', 'settings?section=brand']

/** Every page of the demo data, from which all the rest is reached. */
export const STARTS: readonly Omit<Start, 'locale'>[] = [
  ...PAGES.map((route) => ({ route })),
  { route: 'workspace', newcomer: true },
  ...EMPTY_PAGES.map((route) => ({ route, brand: 'empty' })),
]
