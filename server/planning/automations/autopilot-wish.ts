import { AppError } from '../../../src/models/core/app-error.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import type {
  Automation,
  AutomationChannel,
  AutomationRun,
  AutopilotAccounts,
} from '../../../src/models/planning/automation.ts'
import { accountHandle } from '../../../src/models/publishing/account-handle.ts'
import type { StoredPublication } from '../../../src/models/publishing/publication-record.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import { plannedChannels } from '../daily-usage.ts'
import type { Approvals } from './approvals.ts'
import type { AutomationRecords } from './automation-records.ts'
import type { Runs } from './automation-runs.ts'

export interface AutopilotWishOptions {
  runs: Runs
  records: AutomationRecords
  approvals: Pick<Approvals, 'goesOutByItself'>
  /** Where it may post. */
  accountsOf: (automation: Automation) => AutopilotAccounts
  workspaceFor: (id: string) => Workspace
  /** Its owner has made a post of the same draft. */
  isTaken: (run: AutomationRun) => boolean
  /** Whether it still shows its slideshow. */
  isStillReviewed: (publicationId: string) => boolean
  /** Whether somebody is writing what the post of a draft will say. */
  isInHand: (draftId: string) => boolean
  /** Takes back a post that nobody has planned or sent. */
  withdraw: (publicationId: string) => void
}

/**
 * Preparing a post takes minutes, in which its owner may change the automation, pause it or edit the slideshow. So it is
 * compared with what they want now, at the moment it gets its time.
 */
export function createAutopilotWish({
  runs,
  records,
  approvals,
  accountsOf,
  workspaceFor,
  isTaken,
  isStillReviewed,
  isInHand,
  withdraw,
}: AutopilotWishOptions) {
  function showsWish(publication: StoredPublication, automation: Automation): boolean {
    const { workspaceId, channels } = automation
    const accounts = accountsOf(automation)
    const chosen = recordOf(workspaceFor(workspaceId).channels)
    const isAgreed = (channel: AutomationChannel) => {
      if (channel === 'youtube') {
        const { youtubeChannelId } = publication
        const wanted = [accounts.youtube?.channelId, chosen.youtube]
        return wanted.every((id) => !id || id === youtubeChannelId)
      }
      const target = publication.accountTargets?.[channel]
      const agreed = accountHandle(accounts[channel]?.expectedHandle)
      return (
        (!agreed || agreed === accountHandle(target?.expectedHandle)) &&
        (!chosen[channel] || chosen[channel] === target?.profileId)
      )
    }
    const planned = plannedChannels(publication)
    return (
      planned.length === channels.length &&
      planned.every((channel) => channels.includes(channel) && isAgreed(channel)) &&
      isStillReviewed(publication.id) &&
      !isInHand(publication.draftId ?? '')
    )
  }

  return {
    /** Refuses a post that its owner no longer wants so. The next look prepares it anew, if they still want one. */
    assertWished(run: AutomationRun, publication: StoredPublication, slotAt = run.slotAt): void {
      if (isTaken(run)) {
        withdraw(publication.id)
        throw new AppError('Dieser Post ist schon geplant.', { code: 'already-scheduled' })
      }
      const automation = records.find(run.automationId)
      const isOn = automation !== null && approvals.goesOutByItself(run, automation)
      const isShown = isOn && showsWish(publication, automation)
      if (isShown && Date.parse(slotAt) === Date.parse(run.slotAt)) return
      if (!isShown) withdraw(publication.id)
      const { autopilot: outcome } = run
      if (outcome) {
        const publicationId = isShown ? publication.id : null
        // The next look goes on from here.
        runs.note(run, { autopilot: { ...outcome, status: 'prepared', publicationId, at: runs.time() } })
      }
      throw isOn
        ? new AppError('Die Automation oder ihr Entwurf wurde inzwischen geändert.', {
            code: 'automation-changed',
          })
        : new AppError('Der Autopilot ist für diese Automation aus.', { code: 'autopilot-off' })
    },
  }
}
