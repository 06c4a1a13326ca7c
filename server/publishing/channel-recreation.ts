import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState } from '../../src/models/publishing/publication-types.ts'
import { belongsToWorkspace, normalizeWorkspaceId } from '../../src/models/workspace/workspaces.ts'
import { makeFolder } from '../core/library-place.ts'
import {
  accountIdentity,
  boundHandle,
  normalizeAccountTargets,
  sameAccountTargets,
  validatePostUrl,
} from './account-binding.ts'
import { isSlideshowChannel, publicationTargets } from './channels/registry.ts'
import { isStrongProof } from './platform-receipts.ts'
import type { CommitPrepared } from './preparation-queue.ts'
import { channelHashes, findDelivery, isAncestor, receiptIdOf } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { hashOf, postKeyOf, publicationFolder, readyChannels, withNewId } from './publication-preparation.ts'
import { newReviewToken } from './publication-store.ts'
import type { PublisherParts } from './publisher.ts'
import { copyApproved } from './republish.ts'

/** One proven post that its author deleted, and that shall be posted again. */
interface Recreation {
  source: StoredPublication
  channel: SlideshowChannelId
  workspaceId: string
  receiptId: string
  fingerprint: string
  /** Of the pictures that the channel got. */
  hashes: string[]
  usesCuts: boolean
}

type Receipt = JsonRecord
const receiptFields = ['receiptId', 'providerReceiptId', 'providerPostId', 'postId'] as const

