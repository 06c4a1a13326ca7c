import type { ListedPublication, PlannedTime } from '../../src/models/publishing/listed-publication.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'

const unsentStatuses: readonly string[] = ['ready', 'scheduled', 'blocked']

export type PlannedTimes = ReadonlyMap<string, PlannedTime>
export type PostFacts = Pick<ListedPublication, 'slideshow' | 'planned'>

export interface FactSources {
  slideshowOf: (publication: StoredPublication) => ListedPublication['slideshow']
  plannedTimes: () => PlannedTimes
}

/** What an unsent post's record doesn't know of it: its slideshow and its place in the plan, by its id. */
export function openPostFacts(
  publications: readonly StoredPublication[],
  { slideshowOf, plannedTimes }: FactSources,
): ReadonlyMap<string, PostFacts> {
  const planned = plannedTimes()
  const open = publications.filter(({ status, trashedAt }) => unsentStatuses.includes(status) && !trashedAt)
  return new Map(
    open.map((publication) => {
      const slideshow = slideshowOf(publication)
      const time = planned.get(publication.id)
      return [publication.id, { ...(slideshow && { slideshow }), ...(time && { planned: time }) }]
    }),
  )
}
