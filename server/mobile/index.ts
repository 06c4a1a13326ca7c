import { startLocale } from '../core/reply.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { archiveOldMobileCommands } from './command-queue.ts'
import { createMobileAccess, type MobileAccess } from './mobile-access.ts'
import type { MobileCommandsOptions } from './mobile-commands.ts'

interface MobileOptions extends Pick<MobileCommandsOptions, 'workspaceFor' | 'prepareAndQueue'> {
  core: ServiceCore
}

export interface Mobile extends MobileAccess {
  /** Says what it did, if anything. */
  archiveOldCommands(): string | undefined
  /** Opens the phone's door again when it was open before the restart. */
  resume(): Promise<void>
}

export function createMobile({ core, ...others }: MobileOptions): Mobile {
  const { store, port, maintenance } = core
  const access = createMobileAccess({
    store,
    appPort: port,
    locale: startLocale,
    canPublish: () => !maintenance.active(),
    ...others,
  })
  return {
    ...access,
    archiveOldCommands() {
      const count = archiveOldMobileCommands(store, Date.now())
      return count > 0 ? `Archived ${count} finished mobile commands older than 7 days.` : undefined
    },
    async resume() {
      if (access.settings().enabled) await access.start()
    },
  }
}
