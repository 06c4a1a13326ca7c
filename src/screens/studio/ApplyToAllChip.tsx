/*
 * Shows a small chip while the editor state holds an offer, with one button to carry the change
 * over and one to dismiss it. Once the offer is marked done, the chip turns into a confirmation
 * and a timer sets the offer back to null. The chip has no state of its own: what it shows follows
 * from the offer, and it acts through the editor's commands.
 */
import './ApplyToAllChip.css'
import { Check, CopyCheck, X } from 'lucide'
import { type JSX, useEffect } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { useEditor } from './editor-state.ts'

const DONE_MS = 1400

/** Offers to repeat a change of font or look on every slide. */
export function ApplyToAllChip(): JSX.Element | null {
  const { t } = useLocale()
  const { props, state, commands } = useEditor()
  const offer = state.applyAllOffer
  const done = offer?.done ?? false
  useEffect(() => {
    // The cleanup matters when a new, open offer comes during the pause: done turns false, the old
    // timer is cleared, and the new offer is not wiped by it.
    if (!done) return
    const timer = setTimeout(() => commands.update({ applyAllOffer: null }), DONE_MS)
    return () => clearTimeout(timer)
  }, [done, commands])
  // With fewer than two slides there is nothing to repeat the change on. A done offer still shows,
  // so its confirmation can run out even if slides are deleted meanwhile.
  if (!offer || (props.slides.length < 2 && !done)) return null
  return (
    <div key={offer.key} className="apply-all" role="status">
      {done ? (
        <span className="apply-all-done">
          <Icon icon={Check} size={14} />
          {t('Auf alle Slides angewendet')}
        </span>
      ) : (
        <>
          <Button look="plain" size="compact" icon={CopyCheck} onClick={commands.applyToAll}>
            {t('Auf alle Slides anwenden')}
          </Button>
          <IconButton
            size="compact"
            icon={X}
            label={t('Schließen')}
            onClick={() => commands.update({ applyAllOffer: null })}
          />
        </>
      )}
    </div>
  )
}
