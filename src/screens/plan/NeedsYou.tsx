import { CalendarClock, Hand } from 'lucide'
import type { JSX, ReactNode } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import { openPostAccount } from '../../features/channels/open-account-page.ts'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import type { ApprovalItem } from '../../models/planning/automation-views.ts'
import { SCHEDULE_ERROR_LABELS, waitsForSignIn } from '../../models/planning/schedule-job.ts'
import { type ListedPost, postSteps, renewal } from '../../models/publishing/post-steps.ts'
import { PlanThumb } from './PlanThumb.tsx'
import { PostChannels } from './PostChannels.tsx'
import { dateAndTime } from './plan-dates.ts'
import { approvalProgress, type NeedsYouItem, postOf } from './plan-states.ts'
import type { Plan } from './use-plan.ts'

interface NeedsYouProps extends Pick<PlanViewProps, 'onResult' | 'onReviewApproval'> {
  items: readonly NeedsYouItem[]
  plan: Plan
  titleOf: (publicationId: string) => string
  onDiscard: (approval: ApprovalItem) => void
}

/** What waits for its owner; each row ends with the button that resolves it. */
export function NeedsYou({ items, ...rest }: NeedsYouProps): JSX.Element {
  const { t } = useLocale()
  return (
    <section className="plan-needs-you" aria-live="polite">
      <h2>
        <Icon icon={Hand} size={18} />
        {t('Braucht dich')} <span>{items.length}</span>
        <InfoTip id="plan.approvals" />
      </h2>
      <ul>
        {items.map((item) =>
          item.kind === 'approval' ? (
            <ApprovalRow key={item.approval.runId} {...rest} approval={item.approval} />
          ) : (
            <JobRow key={item.job.id} {...rest} item={item} />
          ),
        )}
      </ul>
    </section>
  )
}

interface RowProps {
  picture: ReactNode
  title: ReactNode
  line: string
  channels: readonly string[]
  children: ReactNode
}

function Row({ picture, title, line, channels, children }: RowProps) {
  return (
    <li className="plan-row">
      {picture}
      <div className="plan-row-text">
        <h3>{title}</h3>
        <p>{line}</p>
      </div>
      <PostChannels channels={channels} />
      <div className="plan-row-actions">{children}</div>
    </li>
  )
}

type ApprovalRowProps = Omit<NeedsYouProps, 'items'> & { approval: ApprovalItem }

function ApprovalRow({ approval, onDiscard, onReviewApproval }: ApprovalRowProps) {
  const { t } = useLocale()
  const { draftId, title, slide, language, automationName, slotAt, trigger, overdue, channels } = approval
  const { reason } = approvalProgress(approval)
  const obstacle = useActivityCenter()?.trashObstacle(draftId)
  const when =
    trigger !== 'manual' &&
    t(overdue ? 'Termin {when} verpasst' : 'Für {when}', { when: dateAndTime(slotAt) })
  return (
    <Row
      picture={<PlanThumb slide={slide} title={title} language={language} />}
      title={title || t('Beitrag')}
      line={[automationName, when, reason && t(reason.key, reason.values)].filter(Boolean).join(' · ')}
      channels={channels}
    >
      <Button
        look="plain"
        disabled={Boolean(obstacle)}
        title={obstacle && t(obstacle)}
        onClick={() => onDiscard(approval)}
      >
        {t('Verwerfen')}
      </Button>
      <Button icon={CalendarClock} onClick={() => onReviewApproval(approval)}>
        {t('Prüfen & planen')}
      </Button>
    </Row>
  )
}

type JobRowProps = Omit<NeedsYouProps, 'items'> & { item: Exclude<NeedsYouItem, { kind: 'approval' }> }

function JobRow({ item, plan, titleOf, onResult, onReviewApproval }: JobRowProps) {
  const { t } = useLocale()
  const { kind, job } = item
  const { id, publicationId, title, slotAt, channels, lastError } = job
  const isBusy = plan.busy !== ''
  const post = postOf(job, plan.publications)
  const steps = post ? postSteps(post) : []
  const draftId = post?.draftId
  /** Nothing was sent, and its slideshow lies in the trash. */
  const isAbandoned = kind !== 'check' && post?.slideshow === 'away'
  const hasWaited = waitsForSignIn(job, Date.now()) && (lastError?.message ?? '')
  const signedOut = item.kind === 'signed-out' ? item.channel : hasWaited
  return (
    <Row
      picture={<PlanThumb src={post?.images?.[0]} />}
      title={
        <button type="button" className="plan-title" onClick={() => onResult(publicationId)}>
          {title || titleOf(publicationId)}
        </button>
      }
      line={`${dateAndTime(slotAt)} · ${t(signedOut !== false ? SIGN_IN_FIRST : reasonOf(kind, lastError?.code, post))}`}
      channels={channels}
    >
      {signedOut !== false && !runsOnPhone() && (
        <Button onClick={() => void signIn(post, signedOut)}>{t('Neu verbinden')}</Button>
      )}
      {kind === 'missed' && steps.includes('send') && (
        <Button look="plain" disabled={isBusy} onClick={() => void plan.sendNow(job)}>
          {t('Jetzt senden')}
        </Button>
      )}
      {steps.includes('renew') && draftId && (
        <Button
          onClick={() =>
            onReviewApproval({
              draftId,
              slotAt: isAhead(slotAt) ? slotAt : null,
              channels: renewal(post ?? {}).channels,
            })
          }
        >
          {t(renewal(post ?? {}).label)}
        </Button>
      )}
      {steps.includes('plan') && kind !== 'check' && (
        <Button
          busy={plan.busy === `job:${id}`}
          disabled={isBusy && plan.busy !== `job:${id}`}
          onClick={() => void plan.moveNext(job)}
        >
          {t('Neu planen')}
        </Button>
      )}
      {isAbandoned && (
        <Button busy={plan.busy === `job:${id}`} disabled={isBusy} onClick={() => void plan.lift(job)}>
          {t('Termin aufheben')}
        </Button>
      )}
      {(kind === 'check' || !(isAbandoned || steps.includes('renew') || steps.includes('plan'))) && (
        <Button onClick={() => onResult(publicationId)}>{t('Auf Plattform prüfen')}</Button>
      )}
    </Row>
  )
}

const SIGN_IN_FIRST = 'Melde das Konto an, dann geht der Beitrag raus.'

/** The page on which its owner signs in; where the account was removed, all accounts. */
async function signIn(post: ListedPost = {}, platform: string): Promise<void> {
  if (!(await openPostAccount(post, platform))) location.hash = 'settings?section=accounts'
}

const isAhead = (slotAt: string) => Date.parse(slotAt) > Date.now()

/** German. */
function reasonOf(kind: JobRowProps['item']['kind'], code = '', post: ListedPost = {}): string {
  if (kind !== 'check' && post.slideshow === 'away') {
    return 'Der Entwurf dieses Beitrags liegt im Papierkorb.'
  }
  if (kind === 'changed' || post.slideshow === 'posted') return renewal(post).reason
  if (kind === 'missed' && code !== 'publisher-busy') {
    return 'Die App war geschlossen. Nichts wurde gesendet.'
  }
  if (kind === 'check' && (post.status === 'uncertain' || !SCHEDULE_ERROR_LABELS[code])) {
    return 'Ergebnis auf der Plattform prüfen'
  }
  return SCHEDULE_ERROR_LABELS[code] ?? 'Nicht gesendet'
}
