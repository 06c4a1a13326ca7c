import { startLocale } from '../core/reply.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { archiveOldMobileCommands, failInterruptedPreparations } from './command-queue.ts'
import { createMobileAccess, type MobileAccess, type MobileAccessOptions } from './mobile-access.ts'
import { createPhonePublications, type PhonePublicationsOptions } from './mobile-publications.ts'

interface MobileOptions extends Pick<MobileAccessOptions, 'workspaceFor' | 'pagesLocale'> {
  core: ServiceCore
  publishing: Omit<PhonePublicationsOptions, 'store'>
}

export interface Mobile extends MobileAccess {
  /** Says what it did, if anything. */
  archiveOldCommands(): string | undefined
  /** Tells phones of the posts that an earlier run was preparing. */
  failInterrupted(): void
  /** Opens the phone's door again when it was open before the restart. */
  resume(): Promise<void>
}

export function createMobile({ core, workspaceFor, pagesLocale, publishing }: MobileOptions): Mobile {
  const { store, port, maintenance } = core
  const access = createMobileAccess({
    store,
    appPort: port,
    locale: startLocale,
    pagesLocale,
    canPublish: () => !maintenance.active(),
    workspaceFor,
    prepareAndQueue: createPhonePublications({ store, ...publishing }),
    hasBegun: (id) => publishing.publisher.begun(id) !== null,
    callDesktop: () => store.noteWrite('mobile-access', null),
  })
  return {
    ...access,
    failInterrupted: () => failInterruptedPreparations(store, Date.now()),
    archiveOldCommands() {
      const count = archiveOldMobileCommands(store, Date.now())
      return count > 0 ? `Archived ${count} finished mobile commands older than 7 days.` : undefined
    },
    async resume() {
      if (access.settings().enabled) await access.start()
    },
  }
}
