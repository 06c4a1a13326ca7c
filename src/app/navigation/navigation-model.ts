/** Pages that the editor's "back" can lead to. */
const RETURN_PAGES = Object.freeze([
  'workspace',
  'discover',
  'resources',
  'library',
  'published-library',
  'plan',
  'automations',
  'results',
])

export function returnTarget(from: string, fallback = 'workspace'): string {
  return RETURN_PAGES.includes(from) ? from : fallback
}

/** The page that "back" leads to after a move from `current` to `next`. */
export function nextReturnPage(current: string, next: string, previous = 'workspace'): string {
  return next === 'studio' && RETURN_PAGES.includes(current) ? current : previous
}
