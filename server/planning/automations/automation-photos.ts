/*
 * Picks the photos for a run by sorting a pool by the usage numbers in the automation's history
 * and repeating it when it is short. The pool comes from the owner's photos, the family's, or two
 * collections that stand in for each other when one is empty. Nothing here updates the history.
 */
import type { ImageCollection } from '../../../src/models/collections/image-collection.ts'
import type { Automation, RunNotice } from '../../../src/models/planning/automation.ts'

/** The photos shown longest ago come first; a small pool starts over. */
export function pickRotating(
  pool: readonly string[],
  count: number,
  usage: Readonly<Record<string, number>>,
): string[] {
  const photos = [...new Set(pool)].filter(Boolean)
  // A photo without an entry counts as -1, so it precedes one at 0; ties keep the pool's order.
  const order = photos.sort((a, b) => (usage[a] ?? -1) - (usage[b] ?? -1))
  // Two photos and a count of 5 give a, b, a, b, a.
  return order.length === 0 ? [] : Array.from({ length: count }, (_, index) => order[index % order.length]!)
}

interface PhotoChoice {
  automation: Automation
  count: number
  family: () => Promise<string[]>
  ownPhotos: () => Promise<string[]>
  /** Null when it is gone. */
  collection: (id: string) => Pick<ImageCollection, 'items'> | null
}

/** One photo per slide, the cover's first. */
export async function choosePhotos({
  automation: { images, collections, history },
  count,
  family,
  ownPhotos,
  collection,
}: PhotoChoice): Promise<{ photos: string[]; notice: RunNotice | null }> {
  const rotate = (pool: readonly string[], wished = count) => pickRotating(pool, wished, history.photos)
  if (images === 'own') return { photos: rotate(await ownPhotos()), notice: null }
  if (images !== 'collection') return { photos: rotate(await family()), notice: null }

  const photosOf = (id?: string) => (id ? (collection(id)?.items.map(({ url }) => url) ?? []) : [])
  const [covers, others] = [photosOf(collections?.hook), photosOf(collections?.body)]
  const [cover] = rotate(covers.length > 0 ? covers : others, 1)
  if (!cover) return { photos: rotate(await family()), notice: { code: 'collection-empty' } }
  const pool = others.length > 0 ? others : covers
  // Without this the cover could return on a later slide; it does so only when the pool holds
  // nothing else.
  const rest = pool.filter((photo) => photo !== cover)
  return { photos: [cover, ...rotate(rest.length > 0 ? rest : pool, count - 1)], notice: null }
}
