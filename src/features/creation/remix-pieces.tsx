/*
 * Draws the parts of a screen about the user's own version: what it keeps, how far it is, how its
 * stickers come along, and its single slides. The components hold no state; they turn props into
 * markup and pass their fixed German labels through `t`. Chips, stage order and stage labels come
 * from the remix models, so what is decided here is how each entry looks. Presses go back through
 * callbacks, and where a callback is missing its control is left out.
 */
import './remix-pieces.css'
import { Check, Circle, Pencil, RefreshCw, Sticker, TriangleAlert } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { RemixStage, SlideCopy } from '../../models/remix/remix-details.ts'
import { REMIX_STAGE_LABELS, remixChips, stageIndex } from '../../models/remix/remix-labels.ts'
import type { RemixMode } from '../../models/remix/remix-request.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { LazySlidePreview } from '../slides/LazySlidePreview.tsx'

/**
 * Compared letter for letter with the chips from `remixChips`, besides being the button's label.
 * If the two wordings differed, a kept hook could show twice, as a button and as a plain chip.
 */
const KEEP_HOOK = 'Hook-Struktur behalten'

/** What an own version keeps of the original, and what is the user's. */
export function RemixChips({
  mode,
  keepHook,
  onToggleHook,
}: {
  mode: RemixMode
  keepHook: boolean
  onToggleHook?: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { kept, yours } = remixChips(mode, keepHook)
  // Without a handler, or in `style` mode, there is no button, and the filter below then lets the
  // hook's chip through like the others.
  const canToggle = onToggleHook && mode !== 'style'
  return (
    <div className="remix-chips" role="group" aria-label={t('Was bleibt, was neu ist')}>
      {canToggle && (
        <button type="button" aria-pressed={keepHook} onClick={onToggleHook}>
          <Icon icon={keepHook ? Check : Circle} size={14} />
          {t(KEEP_HOOK)}
        </button>
      )}
      {kept
        .filter((chip) => !canToggle || chip !== KEEP_HOOK)
        .map((chip) => (
          <span key={chip}>
            <Icon icon={Check} size={14} />
            {t(chip)}
          </span>
        ))}
      {yours.map((chip) => (
        <span key={chip}>
          <Icon icon={Pencil} size={14} />
          {t(chip)}
        </span>
      ))}
    </div>
  )
}

/** How far an own version is. */
export function RemixStages({
  stage,
  count,
  total,
  active,
}: {
  stage: RemixStage
  /** Finished pictures. */
  count: number
  /**
   * At 0 the build stage shows no counter.
   */
  total: number
  /**
   * False when nothing is being worked on: the current stage then shows its number instead of a
   * spinner.
   */
  active: boolean
}): JSX.Element {
  const { t } = useLocale()
  const current = stageIndex(stage)
  return (
    <ol className="remix-stages" aria-label={t('Fortschritt')}>
      {REMIX_STAGE_LABELS.map(([id, label], index) => {
        // With `current` at 1 and work going on, the first stage gets a check, the second a
        // spinner and the third its number 3. Once work stops, the second falls back to `idle` and
        // shows 2, while the first keeps its check.
        const state = index < current ? 'done' : index === current && active ? 'running' : 'idle'
        return (
          <li key={id} data-state={state} aria-current={state === 'running' ? 'step' : undefined}>
            {state === 'done' && <Icon icon={Check} size={14} />}
            {state === 'running' && <Spinner size={14} />}
            {state === 'idle' && index + 1} {t(label)}
            {id === 'build' && total > 0 && state !== 'idle' && (
              <span className="tabular">
                {Math.min(count, total)}/{total}
              </span>
            )}
          </li>
        )
      })}
    </ol>
  )
}

/** How many stickers of the original are made anew; nothing for a version without any. */
export function StickerProgressLine({
  job,
  active,
}: {
  /**
   * The fields may be missing or of another type, so each goes through `Number` below.
   */
  job: { stickerTotal?: unknown; stickerCount?: unknown; stickerFailed?: unknown } | null
  active: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  // A missing or unreadable value becomes `NaN`, which `|| 0` turns into 0. No job, no such field
  // and no stickers therefore all end at the next line.
  const total = Number(job?.stickerTotal) || 0
  if (total <= 0) return null
  // Capped for display: 6 of 5 reads as 5 of 5.
  const count = Math.min(Number(job?.stickerCount) || 0, total)
  // Skipped stickers count as settled: with 4 made and 1 skipped of 5, the spinner gives way to
  // the icon even while `active` is true.
  const failed = Number(job?.stickerFailed) || 0
  return (
    <p className="sticker-progress" role="status">
      {active && count + failed < total ? <Spinner size={14} /> : <Icon icon={Sticker} size={14} />}
      {t('Sticker: {count} von {total}', { count, total })}
      {failed > 0 && ` · ${t('{n} übersprungen', { n: failed })}`}
    </p>
  )
}

interface RemixCardProps {
  /**
   * Counts from 0; the label of the button adds 1.
   */
  index: number
  total: number
  /** The texts alone, as long as there is no slide. */
  text: SlideCopy | undefined
  /**
   * Takes the place of the texts as soon as it is there. While it is null the card shows `text`,
   * and two skeletons if that is missing too.
   */
  frame: Slide | null
  brand: string
  language: string
  /** Why it needs another look. */
  flag: 'similar' | 'short' | undefined
  /**
   * Undefined removes the button. During `regenerating` it stays in place but is disabled, so that
   * a second press can't order the same picture again.
   */
  onRegenerate: (() => void) | undefined
  regenerating: boolean
}

/** One slide of the user's version, as far as it is made. */
export function RemixCard({
  index,
  total,
  text,
  frame,
  brand,
  language,
  flag,
  onRegenerate,
  regenerating,
}: RemixCardProps): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="remix-card">
      {frame ? (
        <LazySlidePreview slide={frame} index={index} total={total} brand={brand} language={language} />
      ) : (
        <div className="remix-card-text">
          {text ? (
            <>
              <strong>{text.title}</strong>
              <p>{text.body}</p>
            </>
          ) : (
            <>
              <Skeleton />
              <Skeleton />
            </>
          )}
        </div>
      )}
      {flag && (
        <Chip
          size="sm"
          onPicture
          tone="attention"
          icon={TriangleAlert}
          title={t(flag === 'short' ? 'Deutlich kürzer als das Original' : 'Nah am Original formuliert')}
        >
          {t(flag === 'short' ? 'Zu kurz' : 'Zu nah')}
        </Chip>
      )}
      {onRegenerate && (
        <span className="remix-card-actions">
          <IconButton
            icon={RefreshCw}
            size="compact"
            onPicture
            label={t('Bild von Slide {n} neu erzeugen', { n: index + 1 })}
            busy={regenerating}
            disabled={regenerating}
            onClick={onRegenerate}
          />
        </span>
      )}
    </div>
  )
}
