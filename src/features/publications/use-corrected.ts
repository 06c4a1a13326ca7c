import { usePublicationHistory } from '../../clients/publication-history-client.ts'
import { brandOf } from '../../clients/publication-recovery.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { channelSteps, isOvertaken, showsEarlier } from '../../models/publishing/post-steps.ts'
import { channelsWithShort } from '../../models/publishing/publication-evidence.ts'

/**
 * The channels to which a post could still bring its earlier slides or film, while the corrected version has its time
 * there or is on its way: both would go out.
 */
export function useCorrected(post: ListedPublication): readonly string[] {
  const mayBring = (channel: string) =>
    channelSteps(post, channel).some((step) => step === 'continue' || step === 'send')
  const earlier = channelsWithShort(post)
    .map(([channel]) => channel)
    .filter((channel) => showsEarlier(post, channel) && mayBring(channel))
  const { publications } = usePublicationHistory({ workspaceId: brandOf(post), enabled: earlier.length > 0 })
  return earlier.filter((channel) => isOvertaken(post, publications, [channel]))
}
