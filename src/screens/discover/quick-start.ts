import type { SavedSearch } from './saved-searches.ts'

/** For a brand that says nothing of what it is about. */
export const EXAMPLE_TOPICS = {
  de: ['Morgenroutine', 'Lerntipps', 'Gesunde Gewohnheiten', 'Selbstständig machen'],
  en: ['morning routine', 'study tips', 'healthy habits', 'small business tips'],
}

/** A search to begin with. */
export interface QuickStartChip {
  kind: 'brand' | 'topic' | 'preset'
  query: string
  label: string
  /** Of a saved search. */
  id?: string
}

/** The brand's own topic, what is close to it, and every saved search: nothing else leads to those. */
export function quickStartChips({
  keyword,
  related,
  presets,
}: {
  keyword: string
  related: readonly string[]
  presets: readonly Pick<SavedSearch, 'id' | 'name' | 'query'>[]
}): QuickStartChip[] {
  const candidates: QuickStartChip[] = [
    { kind: 'brand', query: keyword.trim(), label: keyword.trim() },
    ...related.map((topic) => ({ kind: 'topic' as const, query: topic, label: topic })),
    ...presets.map(({ id, name, query }) => ({ kind: 'preset' as const, query, label: name, id })),
  ]
  const chips = new Map<string, QuickStartChip>()
  for (const chip of candidates) {
    const key = chip.kind === 'preset' ? `preset:${chip.id}` : chip.query.trim().toLowerCase()
    if (chip.query.trim() && !chips.has(key)) chips.set(key, chip)
  }
  return [...chips.values()]
}
