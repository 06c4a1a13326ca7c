/*
 * Shows a pin's picture from the first address that has not failed yet, or its text once none is
 * left. Each load error adds an address to the state, and the render that follows picks the next.
 */
import './PinImage.css'
import { type JSX, useState } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import type { Pin } from '../models/pinterest/pinterest-dom.ts'
import { pinAddresses } from './pin-image.ts'

/** A pin's picture. Where one address fails, the next is tried. */
export function PinImage({ pin }: { pin: Partial<Pin> }): JSX.Element {
  const { t } = useLocale()
  // Holds addresses rather than a position, so a different pin starts with its own first address
  // unless that one has failed here before.
  const [failed, setFailed] = useState<readonly string[]>([])
  const address = pinAddresses(pin).find((candidate) => !failed.includes(candidate))
  const { alt = '', width, height } = pin
  if (!address) {
    const name = alt || t('Bild nicht verfügbar')
    return (
      <span className="pin-image-failed" role="img" aria-label={name}>
        {name}
      </span>
    )
  }
  return (
    <img
      key={address}
      className="pin-image"
      src={address}
      alt={alt}
      loading="lazy"
      decoding="async"
      draggable={false}
      style={width && height ? { aspectRatio: `${width} / ${height}` } : undefined}
      onError={() => setFailed([...failed, address])}
    />
  )
}
