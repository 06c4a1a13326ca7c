import { scopedStorage } from '../../clients/workspace-scope.ts'
import { isRecord } from '../../models/core/json.ts'
import type { TextSeriesInput } from '../../models/creator/text-series.ts'

const KEY = 'radarez:text-series'

/** Variants of one idea that are being written, for a page that is loaded anew in the middle. */
export interface KeptSeries {
  input: TextSeriesInput
  count: number
  /** So many have their texts. */
  written: number
}

export function keptSeries(workspaceId: string) {
  const storage = () => scopedStorage(sessionStorage, workspaceId)
  return {
    read(): KeptSeries | null {
      try {
        const series: unknown = JSON.parse(storage().getItem(KEY) ?? 'null')
        return isRecord(series) && isRecord(series.input) ? (series as unknown as KeptSeries) : null
      } catch {
        return null
      }
    },
    keep(series: KeptSeries | null): void {
      try {
        if (series) storage().setItem(KEY, JSON.stringify(series))
        else storage().removeItem(KEY)
      } catch {
        // After a reload, only the one on its way is taken up.
      }
    },
  }
}
