import type { ChangeHub } from './change-events.ts'
import type { CoreStore } from './document-store.ts'
import type { LibraryAge } from './library-age.ts'
import type { MaintenanceGate } from './maintenance-gate.ts'

/** What every domain may take from the frame of the service. */
export interface ServiceCore {
  /** The application's folder: `package.json`, `public`, `resources` and the built interface. */
  root: string
  /** The user's data directory. */
  data: string
  /** Where caches of this data directory lie. */
  cache: (name: 'media' | 'thumbs') => string
  version: string
  port: () => number
  store: CoreStore
  libraryAge: Pick<LibraryAge, 'isOlderCopy' | 'accept'>
  changes: ChangeHub
  maintenance: MaintenanceGate
  now: () => string
}
