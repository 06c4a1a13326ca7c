/** Where the photos of a collection come from. */
export const ITEM_ORIGINS = Object.freeze(['upload', 'cutout', 'starter', 'draft', 'pinterest'] as const)
export type ItemOrigin = (typeof ITEM_ORIGINS)[number]

export interface CollectionItem {
  id: string
  /** Of the stored photo, under `/media/`. */
  url: string
  source: ItemOrigin
  /** The pin it was taken from. */
  sourceUrl: string | null
  alt: string
  addedAt: string
}

/** A named set of a brand's own photos, from which slideshows take theirs. */
export interface ImageCollection {
  id: string
  workspaceId: string
  name: string
  /** In the order in which they were added. */
  items: CollectionItem[]
  /** Those that were taken out last, each with the place that it had. */
  removed?: (CollectionItem & { place: number })[]
  /** When each photo was last used, by address: a higher number is later. */
  usage?: Record<string, number>
  useSeq?: number
  /** Made by itself for photos that somebody had chosen, mostly for a single slideshow. */
  forPhotos?: true
  deletedAt?: string
  createdAt: string
  updatedAt: string
}

/** Collections of one brand, besides those that were made for photos. */
export const MAX_COLLECTIONS = 60
export const MAX_COLLECTION_ITEMS = 600
/** Photos or pins of one request. */
export const MAX_COLLECTION_IMPORT = 60

/** What came of the pins that were to be added. */
export interface PinImport {
  collection: ImageCollection
  added: number
  /** The addresses of the pins' photos, in their order, also where the collection had them before. */
  photos: string[]
  failed: { pinUrl: string; code: string }[]
}
