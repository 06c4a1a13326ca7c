import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { isReportedDeleted } from '../../src/models/publishing/deletion-state.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { isSlideshowChannel } from './channels/registry.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import type { PublisherParts } from './publisher.ts'

/** They may have said it of all channels at once, and find it on one of them. YouTube itself tells of its Short. */
function channelByChannel({ deletionReport, ...publication }: StoredPublication): StoredPublication {
  if (!deletionReport) return publication
  const deletedAt = deletionReport.reportedAt
  const channels = Object.entries(publication.channels).map(([name, state]) => [
    name,
    { deletedAt, ...state },
  ])
  return { ...publication, channels: Object.fromEntries(channels) }
}

/**
 * The person deleted a post on one channel, as to correct its description, and may send the same slides there again. Its
 * proof stays. An earlier version of this program doesn't read `deletedAt`, and goes on refusing them.
 */
export function createChannelDeletion({ publications, queue }: PublisherParts) {
  function read(id: string, { channel, fingerprint, confirm, workspaceId }: JsonRecord) {
    const publication = publications.findOwn(id, workspaceId ?? publications.find(id)?.workspaceId)
    const state = isSlideshowChannel(channel) ? publication?.channels?.[channel] : undefined
    const isNamed = confirm === CONFIRMATIONS.channelPostDeleted && fingerprint === publication?.fingerprint
    if (!publication || !state || !isNamed) {
      throw new AppError('Die Löschbestätigung muss genau diesem veröffentlichten Beitrag zugeordnet sein.')
    }
    return { publication, state, channel: channel as SlideshowChannelId }
  }

  const save = (publication: StoredPublication, channel: SlideshowChannelId, state: ChannelState) =>
    publicView(publications.save({ ...publication, channels: { ...publication.channels, [channel]: state } }))

  return {
    /** What another window has said already isn't refused. */
    isSaid(id: string, input: JsonRecord, isThere: boolean): PublicPublication | null {
      const { publication, channel } = read(id, input)
      return isReportedDeleted(publication, channel) === isThere ? null : publicView(publication)
    },
    noteDeleted(id: string, input: JsonRecord): PublicPublication {
      const { publication, channel, state } = read(id, input)
      if (queue.busy) throw new AppError('Der Publisher beendet noch einen Auftrag. Bitte kurz warten.')
      return save(publication, channel, { ...state, deletedAt: publications.now() })
    },
    noteFound(id: string, input: JsonRecord): PublicPublication {
      const { publication, channel, state } = read(id, input)
      const { deletedAt: _, ...there } = state
      return save(channelByChannel(publication), channel, { ...there, foundAt: publications.now() })
    },
  }
}
