/*
 * Lists what is left to do before posting and opens the scores behind it. Points and tips come
 * ready-made in `status`; each may carry a fix, which one shared hook turns into an editor
 * command. The details add the scores, a list to copy and, on request, an AI review. That review
 * is held outside the components, together with the keys of the slides it was made for, so it
 * outlasts the panel and its slide numbers can still be matched after slides have moved.
 */
import './PostPanel.css'
import { Check, Sparkles, WandSparkles } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { requestCriticReview } from '../../../clients/storyboard-client.ts'
import { lastingFetch } from '../../../clients/workspace-scope.ts'
import { RecoveryButton } from '../../../features/ai/RecoveryButton.tsx'
import { Button } from '../../../kit/Button.tsx'
import { copyText } from '../../../kit/copy-text.ts'
import { Icon } from '../../../kit/Icon.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { failureFields } from '../../../models/ai/recovery.ts'
import { clamp } from '../../../models/core/numbers.ts'
import { slideWords } from '../../../models/slide/slide-words.ts'
import { plainText } from '../../../models/slide/text-spans.ts'
import type { CriticReview } from '../../../models/storyboard/critic-review.ts'
import { type PublishChannel, useEditor } from '../editor-state.ts'
import { createLastingState, useLastingState } from '../lasting-state.ts'
import {
  type PostStatus,
  QUALITY_LABELS,
  type QualityCategory,
  type QualityFix,
  type QualityPoint,
  type QualityScore,
} from '../quality-score.ts'

/** Its own notes lead to the slides, and away from this panel. */
const opinions = createLastingState<{
  /**
   * Null until a first answer arrives; a later failure keeps the one before.
   */
  review: CriticReview | null
  /** The slides that it speaks of by their numbers. */
  keys?: readonly number[]
  problem?: ReturnType<typeof failureFields>
  isAsking?: boolean
}>()
/**
 * The review concerns all slides together, so it is filed under this one key instead of under a
 * slide's.
 */
const WHOLE_DECK = 0

/**
 * Limits the points until all are asked for, and the tips for good.
 */
const SHOWN = 3
/**
 * Categories for which the review can hold an opinion; the others show their score alone.
 */
const OPINIONS: readonly QualityCategory[] = ['hook', 'variety', 'brand']
const PLATFORMS: Record<PublishChannel, string> = {
  tiktok: 'TikTok',
  instagram: 'Instagram',
  youtube: 'Shorts',
}

/** How good the post is, and what is left to do. */
export function PostPanel({ quality, status }: { quality: QualityScore; status: PostStatus }): JSX.Element {
  const { t, locale } = useLocale()
  const { state } = useEditor()
  const fix = useQualityFix()
  const [showsAll, setShowsAll] = useState(false)
  const { points, tips } = status
  const shown = showsAll ? points : points.slice(0, SHOWN)
  const count = points.length
  // Stays undefined without an overall score, which hides the figure. 8.5 reads 8.5 in English and
  // 8,5 otherwise.
  const score = quality.overall?.toLocaleString(locale === 'en' ? 'en-US' : 'de-DE')
  // Ends with a separator so that the label can follow directly: index 2 with an element reading
  // Titel gives "Slide 3 · Titel · ", and a point with neither gives nothing. The test against
  // null keeps index 0 in.
  const placeOf = ({ slideIndex, element }: QualityPoint) =>
    [slideIndex !== null && `${t('Slide')} ${slideIndex + 1}`, element && t(element.key, element.values)]
      .filter(Boolean)
      .map((place) => `${place} · `)
      .join('')

  // No channel chosen means checked for all. The names follow the order of `PLATFORMS`, not that
  // of choosing.
  const chosen = Object.keys(PLATFORMS) as PublishChannel[]
  const platforms = chosen
    .filter((channel) => state.publishChannels.length === 0 || state.publishChannels.includes(channel))
    .map((channel) => PLATFORMS[channel])
  // Taken off the list before the sentence is built, so that only the rest is joined by commas:
  // all three give "TikTok, Instagram und Shorts", and a single one stands alone in `last`.
  const last = platforms.pop()
  return (
    <section className="post-panel" aria-label={t('Qualitätscheck')}>
      <h3>
        <span className="post-panel-count" data-ready={count === 0 || undefined}>
          {count === 0 ? <Icon icon={Check} size={14} /> : count}
        </span>
        {count === 0
          ? t('Bereit zum Posten')
          : count === 1
            ? t('1 Punkt prüfen')
            : t('{count} Punkte prüfen', { count })}
        {score && <small title={t('Qualitätscheck')}>{score}</small>}
      </h3>
      {shown.map((point, index) => (
        <div key={`${point.slideIndex}${point.label}${index}`} className="post-panel-point">
          <p>
            {placeOf(point)}
            {t(point.label, point.values)}
          </p>
          {point.fix && (
            <Button
              size="compact"
              icon={point.fix.type === 'design' ? WandSparkles : undefined}
              onClick={() => fix(point.fix)}
            >
              {t('Beheben')}
            </Button>
          )}
        </div>
      ))}
      {count > SHOWN && !showsAll && (
        <Button look="plain" size="compact" onClick={() => setShowsAll(true)}>
          {t('Alle {count} anzeigen', { count })}
        </Button>
      )}
      {tips.slice(0, SHOWN).map((tip) => (
        <div key={`${tip.slideIndex}${tip.rule}`} className="post-panel-point">
          <p>
            {placeOf(tip)}
            {t('Vorschlag')}: {t(tip.label, tip.values)}
          </p>
          {tip.fix && (
            <Button look="plain" size="compact" onClick={() => fix(tip.fix)}>
              {t('Übernehmen')}
            </Button>
          )}
        </div>
      ))}
      <p className="inspector-note">
        {t('Geprüft für {platforms}', {
          platforms: platforms.length > 0 ? `${platforms.join(', ')} ${t('und')} ${last}` : (last ?? ''),
        })}
      </p>
      <CollapsibleSection title={t('Details')} defaultOpen={false}>
        <Details quality={quality} status={status} />
      </CollapsibleSection>
    </section>
  )
}