export function createChannelRecreation({ data, publications, queue, preparations }: PublisherParts) {
  function read(sourceId: string, input: JsonRecord): Recreation {
    const source = publications.find(sourceId)
    const workspaceId = normalizeWorkspaceId(input.workspaceId ?? source?.workspaceId)
    if (source && !belongsToWorkspace(source, workspaceId)) {
      throw new AppError('Die Veröffentlichung gehört zu einer anderen Marke.')
    }
    const channel = textForm(input.channel).trim()
    const state = isSlideshowChannel(channel) ? source?.channels?.[channel] : undefined
    if (!source || !state || !isSlideshowChannel(channel)) {
      throw new AppError('Die ursprüngliche Kanalveröffentlichung wurde nicht gefunden.')
    }
    if (source.deletionReport) {
      throw new AppError('Eine globale Löschmeldung kann keinen einzelnen Kanal neu freigeben.')
    }
    if (state.status !== 'published') {
      throw new AppError('Nur ein vollständig bestätigter Kanal kann neu erstellt werden.')
    }
    if (!isStrongProof(state.confirmation)) {
      throw new AppError('Für den ursprünglichen Kanal fehlt ein exakter Anbieterbeleg.')
    }
    const receipt = readReceipt(source, channel, state, input)
    if (input.deletedConfirmed !== true || input.confirm !== CONFIRMATIONS.recreateChannel) {
      throw new AppError('Bestätige die Löschung genau dieses Kanals, bevor du ihn neu erstellst.')
    }
    if (input.fingerprint !== source.fingerprint) {
      throw new AppError('Die Freigabe gehört nicht zur ursprünglichen Veröffentlichung.')
    }
    assertReceipt({ source, channel, state, receipt, input })
    const isReel = source.instagramMediaType === 'reel'
    const usesCuts = channel === 'instagram' && !isReel
    const hashes = (usesCuts ? source.instagramHashes : source.imageHashes) ?? []
    if (!hashes.length || hashes.length !== source.imagePaths?.length) {
      throw new AppError('Die unveränderlichen Kanalbilder fehlen.')
    }
    const named = receiptFields.map((field) => receipt?.[field]).find(Boolean)
    const receiptId = textForm(named) || receiptIdOf(state)
    const fingerprint = hashOf({
      kind: 'channel-recreate-v1',
      sourceId: source.id,
      sourceFingerprint: source.fingerprint,
      channel,
      sourceReceiptId: receiptId,
      account: accountIdentity(source, channel),
      hashes,
    })
    return { source, channel, workspaceId, receiptId, fingerprint, hashes, usesCuts }
  }

  /** The record that the same request made before. */
  function earlier({ source, channel, fingerprint }: Recreation): StoredPublication | undefined {
    const recreations = publications
      .all()
      .filter((other) => other.recreateOf === source.id && other.recreateChannel === channel)
    const same = recreations.find((other) => other.fingerprint === fingerprint)
    if (same) return same
    const openStatuses = ['ready', 'scheduled', 'publishing', 'published', 'uncertain', 'blocked']
    const isNewer = (other: StoredPublication) => !(other.createdAt < source.createdAt)
    if (recreations.some((other) => isNewer(other) && openStatuses.includes(other.status))) {
      throw new AppError(
        'Für diesen ursprünglichen Kanal existiert bereits eine neuere Wiederherstellung. Öffne den gespeicherten Versuch.',
      )
    }
    return undefined
  }

  function assertNotElsewhere({ source, channel, fingerprint }: Recreation): void {
    queue.assertAvailable({ ...source, republishOf: undefined, channels: [channel] })
    const deliveries = publications.deliveries()
    const others = deliveries.filter(
      (delivery) => delivery.id !== source.id && delivery.fingerprint !== fingerprint,
    )
    const isDeletedOrigin = (delivery: (typeof others)[number]) =>
      isAncestor(deliveries, source, delivery, channel)
    if (findDelivery(others, source, [channel], isDeletedOrigin)) {
      throw new AppError('Diese Kanalbilder wurden bereits gesendet oder gemeldet. Kein doppelter Versand.')
    }
  }

  async function recreateOnce(
    id: string,
    sourceId: string,
    input: JsonRecord,
    commit: CommitPrepared,
  ): Promise<StoredPublication> {
    const recreation = read(sourceId, input)
    const known = earlier(recreation)
    if (known) return known
    assertNotElsewhere(recreation)
    const { source, usesCuts, hashes } = recreation
    const folder = publicationFolder(data, id)
    await makeFolder(join(folder, ...(usesCuts ? ['instagram'] : [])))
    const imagePaths = source.imagePaths.map((_path, index) => join(folder, `slide-${index + 1}.png`))
    for (const [index, path] of source.imagePaths.entries()) {
      await copyApproved(path, String(imagePaths[index]), {
        hash: source.imageHashes[index],
        changed: 'Die unveränderlichen Originalbilder stimmen nicht mit dem gespeicherten Nachweis überein.',
      })
    }
    if (usesCuts) {
      for (const [index, hash] of hashes.entries()) {
        const name = join('instagram', `slide-${index + 1}.png`)
        await copyApproved(join(publicationFolder(data, source.id), name), join(folder, name), {
          hash,
          changed:
            'Die unveränderlichen Instagram-Bilder stimmen nicht mit dem gespeicherten Nachweis überein.',
        })
      }
    }
    return commit(recreated(id, recreation, imagePaths, publications.now()))
  }

  return {
    prepareChannelVersion: (sourceId: string, input: JsonRecord): Promise<PublicPublication> =>
      preparations((commit) =>
        withNewId({ data, publications }, async (id) =>
          publicView(await recreateOnce(id, sourceId, input, commit)),
        ),
      ),
  }
}

/** The proof that a request names: in full, or by the id under which it is stored. */
function readReceipt(
  source: StoredPublication,
  channel: SlideshowChannelId,
  state: ChannelState,
  input: JsonRecord,
): Receipt | null {
  if (isRecord(input.receipt)) return input.receipt
  const id = textForm(input.receiptId ?? input.sourceReceiptId).trim()
  if (!id || id !== receiptIdOf(state)) return null
  const stored = { ...state } as JsonRecord
  const named = receiptFields.filter((field) => stored[field]).map((field) => [field, stored[field]])
  const profileId = source.accountTargets?.[channel]?.profileId
  return {
    confirmed: true,
    signal: state.confirmation,
    contentMatched: true,
    account: boundHandle(source, channel),
    ...(profileId ? { profileId } : {}),
    ...Object.fromEntries(named),
    url: state.url,
  }
}

interface ReceiptCheck {
  source: StoredPublication
  channel: SlideshowChannelId
  state: ChannelState
  receipt: Receipt | null
  input: JsonRecord
}

