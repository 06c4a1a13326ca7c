import { setImmediate } from 'node:timers/promises'
import type { ListedPublication, PlannedTime } from '../../src/models/publishing/listed-publication.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'

const openStatuses: readonly string[] = ['ready', 'scheduled', 'blocked', 'uncertain']

export type PlannedTimes = ReadonlyMap<string, PlannedTime>
/** What became of the slideshow of a post. */
export type VersionFacts = Pick<ListedPublication, 'isEarlierVersion' | 'isEarlierFilm' | 'hasEarlierTexts'>
export type SlideshowFacts = Pick<ListedPublication, 'slideshow' | 'takenChannels'> & VersionFacts
export type PostFacts = SlideshowFacts & Pick<ListedPublication, 'planned' | 'signedOut' | 'shortExchanged'>

export interface FactSources {
  factsOf: (publication: StoredPublication) => SlideshowFacts
  versionOf: (publication: StoredPublication) => VersionFacts
  /** Whether a newer post has brought the Short that this one didn't. */
  hasShortSince: (publication: StoredPublication) => boolean
  plannedTimes: () => PlannedTimes
  /** Whether a brand's YouTube channel was removed, or Google takes its sign-in no longer. */
  isSignedOut: (youtubeChannelId: string, workspaceId: string) => boolean
  /** Whether another channel was connected in the place of one that was removed. */
  isExchanged: (youtubeChannelId: string, workspaceId: string) => boolean
}

const isUnsent = ({ status }: StoredPublication) => status === 'ready' || status === 'scheduled'
const isOpen = ({ status, trashedAt }: StoredPublication) => openStatuses.includes(status) && !trashedAt
/** Posts of earlier programs don't tell what they show. */
const isOut = ({ status, trashedAt, drawnHash }: StoredPublication) =>
  (status === 'published' || status === 'youtube-only') && !trashedAt && drawnHash !== undefined

const LONGEST_TURN_MS = 20

/**
 * Each post's slideshow and film are compared once after a start, and remembered. Hundreds of them take a second, in
 * which others get their turn.
 */
export async function comparePosts(
  publications: readonly StoredPublication[],
  { factsOf, versionOf }: Pick<FactSources, 'factsOf' | 'versionOf'>,
): Promise<void> {
  let began = performance.now()
  for (const publication of publications) {
    if (isOpen(publication)) factsOf(publication)
    else if (isOut(publication)) versionOf(publication)
    if (performance.now() - began < LONGEST_TURN_MS) continue
    await setImmediate()
    began = performance.now()
  }
}

/** What a post's record doesn't know of it: its slideshow and, while it is open, its place in the plan, by its id. */
export function openPostFacts(
  publications: readonly StoredPublication[],
  { factsOf, versionOf, hasShortSince, plannedTimes, isSignedOut, isExchanged }: FactSources,
  /** The posts whose Short failed, was stopped, or waits for its turn. */
  leftShorts: ReadonlySet<unknown>,
): ReadonlyMap<string, PostFacts> {
  const planned = plannedTimes()
  // Of these, only the Short may go out once more.
  const isShortLeft = ({ id, status }: StoredPublication) =>
    ['published', 'youtube-only'].includes(status) && leftShorts.has(id)
  // What waits to be sent as a whole loses its Short by itself, and says what holds it up.
  const isBegun = (publication: StoredPublication, { slideshow }: SlideshowFacts) =>
    !isUnsent(publication) || (Boolean(publication.startedAt) && !slideshow)
  const withShort = (publication: StoredPublication, facts: SlideshowFacts): SlideshowFacts =>
    leftShorts.has(publication.id) && isBegun(publication, facts) && hasShortSince(publication)
      ? { ...facts, takenChannels: [...(facts.takenChannels ?? []), 'youtube'] }
      : facts
  return new Map(
    publications.flatMap((publication): [string, PostFacts][] => {
      if (isShortLeft(publication)) return [[publication.id, withShort(publication, versionOf(publication))]]
      // Whoever sends it once more is told.
      if (isOut(publication)) {
        const version = versionOf(publication)
        return Object.keys(version).length > 0 ? [[publication.id, version]] : []
      }
      if (!isOpen(publication)) return []
      const time = planned.get(publication.id)
      const { youtubeEnabled, youtubeChannelId, workspaceId = LEGACY_WORKSPACE_ID } = publication
      const lacksYoutube =
        time?.state === 'scheduled' &&
        youtubeEnabled &&
        youtubeChannelId &&
        isSignedOut(youtubeChannelId, workspaceId)
      const signedOut = time?.lacksAccount ? [time.lacksAccount] : lacksYoutube ? ['youtube'] : []
      const facts = {
        ...withShort(publication, factsOf(publication)),
        ...(time && { planned: time }),
        ...(signedOut.length > 0 && { signedOut }),
        ...(lacksYoutube && isExchanged(youtubeChannelId, workspaceId) && { shortExchanged: true }),
      }
      return [[publication.id, facts]]
    }),
  )
}