/**
 * Gives back a handler that sends each kind of fix to its command; null does nothing.
 */
function useQualityFix(): (fix: QualityFix | null) => void {
  const { props, commands } = useEditor()
  return (fix) => {
    if (fix?.type === 'design') commands.applyFix(fix.issue, fix.fix)
    else if (fix?.type === 'hook') commands.openHookLab()
    else if (fix?.type === 'video') commands.openVideo()
    else if (fix?.type === 'slide') {
      // Holds the index within the present deck: 7 with five slides leads to the last one, 4. The
      // slide is opened before its text tab.
      commands.goTo(clamp(fix.slideIndex, 0, props.slides.length - 1))
      commands.openTab('text')
    }
  }
}

/** The scores behind the list, and what AI thinks on request. */
function Details({ quality, status }: { quality: QualityScore; status: PostStatus }): JSX.Element {
  const { t } = useLocale()
  const { props } = useEditor()
  const { slides, brand, topic } = props
  const fix = useQualityFix()
  const { slideKeys } = props.editor
  // Before anything was asked there is no entry, so the defaults stand in.
  const {
    review = null,
    keys = [],
    problem = null,
    isAsking = false,
  } = useLastingState(opinions, slideKeys, WHOLE_DECK) ?? {}
  const [isCopied, setIsCopied] = useState(false)
  const todo = [...status.points, ...status.tips]

  const ask = async () => {
    // Noted before the request, as the answer numbers the slides in the order sent here, and they
    // may be moved while it is under way.
    const asked = slideKeys.follow(slides)
    // The former review stays readable meanwhile. Each `set` passes a whole entry: one without
    // `isAsking` ends the busy state, and one without `problem` clears the last error.
    opinions.set(slideKeys, WHOLE_DECK, { review, keys, isAsking: true })
    try {
      const wish = { slides: slides.map(slideWords), language: brand.language, topic: plainText(topic) }
      opinions.set(slideKeys, WHOLE_DECK, {
        review: await requestCriticReview(wish, { fetchImpl: lastingFetch }),
        keys: asked,
      })
    } catch (failure) {
      // Puts the former review back with its own keys, not with `asked`, which belongs to the
      // request that failed.
      opinions.set(slideKeys, WHOLE_DECK, { review, keys, problem: failureFields(failure) })
    }
  }
  const copy = async () => {
    // Gives one line for each point and tip, with a prefix such as "Slide 2: " for index 1 and
    // none for what concerns the whole deck.
    const lines = todo.map(({ slideIndex, element, label, values }) => {
      const text = [element && t(element.key, element.values), t(label, values)].filter(Boolean).join(' · ')
      return slideIndex === null ? text : `${t('Slide')} ${slideIndex + 1}: ${text}`
    })
    // The button's label changes only if the copy worked, and a later failed copy turns it back.
    setIsCopied(await copyText(lines.join('\n')))
  }
  return (
    <div className="post-details">
      {(Object.keys(QUALITY_LABELS) as QualityCategory[]).map((category) => {
        // A category without a score is left out whole, along with any opinion on it.
        const { score, status: rating } = quality.scores[category]
        if (score === null) return null
        const label = t(QUALITY_LABELS[category])
        const opinion = OPINIONS.includes(category)
          ? review?.[category as 'hook' | 'variety' | 'brand']
          : undefined
        // Goes from the review's slide number to a key, and from there to the present position.
        // For slide 2 it takes `keys[1]`; if that slide is now the fourth, the place is 3, and if
        // it was removed, -1, which hides the button.
        const place = opinion ? slideKeys.follow(slides).indexOf(keys[opinion.slide - 1] ?? 0) : -1
        return (
          <div key={category} className="post-score" data-status={rating}>
            <span>{label}</span>
            <b>{score}</b>
            <meter min={0} max={10} value={score} aria-label={label} />
            {opinion && (
              <p>
                {t('KI: {score} von 10', { score: opinion.score })}
                {opinion.note && ` · ${opinion.note}`}{' '}
                {place >= 0 && (
                  <Button
                    look="plain"
                    size="compact"
                    onClick={() => fix({ type: 'slide', slideIndex: place })}
                  >
                    {t('Zur Slide')}
                  </Button>
                )}
              </p>
            )}
          </div>
        )
      })}
      <div className="post-details-actions">
        {mayAsk('critic/review') && (
          <Button size="compact" icon={Sparkles} busy={isAsking} onClick={() => void ask()}>
            {t(review ? 'KI-Meinung erneut holen' : 'KI-Meinung holen')}
          </Button>
        )}
        {todo.length > 0 && (
          <Button look="plain" size="compact" onClick={() => void copy()}>
            {t(isCopied ? 'Liste kopiert' : 'Liste kopieren')}
          </Button>
        )}
      </div>
      {problem && (
        <p role="alert" className="hook-lab-error">
          {t(problem.errorDetail || 'Das hat nicht geklappt.')}{' '}
          <RecoveryButton recovery={problem.recovery} size="compact" />
        </p>
      )}
      {review?.summary && <p className="inspector-note">{review.summary}</p>}
    </div>
  )
}
