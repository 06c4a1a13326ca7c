import { AppError } from '../../src/models/core/app-error.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelId } from '../../src/models/publishing/publication-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import { accountIdentity } from './account-binding.ts'
import type { PublicationStore } from './publication-store.ts'

/** The channels that can be posted to again from a publication. */
export function availableChannels(source: StoredPublication): ChannelId[] {
  if (source.republishAvailableChannels) return source.republishAvailableChannels
  const social = Object.keys(source.channels ?? {}) as ChannelId[]
  return source.youtubeEnabled ? [...social, 'youtube'] : social
}

const equal = (a: readonly string[] = [], b: readonly string[] = []) =>
  JSON.stringify(a) === JSON.stringify(b)

/** Before a republish is claimed: it must still be what its source was approved as. */
export function assertRepublishLineage(
  publications: PublicationStore,
  publication: StoredPublication,
  channels: readonly SlideshowChannelId[],
): void {
  const { republishOf, republishRequestId, republishChannels, republishReboundChannels } = publication
  if (!republishOf || !republishRequestId) return
  const source = publications.find(republishOf)
  // What was approved lies in the post itself, too.
  if (!source && publications.isRemoved(republishOf)) return
  if (
    !source ||
    !belongsToWorkspace(source, publication.workspaceId) ||
    source.fingerprint !== publication.republishSourceFingerprint
  ) {
    throw new AppError('Die ursprüngliche Freigabe dieser Wiederherstellung ist nicht mehr gültig.')
  }
  if (!channels.every((channel) => republishChannels?.includes(channel))) {
    throw new AppError('Der ausgewählte Kanal gehört nicht zur ursprünglichen Wiederherstellungsfreigabe.')
  }
  for (const channel of channels) {
    const isOffered = Boolean(source.channels?.[channel]) || availableChannels(source).includes(channel)
    const isRebound =
      republishReboundChannels?.includes(channel) && Boolean(publication.accountTargets?.[channel])
    const isSameAccount = accountIdentity(source, channel) === accountIdentity(publication, channel)
    if (!isOffered || !(isSameAccount || isRebound)) {
      throw new AppError(
        'Das freigegebene Kontoprofil stimmt nicht mit der ursprünglichen Veröffentlichung überein.',
      )
    }
    assertSameImages(source, publication, channel)
  }
}

function assertSameImages(
  source: StoredPublication,
  publication: StoredPublication,
  channel: SlideshowChannelId,
): void {
  const format = ({ instagramMediaType }: StoredPublication) => instagramMediaType ?? 'carousel'
  if (channel === 'instagram' && format(source) !== format(publication)) {
    if (equal(source.imageHashes, publication.imageHashes)) return
    throw new AppError('Die Originalbilder der Formatänderung stimmen nicht überein.')
  }
  // A source of the time before stored 4:5 pictures got them with the republish.
  const isCut = channel === 'instagram' && source.instagramHashes !== undefined
  const isSame = isCut
    ? equal(source.instagramHashes, publication.instagramHashes)
    : equal(source.imageHashes, publication.imageHashes)
  if (!isSame) {
    throw new AppError(
      'Die unveränderlichen Kanalbilder stimmen nicht mit der ursprünglichen Freigabe überein.',
    )
  }
}
