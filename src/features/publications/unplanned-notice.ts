import { wishFor } from '../../clients/page-wishes.ts'
import type { ToastInput } from '../../kit/toast-stack.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { AUTOMATION_CHANNELS } from '../../models/planning/automation.ts'

/** Why a post got no time. Where more posting times would help, it leads to those of its channels. */
export function unplannedNotice(error: unknown, channels: readonly string[]): ToastInput {
  const channel = AUTOMATION_CHANNELS.find((each) => channels.includes(each))
  const isForMoreTimes = channel && error instanceof AppError && error.code === 'no-free-time'
  return {
    tone: 'error',
    message: messageOf(error),
    action: isForMoreTimes
      ? {
          label: 'Postingzeiten',
          onClick() {
            wishFor('plan', { show: 'times', channel })
            location.hash = 'plan'
          },
        }
      : undefined,
  }
}
