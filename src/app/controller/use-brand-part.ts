import { useEffect } from 'react'
import type { BrandPart, BrandState } from '../../clients/state-reader.ts'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'

/**
 * A part of the brand's state that not every page shows. It is read when it is first wanted, and stays up to date from
 * then on; undefined until it is there.
 */
export function useBrandPart<Part extends BrandPart>(
  app: AppController,
  part: Part,
  wanted = true,
): BrandState[Part] {
  useEffect(() => {
    if (wanted) app.commands.needPart(part)
  }, [app, part, wanted])
  return useAppState(app, ({ brandState }) => brandState?.[part])
}
