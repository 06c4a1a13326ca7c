/*
 * Named searches are kept in storage as one versioned JSON record. Loading and saving share the
 * same normalization, which turns unknown input into complete searches or drops it. A save first
 * loads what is stored and goes ahead only if every stored entry came through, so reading decides
 * whether writing is allowed. Adding or replacing a search works on a list in memory and stores
 * nothing; the caller passes the resulting list on to be saved.
 */
import type { ScopedStorage } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../models/core/json.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import { oneOf, REACH_PRESETS, type ReachPreset } from './view-state.ts'

// Searches with a name. What can't be read in full, perhaps because a newer version wrote it, is never overwritten.

export const DISCOVERY_PRESETS_KEY = 'dividaro:discovery-presets:v1'
export const MAX_DISCOVERY_PRESETS = 30
const VERSION = 1

export interface SavedSearch {
  id: string
  name: string
  query: string
  filters: {
    minPreset: ReachPreset
    /** Empty for no limit. */
    minViews: string
    minLikes: string
    ranking: 'views' | 'likes' | 'shares'
    includeRelated: boolean
    onlyPreview: boolean
  }
}

export interface StoredSearches {
  presets: SavedSearch[]
  /** False while a save could lose something. */
  writable: boolean
  /** German; empty when all went well. */
  error: string
}

/**
 * Returns null if the id, name or query is blank or a minimum is no count. Other filters fall back
 * to a default instead, so an unknown ranking becomes 'views' and doesn't cost the whole search.
 */
export function normalizeDiscoveryPreset(value: unknown): SavedSearch | null {
  if (!isRecord(value)) return null
  // Entries without a filters record carry their filters beside the name, so the entry itself is
  // read in its place.
  const filters = isRecord(value.filters) ? value.filters : value
  const text = (given: unknown, length: number) =>
    typeof given === 'string' ? given.trim().slice(0, length) : ''
  const id = text(value.id, 100)
  const name = text(value.name, 60)
  // Older entries call the query keyword; it is used only where query is null or undefined, not
  // where it is blank.
  const query = text(value.query ?? value.keyword, 200)
  const minViews = leastCount(filters.minViews)
  const minLikes = leastCount(filters.minLikes)
  if (!id || !name || !query || minViews === null || minLikes === null) return null
  return {
    id,
    name,
    query,
    filters: {
      minPreset: oneOf(REACH_PRESETS, filters.minPreset, '1m'),
      minViews,
      minLikes,
      ranking: oneOf(['views', 'likes', 'shares'], filters.ranking, 'views'),
      includeRelated: filters.includeRelated === true,
      onlyPreview: filters.onlyPreview !== false,
    },
  }
}

/** Null for what is no count at all. */
function leastCount(value: unknown): string | null {
  // A missing or blank minimum means no limit and stays an empty string, while null is kept for
  // invalid input that rejects the entry.
  if (value === undefined || value === null) return ''
  if (typeof value === 'string' && !value.trim()) return ''
  const count = typeof value === 'string' ? Number(value) : value
  if (!isFiniteNumber(count) || count < 0) return null
  // Without grouping the text can be read back: 1200 stays '1200', whereas '1,200' would become
  // NaN on the next load and lose the search. '050' becomes '50'.
  return count.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 })
}

function normalizeAll(entries: readonly unknown[]): SavedSearch[] {
  const byId = new Map<string, SavedSearch>()
  for (const entry of entries) {
    const preset = normalizeDiscoveryPreset(entry)
    // The first entry with an id wins, and later ones with the same id are dropped.
    if (preset && !byId.has(preset.id)) byId.set(preset.id, preset)
  }
  return [...byId.values()].slice(0, MAX_DISCOVERY_PRESETS)
}

export function loadDiscoveryPresets(storage: ScopedStorage | null): StoredSearches {
  const unavailable = (error: string): StoredSearches => ({ presets: [], writable: false, error })
  if (!storage) return unavailable('Gespeicherte Suchen sind gerade nicht verfügbar.')
  let stored: unknown
  try {
    const text = storage.getItem(DISCOVERY_PRESETS_KEY)
    // Nothing stored yet is an ordinary start, so saving is allowed, unlike after a failed read or
    // broken JSON.
    if (text === null) return { presets: [], writable: true, error: '' }
    stored = JSON.parse(text)
  } catch {
    return unavailable(
      'Gespeicherte Suchen sind gerade nicht verfügbar. Die vorhandenen Daten bleiben erhalten.',
    )
  }
  const entries = presetsOf(stored)
  if (!entries) {
    return unavailable(
      'Gespeicherte Suchen können in dieser App-Version nicht gelesen werden. Die Daten bleiben erhalten.',
    )
  }
  const presets = normalizeAll(entries)
  // An invalid entry, a repeated id or a 31st search each makes the list shorter than what is
  // stored. Writing it back would lose that difference, so saving stays blocked while the readable
  // searches are still shown.
  const complete = presets.length === entries.length
  return {
    presets,
    writable: complete,
    error: complete
      ? ''
      : 'Einige gespeicherte Suchen können nicht vollständig gelesen werden. Die Daten bleiben erhalten.',
  }
}

/** The first versions stored a bare list, or a record without a version. */
function presetsOf(stored: unknown): unknown[] | null {
  if (Array.isArray(stored)) return stored
  // A record with any other version is refused whole, even if its entries look familiar.
  const isKnown = isRecord(stored) && (stored.version === undefined || stored.version === VERSION)
  return isKnown && Array.isArray(stored.presets) ? stored.presets : null
}

export function saveDiscoveryPresets(
  storage: ScopedStorage | null,
  presets: readonly unknown[],
): SavedSearch[] {
  // Storage is read anew before each write, so the decision rests on what is there now and not on
  // what the caller loaded earlier.
  const { writable, error } = loadDiscoveryPresets(storage)
  if (!storage || !writable) throw new AppError(error)
  const normalized = normalizeAll(presets)
  storage.setItem(DISCOVERY_PRESETS_KEY, JSON.stringify({ version: VERSION, presets: normalized }))
  // The caller gets the list as it was written, after invalid, repeated and surplus entries were
  // left out.
  return normalized
}

const comparable = (name: string) => name.toLocaleLowerCase('de')

/** A search with the name of another one takes its place. */
export function upsertDiscoveryPreset(
  presets: readonly SavedSearch[],
  input: SavedSearch | JsonRecord,
): { preset: SavedSearch; presets: SavedSearch[] } {
  const given = normalizeDiscoveryPreset(input)
  if (!given) throw new AppError('Gib einen Namen, einen Suchbegriff und gültige Mindestwerte ein.')
  // The name decides here, not the id. The input was normalized first, so spaces around its name
  // don't matter.
  const earlier = presets.find(({ name }) => comparable(name) === comparable(given.name))
  if (!earlier) {
    // The limit applies only to a new name; a full list can still have a search replaced.
    if (presets.length >= MAX_DISCOVERY_PRESETS) {
      throw new AppError(
        'Du kannst bis zu 30 Suchen speichern. Entferne zuerst eine nicht mehr benötigte Suche.',
      )
    }
    return { preset: given, presets: [...presets, given] }
  }
  // Keeping the earlier id lets whatever refers to that search go on finding it, and the map below
  // keeps its place in the list.
  const preset = { ...given, id: earlier.id }
  return { preset, presets: presets.map((other) => (other === earlier ? preset : other)) }
}
