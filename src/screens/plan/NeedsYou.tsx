import { CalendarClock, Hand } from 'lucide'
import { type JSX, type ReactNode, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import { openPostAccount } from '../../features/channels/open-account-page.ts'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'
import { stepLabel } from '../../features/publications/step-labels.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import type { TextValues } from '../../locales/translate.ts'
import type { ApprovalItem } from '../../models/planning/automation-views.ts'
import { autopilotRemedy } from '../../models/planning/autopilot-state.ts'
import { whyUnsent } from '../../models/planning/schedule-job.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { type PostStep, postSteps, renewal } from '../../models/publishing/post-steps.ts'
import { publicationStatus, troubledChannels } from '../../models/status/publication-status.ts'
import { AutopilotConsentDialog } from './automations/AutopilotConsentDialog.tsx'
import { NOTICE_TEXT } from './automations/automation-flow.ts'
import { autopilotAvailable } from './automations/shared-pieces.tsx'
import { PlanThumb } from './PlanThumb.tsx'
import { PostChannels } from './PostChannels.tsx'
import { approvalProgress, type NeedsYouItem } from './plan-states.ts'
import { showAccounts } from './show-accounts.ts'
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
            <PostRow key={item.job.id} {...rest} item={item} />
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

function ApprovalRow({ approval, plan, onDiscard, onReviewApproval }: ApprovalRowProps) {
  const { t } = useLocale()
  const [asksForConsent, setAsksForConsent] = useState(false)
  const { draftId, title, slide, language, automationName, slotAt, trigger, overdue, channels } = approval
  const { reason } = approvalProgress(approval)
  const notice = NOTICE_TEXT[approval.notice?.code ?? '']
  // Both take the program that posts.
  const remedy = reason && autopilotAvailable() ? autopilotRemedy(approval.autopilotRun) : null
  const obstacle = useActivityCenter()?.trashObstacle(draftId)
  const when =
    trigger !== 'manual' && t(overdue ? 'Termin {when} verpasst' : 'Für {when}', { when: slotTime(slotAt) })
  return (
    <Row
      picture={<PlanThumb slide={slide} title={title} language={language} />}
      title={title || t('Beitrag')}
      line={[
        automationName,
        when,
        notice && t(notice),
        reason && t(reason.key, reason.values),
        reason?.detail && t(reason.detail),
      ]
        .filter(Boolean)
        .join(' · ')}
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
      {remedy === 'reconnect' && <Button onClick={showAccounts}>{t('Neu verbinden')}</Button>}
      {remedy === 'consent' && (
        <Button disabled={plan.busy !== ''} onClick={() => setAsksForConsent(true)}>
          {t('Neu bestätigen')}
        </Button>
      )}
      <Button icon={CalendarClock} onClick={() => onReviewApproval(approval)}>
        {t('Prüfen & planen')}
      </Button>
      {asksForConsent && (
        <AutopilotConsentDialog
          name={automationName}
          channels={approval.channels}
          onCancel={() => setAsksForConsent(false)}
          onConfirm={(accounts) => {
            setAsksForConsent(false)
            void plan.confirmAutopilot(approval, accounts)
          }}
        />
      )}
    </Row>
  )
}

type PostRowProps = Omit<NeedsYouProps, 'items'> & { item: Extract<NeedsYouItem, { kind: 'post' }> }

function PostRow({ item, plan, titleOf, onResult, onReviewApproval }: PostRowProps) {
  const { t } = useLocale()
  const { job, post } = item
  const { id, publicationId, title, slotAt, channels } = job
  const isBusy = plan.busy !== ''
  const open = () => onResult(publicationId)

  function runOf(step: PostStep): () => void {
    if (step === 'plan') return () => void plan.moveNext(job)
    if (step === 'cancel') return () => void plan.lift(job)
    if (step === 'send') return () => void plan.sendNow(job)
    const [signedOut] = post?.signedOut ?? []
    if (step === 'reconnect' && signedOut && !runsOnPhone()) return () => void signIn(post, signedOut)
    if (step !== 'renew' || !post?.draftId) return open
    const { draftId } = post
    return () => onReviewApproval({ draftId, slotAt, channels: renewal(post).channels, renews: post.id })
  }
  const { reason, values, names } = reasonOf(item)
  const told = [names, t(reason, values)].filter(Boolean).join(': ')
  return (
    <Row
      picture={<PlanThumb src={post?.images?.[0]} />}
      title={
        <button type="button" className="plan-title" onClick={open}>
          {title || titleOf(publicationId)}
        </button>
      }
      line={`${slotTime(slotAt)} · ${told}`}
      channels={channels}
    >
      {rowSteps(item).map((step, index, { length }) => (
        <Button
          key={step}
          look={index < length - 1 ? 'plain' : 'neutral'}
          busy={step === 'plan' && plan.busy === `job:${id}`}
          disabled={isBusy}
          onClick={unlessDoubled(() => isUnseen() || runOf(step)())}
        >
          {t(stepLabel(step, post ?? { id: publicationId, planned: job }))}
        </Button>
      ))}
    </Row>
  )
}

/** What helps most comes last, beside the edge of its row. */
function rowSteps({ job, post }: PostRowProps['item']): PostStep[] {
  if (!post) return [job.state === 'uncertain' ? 'look' : 'plan']
  const [first, ...others] = postSteps(post)
  if (!first) return ['look']
  // It may be out already.
  const isOfOlderCopy = job.lastError?.code === 'older-copy'
  const second = others.find(
    (step) =>
      step === 'plan' || (step === 'send' && job.state === 'missed') || (step === 'cancel' && isOfOlderCopy),
  )
  // Its own page says that it shows the slides before their edits.
  const isSettledByIt = first === 'renew' || first === 'look' || post.isEarlierVersion
  return second && !isSettledByIt ? [second, first] : [first]
}

/** The page on which its owner signs in; where the account was removed, all accounts. */
async function signIn(post: ListedPublication | undefined, channel: string): Promise<void> {
  if (!post || !(await openPostAccount(post, channel))) showAccounts()
}

interface Reason {
  /** German. */
  reason: string
  values?: TextValues
  /** Those of several that it holds for. */
  names?: string
}

function reasonOf({ job, post }: PostRowProps['item']): Reason {
  const told = publicationStatus(post)
  if (!post) return { reason: whyUnsent(job) }
  const { status } = told
  const names = troubledChannels(told)
  if (status.state === 'uncertain') return { reason: whyUnsent({ state: 'uncertain' }), names }
  return { reason: status.reason || status.detail, values: status.values as TextValues, names }
}
