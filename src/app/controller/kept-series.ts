import { scopedStorage } from '../../clients/workspace-scope.ts'
import { isRecord, type JsonRecord, recordsOf } from '../../models/core/json.ts'
import { sortedJson } from '../../models/core/sorted-json.ts'
import { seriesHookStyles } from '../../models/creator/series.ts'
import { type TextSeriesInput, variantWish } from '../../models/creator/text-series.ts'

const KEY = 'radarez:text-series'

/** Variants of one idea that are being written, for a page that is loaded anew in the middle. */
export interface KeptSeries {
  input: TextSeriesInput
  count: number
  /** So many have their texts. */
  written: number
}

/** Several ideas may be written at once. */
export function keptSeries(workspaceId: string) {
  const storage = () => scopedStorage(sessionStorage, workspaceId)

  function read(): KeptSeries[] {
    try {
      const series = recordsOf(JSON.parse(storage().getItem(KEY) ?? '[]'))
      return series.filter(({ input }) => isRecord(input)) as unknown as KeptSeries[]
    } catch {
      return []
    }
  }

  const without = (input: TextSeriesInput) =>
    read().filter((series) => sortedJson(series.input) !== sortedJson(input))

  function write(series: KeptSeries[]): void {
    try {
      storage().setItem(KEY, JSON.stringify(series))
    } catch {
      // After a reload, only the variants on their way are taken up.
    }
  }

  return {
    keep: (series: KeptSeries) => write([...without(series.input), series]),
    drop: (input: TextSeriesInput) => write(without(input)),
    /** The one whose next variant was asked for with this. */
    find: (wish: JsonRecord) =>
      read().find(({ input, count, written }) => {
        const next = seriesHookStyles(count)[written]
        return next && sortedJson(variantWish(input, next)) === sortedJson(wish)
      }),
  }
}
