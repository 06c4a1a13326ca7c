import type { PageId } from '../../models/navigation/app-pages.ts'

/** What each page is called, also for those who can't see it. */
export const PAGE_TITLES: Record<PageId, string> = {
  workspace: 'Start',
  discover: 'Entdecken',
  resources: 'Vorlagen',
  library: 'Beiträge',
  'published-library': 'Beiträge',
  studio: 'Editor',
  plan: 'Planen',
  results: 'Ergebnisse',
  settings: 'Einstellungen',
  help: 'Hilfe',
}
