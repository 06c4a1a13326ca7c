/*
 * Lists the posts that are ready and lets each be given a time in three ways: by dragging it, by
 * picking it up with its title button, or by asking for the next free time. The carried post lives
 * with the caller; a row only reports a press and shows whether it is the one held. Rows whose
 * post can't be planned as it stands offer a renewal instead.
 */
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { Navigate, PlanViewProps } from '../../features/frame/screen-props.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { pressCount } from '../../kit/stray-presses.ts'
import { LinkButton } from '../../kit/TextLink.tsx'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { postSteps, renewal } from '../../models/publishing/post-steps.ts'
import { mayBeOut } from '../../models/publishing/publication-evidence.ts'
import { PlanThumb } from './PlanThumb.tsx'
import { PostChannels } from './PostChannels.tsx'
import { beginDrag, type CarriedPost } from './post-drag.ts'
import type { Plan } from './use-plan.ts'

interface ReadyTrayProps {
  /**
   * May include posts that can't be planned yet; each row finds out for itself through postSteps.
   */
  ready: readonly ListedPublication[]
  plan: Plan
  carried: CarriedPost | null
  /**
   * The second value is true for a press by keyboard, recognised by a click detail of 0, so that
   * the caller can move the focus on.
   */
  onCarry: (post: CarriedPost, isByKey: boolean) => void
  onNavigate: Navigate
  /** Opens a slideshow that was edited after its review. */
  onRenew: PlanViewProps['onReviewApproval']
}

/** Reviewed posts without a time: dragged into the week, or carried there by keyboard. */
export function ReadyTray({
  ready,
  plan,
  carried,
  onCarry,
  onNavigate,
  onRenew,
}: ReadyTrayProps): JSX.Element {
  const { t } = useLocale()
  return (
    <section className="plan-ready" aria-labelledby="plan-ready">
      <h2 id="plan-ready">
        {t('Bereit')} {ready.length > 0 && <span>{ready.length}</span>}
      </h2>
      {ready.length === 0 && plan.schedule && (
        <div className="plan-ready-empty">
          <p>
            {t(
              'Fertige Beiträge erscheinen hier. Wähle beim Veröffentlichen „Planen“ oder plane einen Entwurf aus deinen Beiträgen.',
            )}
          </p>
          <LinkButton onClick={() => onNavigate('library')}>{t('Zu deinen Beiträgen')}</LinkButton>
        </div>
      )}
      <ul>
        {ready.map((publication) => (
          <ReadyRow
            key={publication.id}
            publication={publication}
            plan={plan}
            isCarried={carried?.id === publication.id}
            onCarry={onCarry}
            onRenew={onRenew}
          />
        ))}
      </ul>
    </section>
  )
}

interface ReadyRowProps {
  publication: ListedPublication
  plan: Plan
  isCarried: boolean
  onCarry: (post: CarriedPost, isByKey: boolean) => void
  onRenew: PlanViewProps['onReviewApproval']
}

/**
 * The title button ignores the second press of a double click, because carrying the same post
 * again would let it go.
 */
function ReadyRow({ publication, plan, isCarried, onCarry, onRenew }: ReadyRowProps) {
  const { t } = useLocale()
  // Serves only the look of the row. The end of a drag is reported whether the post was dropped or
  // the drag was given up, so it can't stay set.
  const [isDragged, setIsDragged] = useState(false)
  const { id, title, channels, youtube, youtubeEnabled, images, draftId } = publication
  // YouTube is kept apart from the other channels and joins them only when it is enabled;
  // spreading false adds nothing.
  const parts = { ...channels, ...(youtubeEnabled && { youtube }) }
  // One that was sent in part goes only to the others.
  const unsent = Object.entries(parts).flatMap(([channel, state]) => (mayBeOut(state) ? [] : [channel]))
  // Decides together whether the row can be dragged, whether its title can be pressed, and which
  // of the two links is shown.
  const canPlan = postSteps(publication).includes('plan')
  const post: CarriedPost = { kind: 'publication', id }
  // The busy text names the action and the post, so only this row shows the spinner. Its own link
  // isn't disabled meanwhile, but ignores presses; the links of the other rows are disabled while
  // anything runs.
  const isRunning = plan.busy === `plan:${id}`
  return (
    <li
      className="plan-ready-row"
      draggable={canPlan}
      data-dragged={isDragged || undefined}
      onDragStart={(event) => {
        // Passes on the same post that the title button carries, so both ways bring the calendar
        // the same kind and id.
        beginDrag(event, post)
        setIsDragged(true)
      }}
      onDragEnd={() => setIsDragged(false)}
    >
      <PlanThumb src={images?.[0]} />
      <div>
        <button
          type="button"
          className="plan-title plan-carry"
          aria-pressed={isCarried}
          title={title}
          disabled={!canPlan}
          onClick={(event) => pressCount(event) < 2 && onCarry(post, event.detail === 0)}
        >
          {title || t('Beitrag')}
        </button>
        <PostChannels channels={unsent} />
        <span className="plan-ready-next">
          {canPlan ? (
            <LinkButton
              disabled={plan.busy !== '' && !isRunning}
              aria-busy={isRunning || undefined}
              onClick={() => !isRunning && !isUnseen() && void plan.planNext(publication)}
            >
              {t('Nächster freier Termin')}
            </LinkButton>
          ) : (
            // It would go out as it was before, or a second time.
            <LinkButton
              onClick={() =>
                draftId &&
                onRenew({ draftId, slotAt: null, channels: renewal(publication).channels, renews: id })
              }
            >
              {t(renewal(publication).label)}
            </LinkButton>
          )}
          {isRunning && <Spinner size={12} />}
        </span>
      </div>
    </li>
  )
}
