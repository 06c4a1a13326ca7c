/*
 * Maps each niche id to its English and German label in a frozen table, where starterCatalog looks
 * up the label and falls back to the bare id if there is none.
 */
import { deepFreeze } from '../core/deep-freeze.ts'

/** The niches in the order of the gallery's filter. Their labels are shown as they stand. */
export const STARTER_NICHES = deepFreeze({
  fitness: { en: 'Fitness', de: 'Fitness' },
  beauty: { en: 'Beauty', de: 'Beauty' },
  money: { en: 'Money', de: 'Geld' },
  study: { en: 'Study & focus', de: 'Lernen & Fokus' },
  mindset: { en: 'Mindset', de: 'Mindset' },
  relationships: { en: 'Relationships', de: 'Beziehungen' },
  food: { en: 'Food', de: 'Essen' },
  travel: { en: 'Travel', de: 'Reisen' },
  home: { en: 'Home', de: 'Zuhause' },
  faith: { en: 'Faith', de: 'Glaube' },
  parenting: { en: 'Parenting', de: 'Eltern' },
  books: { en: 'Books', de: 'Bücher' },
  wellness: { en: 'Wellness', de: 'Wohlbefinden' },
  career: { en: 'Career', de: 'Karriere' },
  fashion: { en: 'Fashion', de: 'Mode' },
  pets: { en: 'Pets', de: 'Haustiere' },
  facts: { en: 'Facts', de: 'Fakten' },
  apps: { en: 'App promo', de: 'App-Promo' },
})

/**
 * Derived from the keys, so adding or removing a niche above changes the type without a second
 * list.
 */
export type StarterNicheId = keyof typeof STARTER_NICHES
