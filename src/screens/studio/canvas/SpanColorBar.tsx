/*
 * Offers colours for the words selected in a rich text field. The selection comes from a store
 * outside React, and the bar shows only while that selection belongs to its field or scope. A
 * chosen colour goes back through the selection's own `apply`. Nothing pressed here may take the
 * focus, as the bar would vanish together with the selection.
 */
import './SpanColorBar.css'
import { X } from 'lucide'
import { type JSX, useRef, useState, useSyncExternalStore } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { Tooltip } from '../../../kit/Tooltip.tsx'
import { getRichSelection, subscribeRichSelection } from '../../../models/slide/rich-selection.ts'
import { KEEPS_SELECTION } from './RichTextField.tsx'

/** Pressing it leaves the words selected. */
const keepsSelection = {
  [KEEPS_SELECTION]: '',
  // Components around the bar do not get to see the press and cannot take it for one of their own.
  onPointerDown: (event: React.PointerEvent) => event.stopPropagation(),
  // Cancelling mousedown leaves the focus, and with it the marked words, in the text.
  onMouseDown: (event: React.MouseEvent) => event.preventDefault(),
}

/** Colours the selected words; it shows only while some are selected. */
export function SpanColorBar({
  owner,
  scope = 'inspector',
  colors,
  className = '',
}: {
  /** One field; without it, all fields of the scope. */
  owner?: string
  scope?: 'canvas' | 'inspector'
  colors: readonly string[]
  className?: string
}): JSX.Element | null {
  const { t } = useLocale()
  const opener = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [byKeyboard, setByKeyboard] = useState(false)
  // React compares snapshots by identity, so the store has to return the same object until the
  // selection changes.
  const selection = useSyncExternalStore(subscribeRichSelection, getRichSelection)
  // With an owner given, the scope is not looked at.
  const isOurs = selection && (owner ? selection.owner === owner : selection.scope === scope)
  if (!isOurs) {
    // Otherwise the choices would stand open again as soon as the next words are selected. The
    // test keeps this update during rendering from repeating.
    if (open) setOpen(false)
    return null
  }
  const { color, apply } = selection
  // Without a colour, or with several, the dot is left without a fill.
  const isSingle = color !== null && color !== 'mixed'
  const choose = (next: string | null) => {
    apply(next)
    // The keyboard is back in the text.
    if (byKeyboard) setOpen(false)
  }
  return (
    <span className={`span-color-bar ${className}`.trim()} {...keepsSelection}>
      <button
        ref={opener}
        type="button"
        className="span-color-button"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={({ detail }) => {
          // A click made with Enter or Space has a count of 0. The choices then take the focus and
          // close after one choice; with the mouse they stay open for trying several.
          setByKeyboard(detail === 0)
          setOpen(!open)
        }}
      >
        <span className="span-color-dot" style={isSingle ? { background: color } : undefined} />
        {t('Farbe')}
      </button>
      <Popover
        open={open}
        anchor={opener}
        label={t('Farbe der markierten Wörter')}
        offset={8}
        autoFocus={byKeyboard}
        onClose={() => setOpen(false)}
      >
        <div className="span-color-choices" {...keepsSelection}>
          <div className="span-color-swatches">
            {colors.map((swatch) => (
              <Tooltip key={swatch} label={swatch.toUpperCase()}>
                <button
                  type="button"
                  className="swatch-dot"
                  style={{ background: swatch }}
                  aria-label={swatch.toUpperCase()}
                  aria-pressed={swatch === color}
                  onClick={() => choose(swatch)}
                />
              </Tooltip>
            ))}
          </div>
          <Button look="plain" size="compact" icon={X} disabled={color === null} onClick={() => choose(null)}>
            {t('Farbe entfernen')}
          </Button>
        </div>
      </Popover>
    </span>
  )
}
