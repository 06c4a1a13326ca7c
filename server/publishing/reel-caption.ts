import { AppError } from '../../src/models/core/app-error.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import type { LicensedMusic, StoredPublication } from '../../src/models/publishing/publication-record.ts'

type Credit = Partial<Pick<LicensedMusic, 'attribution' | 'licenseUrl'>>

/** Instagram's description with the credit that the track's licence asks for, if there is room for both. */
export function reelCaption(
  captions: StoredPublication['captions'] | undefined,
  { attribution, licenseUrl }: Credit = {},
): string {
  const credit = attribution
    ? `\n\n${[attribution, `License: ${licenseUrl}`, 'Music edited for this video.'].join('\n')}`
    : ''
  const caption = `${captions?.instagram ?? ''}${credit}`
  if (caption.length > CHANNEL_CAPABILITIES.instagram.caption.max) {
    throw new AppError('Die Instagram-Beschreibung mit Musiknachweis ist zu lang. Bitte kürzen.')
  }
  return caption
}
