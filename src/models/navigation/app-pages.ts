export const PAGE_IDS = Object.freeze([
  'resources',
  'workspace',
  'discover',
  'library',
  'studio',
  'published-library',
  'settings',
  'plan',
  'results',
  'help',
] as const)
export type PageId = (typeof PAGE_IDS)[number]

export function isPageId(value: unknown): value is PageId {
  return (PAGE_IDS as readonly unknown[]).includes(value)
}

export interface RailPage {
  page: PageId
  /** German, translated where it is shown. */
  label: string
  group?: 'publish'
}

/**
 * The pages of the rail in their order. The place of a page is its shortcut, ⌘1 to ⌘6:
 * the rail, the keyboard, the search palette and the desktop menu all read it here.
 */
export const RAIL_PAGES: readonly RailPage[] = Object.freeze([
  { page: 'workspace', label: 'Start' },
  { page: 'discover', label: 'Entdecken' },
  { page: 'resources', label: 'Vorlagen' },
  { page: 'library', label: 'Beiträge' },
  { page: 'plan', label: 'Planen', group: 'publish' },
  { page: 'results', label: 'Ergebnisse', group: 'publish' },
])
