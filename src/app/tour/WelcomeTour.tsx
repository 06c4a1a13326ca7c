/*
 * Shows the welcome tour as a modal, one step at a time. A single index drives everything: the
 * buttons in the footer, the step list and the arrow keys all move it, and the page below is drawn
 * from the step it points to. The tour stores nothing itself; it reports through onEnd whether it
 * was completed or skipped, and its parent has to take it off the screen.
 */
import './WelcomeTour.css'
import { Check } from 'lucide'
import { useEffect, useEffectEvent, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { clamp } from '../../models/core/numbers.ts'
import { isEditable } from '../navigation/take-step.ts'
import { type TourStep, WELCOME_TOUR_STEPS } from './tour-steps.ts'

const LAST = WELCOME_TOUR_STEPS.length - 1

/**
 * Only the primary button on the last step reports 'completed'. Closing the modal or putting the
 * tour off reports 'skipped', even from the last step.
 */
export default function WelcomeTour({ onEnd }: { onEnd: (result: 'completed' | 'skipped') => void }) {
  const { t } = useLocale()
  const [index, setIndex] = useState(0)
  // The assertion holds because every way to move keeps the index from 0 to LAST: the keys clamp,
  // Back is disabled at 0, and Next ends the tour at LAST.
  const step = WELCOME_TOUR_STEPS[index]!

  // An effect event sees the current index, though the listener below is added just once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const move = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
    // Other keys give undefined here and keep their normal effect, as do arrows pressed inside an
    // editable field, where they move the caret.
    if (!move || isEditable(event.target)) return
    event.preventDefault()
    // With five steps LAST is 4, so the right arrow there gives 5, clamped back to 4: a key press
    // can't end the tour.
    setIndex(clamp(index + move, 0, LAST))
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event)
    document.addEventListener('keydown', listener)
    return () => document.removeEventListener('keydown', listener)
  }, [])

  return (
    <Modal
      wide
      className="welcome-tour"
      title={t('Radarez kennenlernen')}
      summary={t('Dein Weg von der Idee zur Veröffentlichung.')}
      onClose={() => onEnd('skipped')}
      initialFocus=".welcome-tour-next"
      actions={
        <>
          <Button look="plain" className="welcome-tour-later" onClick={() => onEnd('skipped')}>
            {t('Später ansehen')}
          </Button>
          <Button disabled={index === 0} onClick={() => setIndex(index - 1)}>
            {t('Zurück')}
          </Button>
          <Button
            look="primary"
            className="welcome-tour-next"
            onClick={() => (index === LAST ? onEnd('completed') : setIndex(index + 1))}
          >
            {t(index === LAST ? 'Loslegen' : 'Weiter')}
          </Button>
        </>
      }
    >
      <nav className="welcome-tour-steps" aria-label={t('Deine Einführung')}>
        {WELCOME_TOUR_STEPS.map(({ file, name }, number) => (
          <button
            key={file}
            type="button"
            aria-current={number === index ? 'step' : undefined}
            aria-label={`${t('Schritt')} ${number + 1}: ${t(name)}`}
            onClick={() => setIndex(number)}
          >
            {number < index ? <Icon icon={Check} size={14} /> : <span>{number + 1}</span>}
            {t(name)}
          </button>
        ))}
      </nav>
      <Explanation key={step.file} step={step} />
    </Modal>
  )
}

/**
 * Mounted anew for each step through its key, so a missing or enlarged picture doesn't carry over
 * to the next one.
 */
function Explanation({ step }: { step: TourStep }) {
  const { t, locale } = useLocale()
  // Starts at 'loading', then becomes 'beside' or 'missing'. The button, there only once the
  // picture has loaded, switches between 'beside' and 'large'; 'missing' drops the figure and
  // leaves the text alone.
  const [picture, setPicture] = useState<'loading' | 'beside' | 'large' | 'missing'>('loading')
  const isLarge = picture === 'large'
  return (
    <div className="welcome-tour-page" data-picture={picture}>
      {picture !== 'missing' && (
        <figure>
          <img
            src={`/onboarding/25/${locale}/${step.file}.jpg`}
            alt={`${t('Radarez-Oberfläche')}: ${t(step.name)}`}
            onLoad={() => setPicture('beside')}
            onError={() => setPicture('missing')}
          />
          {picture !== 'loading' && (
            <Button
              look="plain"
              size="compact"
              aria-expanded={isLarge}
              onClick={() => setPicture(isLarge ? 'beside' : 'large')}
            >
              {t(isLarge ? 'Zur Erklärung' : 'Bild vergrößern')}
            </Button>
          )}
        </figure>
      )}
      {!isLarge && (
        <div className="welcome-tour-text" aria-live="polite">
          <h3>{t(step.title)}</h3>
          <p>{t(step.body)}</p>
          <ul>
            {step.tips.map((tip) => (
              <li key={tip}>
                <Icon icon={Check} size={14} />
                {t(tip)}
              </li>
            ))}
          </ul>
        </div>
      )}
    </div>
  )
}
