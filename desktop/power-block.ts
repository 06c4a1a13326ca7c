import type { PowerSaveBlocker } from 'electron'

export interface PowerBlock {
  begin(): void
  end(): void
}

/** Keeps the computer awake while something is being published. The display may still sleep. */
export function createPowerBlock(blocker: PowerSaveBlocker): PowerBlock {
  let id: number | undefined
  return {
    begin() {
      id ??= blocker.start('prevent-app-suspension')
    },
    end() {
      if (id !== undefined && blocker.isStarted(id)) blocker.stop(id)
      id = undefined
    },
  }
}
