/*
 * Offers the visible creator styles as picture choices, each with a sample slide drawn from the
 * current options, and reports a pick through onChange. It keeps no choice of its own: the marked
 * look follows from the value that the parent passes back. The same choices fill either a titled
 * grid or, when compact, a single row.
 */
import './LookChooser.css'
import { type JSX, memo, useId, useMemo } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { PictureChoice, PictureChoices } from '../../kit/PictureChoice.tsx'
import { radioGroupKeys } from '../../kit/radio-group-keys.ts'
import {
  type CreatorOptions,
  creatorStyleShownAs,
  normalizeCreatorOptions,
  visibleCreatorStyles,
} from '../../models/creator/creator-looks.ts'
import { lookSampleSlide } from '../../models/creator/preview-deck.ts'
import { DEFAULT_PREVIEW_PHOTO, styleGuide } from '../../models/creator/style-presets.ts'
import { LazySlidePreview } from '../slides/LazySlidePreview.tsx'
import { shownSlide } from '../slides/preview-slides.ts'

const NONE: readonly string[] = []

interface LookChooserProps {
  value: CreatorOptions
  onChange: (options: CreatorOptions) => void
  language?: string
  /** On every sample. */
  photo?: string
  withImages?: boolean
  /** The user's own first words, on every sample. */
  hook?: string
  /** One row without explanations. */
  compact?: boolean
  /** Looks that don't fit here. */
  hideIds?: readonly string[]
}

/** Picks how the text sits on the photo; every look shows itself. */
export function LookChooser({
  value,
  onChange,
  language = 'de',
  photo = '',
  withImages = true,
  hook = '',
  compact = false,
  hideIds = NONE,
}: LookChooserProps): JSX.Element {
  const { t } = useLocale()
  const titleId = useId()
  const options = normalizeCreatorOptions(value)
  // The marked look can differ from the stored style, since some styles may be shown as another.
  // Picking the marked one does nothing, which leaves the stored style as it is.
  const shown = creatorStyleShownAs(options.style)
  // A given photo is passed on even without withImages; that flag only decides whether the default
  // photo steps in.
  const sample = photo || (withImages ? DEFAULT_PREVIEW_PHOTO : '')

  // A pick spreads the value as it came, not the normalized options, so nothing but the style
  // changes for the parent.
  const looks = visibleCreatorStyles(hideIds).map(({ id, label }) => {
    const guide = styleGuide(id)
    const bestFor = guide && t('Gut für: {what}', { what: t(guide.bestFor) })
    return (
      <PictureChoice
        key={id}
        checked={id === shown}
        focusable={compact ? id === shown : undefined}
        label={t(label)}
        hint={
          !compact &&
          guide && (
            <>
              {t(guide.line)} {bestFor}
            </>
          )
        }
        title={compact && guide ? t(guide.line) : undefined}
        picture={
          <LookSample
            style={id}
            language={language}
            photo={sample}
            withImages={withImages}
            hook={hook}
            mood={options.mood}
            people={options.people}
          />
        }
        onPick={() => id !== shown && onChange({ ...value, style: id })}
      />
    )
  })
  // The row has no room for hints, so the guide's line moves into the title. Only the marked look
  // is focusable here, hence the key handler on the group.
  if (compact) {
    return (
      <PictureChoices label={t('Schrift')} className="look-chooser-row" onKeyDown={radioGroupKeys}>
        {looks}
      </PictureChoices>
    )
  }
  return (
    <section className="look-chooser">
      <header className="look-chooser-head">
        <h3 id={titleId}>{t('Look')}</h3>
        <p>{t('Wie der Text auf dem Foto sitzt')}</p>
      </header>
      <PictureChoices labelledBy={titleId} className="look-chooser-grid">
        {looks}
      </PictureChoices>
    </section>
  )
}

interface LookSampleProps extends Pick<CreatorOptions, 'style' | 'mood' | 'people'> {
  language: string
  photo: string
  withImages: boolean
  hook: string
}

/** Typing elsewhere must not draw it again. */
const LookSample = memo(function LookSample({
  style,
  mood,
  people,
  language,
  photo,
  withImages,
  hook,
}: LookSampleProps) {
  // The options object is built inside, from single fields: one built outside would be new at each
  // render, and the slide would be made again each time.
  const slide = useMemo(() => {
    const creatorOptions = { style, mood, people }
    return shownSlide(lookSampleSlide(style, { language, creatorOptions, photo, withImages, hook }))
  }, [style, mood, people, language, photo, withImages, hook])
  return <LazySlidePreview slide={slide} language={language} />
})