function assertReceipt({ source, channel, state, receipt, input }: ReceiptCheck): void {
  const isComplete =
    receipt?.confirmed === true && isStrongProof(receipt.signal) && receipt.contentMatched === true
  if (!isComplete) {
    throw new AppError('Der Anbieterbeleg für den gelöschten Beitrag ist unvollständig.')
  }
  if (accountHandle(receipt.account) !== boundHandle(source, channel)) {
    throw new AppError('Der Anbieterbeleg gehört nicht zum freigegebenen Konto.')
  }
  const target = source.accountTargets?.[channel]
  if (input.accountTargets) {
    const named = normalizeAccountTargets(input.accountTargets, [channel], { allowMissing: false })
    if (!target || !sameAccountTargets(named, { [channel]: target })) {
      throw new AppError('Das aktuelle Kontoprofil stimmt nicht mit der ursprünglichen Freigabe überein.')
    }
  }
  if (!target && receipt.profileId) {
    throw new AppError(
      'Die historische Veröffentlichung ist nicht an ein Kontoprofil gebunden und darf nicht stillschweigend neu gebunden werden.',
    )
  }
  if (target && receipt.profileId !== target.profileId) {
    throw new AppError('Der Anbieterbeleg gehört nicht zum freigegebenen Kontoprofil.')
  }
  if (!state.url || state.url !== receipt.url) {
    throw new AppError('Der Anbieterbeleg gehört nicht exakt zum ursprünglichen Beitrag.')
  }
  validatePostUrl(source, channel, state.url, { required: true })
  const stored = { ...state } as JsonRecord
  if (receiptFields.some((field) => stored[field] && stored[field] !== receipt[field])) {
    throw new AppError('Der Anbieterbeleg gehört nicht exakt zur ursprünglichen Veröffentlichung.')
  }
}

function recreated(
  id: string,
  { source, channel, workspaceId, receiptId, fingerprint, hashes, usesCuts }: Recreation,
  imagePaths: string[],
  now: string,
): StoredPublication {
  const target = source.accountTargets?.[channel]
  const accountTargets = target ? { accountTargets: { [channel]: target } } : {}
  const isReel = channel === 'instagram' && !usesCuts
  const { instagramHashes, youtubeMusic, videoProject, drawnHash, nativeOptions } = source
  return {
    id,
    workspaceId,
    recreateOf: source.id,
    recreateChannel: channel,
    recreateSourceReceiptId: receiptId,
    recreateSourceFingerprint: source.fingerprint,
    recreateSourceHashes: channelHashes(source, channel),
    sourcePublicationId: source.id,
    draftId: source.draftId,
    draftHash: source.draftHash,
    fingerprint,
    reviewToken: newReviewToken(),
    postKey: postKeyOf(id),
    status: 'ready',
    createdAt: now,
    title: source.title,
    tiktokTitle: source.tiktokTitle,
    captions: { [channel]: source.captions?.[channel] ?? '' },
    targets: publicationTargets,
    ...accountTargets,
    contentReviewed: true,
    imagePaths,
    images: imagePaths.map((_path, index) => `/publication-media/${id}/${index + 1}.png`),
    imageHashes: source.imageHashes,
    // Where the 4:5 pictures were not copied, their hashes would promise files that aren't there.
    ...(instagramHashes && usesCuts ? { instagramHashes: hashes } : {}),
    ...(drawnHash ? { drawnHash } : {}),
    channels: readyChannels([channel]),
    transport: 'desktop',
    nativeOptions: nativeOptions ? { ...nativeOptions, disclosureMode: 'label' } : null,
    error: null,
    manifest: {
      ...source.manifest,
      workspaceId,
      source: source.manifest.source ?? null,
      slides: source.manifest.slides ?? [],
      ...accountTargets,
      channelFormat: { width: 1080, height: usesCuts ? 1350 : 1920 },
    },
    ...(isReel
      ? {
          instagramMediaType: 'reel',
          youtubeEnabled: false,
          youtubeStartPolicy: 'after-social-attempts',
          ...(youtubeMusic ? { youtubeMusic } : {}),
          ...(videoProject ? { videoProject } : {}),
        }
      : {}),
  }
}
