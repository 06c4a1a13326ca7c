import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { writtenLanguage } from '../../src/models/language/detect-language.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { shortDescription, shortTitle, withoutBrackets } from '../../src/models/publishing/short-texts.ts'
import { ownBrandName } from '../../src/models/workspace/workspaces.ts'

const { caption, postUrl } = CHANNEL_CAPABILITIES.youtube
const gap = '\n\n'

/** By this, anybody finds the publication of a video again. */
const markerOf = (publicationId: string) => `dividaro-publication-id:${publicationId}`

export const isMarked = (description: unknown, publicationId: string): boolean =>
  textForm(description).split(/\s/).includes(markerOf(publicationId))

export function withPublicationMarker(description: string, publicationId: string): string {
  const marker = markerOf(publicationId)
  if (description.includes(marker)) return description
  return description ? description + gap + marker : marker
}

export const shortAddress = (videoId: unknown): string | null =>
  videoId ? `${postUrl.origin}/shorts/${videoId}` : null

/** YouTube counts the bytes of a description, we count its characters: the text has to fit both. */
function clipToRoom(text: string, room: number, taken: string): string {
  const free = Math.max(0, caption.max - Buffer.byteLength(taken))
  const fitting = Buffer.from(text)
    .subarray(0, free)
    .toString()
    .replace(/\uFFFD$/, '')
  return clipText(text, Math.max(0, Math.min(room, fitting.length)))
}

/** The post's text, the credit that the track's licence asks for, and the marker at the end. */
export function youtubeDescription(
  { captions, youtubeMusic }: Pick<StoredPublication, 'captions'> & { youtubeMusic?: unknown },
  publicationId: string,
): string {
  const base = shortDescription({ captions })
  const marker = publicationId ? gap + markerOf(publicationId) : ''
  const room = Math.max(0, caption.max - marker.length)
  const { attribution, licenseUrl } = recordOf(youtubeMusic)
  if (!textForm(attribution)) return clipToRoom(base, room - gap.length, gap + marker) + marker
  const credit = withoutBrackets(
    `${attribution}\nLizenz: ${textForm(licenseUrl)}\nEdited for this YouTube Short.`,
  )
  if (credit.length > room) {
    throw new AppError('Die Musikangabe überschreitet das YouTube-Beschreibungslimit.')
  }
  const end = (base ? gap : '') + credit
  return clipToRoom(base, room - end.length, end + marker) + end + marker
}

/** What YouTube is told of a Short. The music is that of the rendered video. */
export function shortMetadata(publication: StoredPublication, music: unknown): JsonRecord {
  const { id, republishOf, republishRequestId, createdAt } = publication
  const { language, slides, mediaDisclosure } = publication.manifest
  const brand = ownBrandName(publication.manifest.brand)
  return {
    title: shortTitle(publication, brand),
    description: youtubeDescription({ ...publication, youtubeMusic: music ?? publication.youtubeMusic }, id),
    tags: [withoutBrackets(brand), 'Shorts'].filter(Boolean),
    language: writtenLanguage(recordsOf(slides), normalizeContentLanguage(language) ?? 'de'),
    containsSyntheticMedia: (mediaDisclosure as JsonRecord | undefined)?.containsSyntheticMedia === true,
    source: 'dividaro',
    ...(republishOf && republishRequestId ? { republishOf, republishRequestId, repeatedAt: createdAt } : {}),
  }
}
