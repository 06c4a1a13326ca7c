import { type JSX, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { refreshPublicationHistory } from '../../clients/publication-history-client.ts'
import { brandOf } from '../../clients/publication-recovery.ts'
import { Button, type ButtonLook } from '../../kit/Button.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { COMPUTER_ONLY, type PostStep, postSteps, renewal } from '../../models/publishing/post-steps.ts'
import { openPostAccount } from '../channels/open-account-page.ts'
import { actOnPost, isPostAction } from './post-actions.ts'
import { stepLabel } from './step-labels.ts'
import { unplannedNotice } from './unplanned-notice.ts'
import { useCorrected } from './use-corrected.ts'

const TOAST = 'post-step'
/** Done for each channel, on the post's own page. */
export const CHANNEL_STEPS: readonly (PostStep | undefined)[] = ['continue', 'look', 'reconnect', 'again']

export interface PostStepButtonsProps {
  post: ListedPublication
  /** So many at most, the most useful first. */
  most?: number
  size?: 'compact'
  /** One of many rows: none of its buttons stands out. */
  quiet?: boolean
  /** Opens the slideshow to be published anew, at the post's time if that is still to come. */
  onRenew?: (wish: {
    draftId: string
    slotAt: string | null
    channels?: readonly string[]
    renews: string
  }) => void
  /** Opens the post's own page, where its channels can be acted on. */
  onOpen?: (publicationId: string) => void
}

/** What can be done with a post, as buttons. */
export function PostStepButtons({
  post,
  most = Number.POSITIVE_INFINITY,
  size,
  quiet = false,
  onRenew,
  onOpen,
}: PostStepButtonsProps): JSX.Element | null {
  const { t } = useLocale()
  const [running, setRunning] = useState<PostStep | null>(null)

  function runOf(step: PostStep): (() => void) | undefined {
    if (isPostAction(step)) {
      return async () => {
        if (isUnseen()) return
        setRunning(step)
        // What was refused before may work now.
        closeToast(TOAST)
        try {
          await actOnPost(post, step)
        } catch (error) {
          showToast({ id: TOAST, ...unplannedNotice(error, Object.keys(post.channels ?? {})) })
        }
        // Until the list knows what became of it, the post would offer the same step again.
        await refreshPublicationHistory(brandOf(post)).catch(() => {})
        setRunning(null)
      }
    }
    const { id, draftId, scheduledAt } = post
    if (step === 'renew' && onRenew && draftId) {
      const { channels } = renewal(post)
      return () => onRenew({ draftId, slotAt: scheduledAt ?? null, channels, renews: id })
    }
    if (!onOpen || !CHANNEL_STEPS.includes(step)) return
    const [signedOut] = post.signedOut ?? []
    if (step !== 'reconnect' || !signedOut || runsOnPhone()) return () => onOpen(id)
    // Nothing else keeps a planned post from going out.
    return async () => {
      if (!(await openPostAccount(post, signedOut))) onOpen(id)
    }
  }

  const isShortCorrected = useCorrected(post).includes('youtube')
  const offered = postSteps(post)
  const isEarlier = post.isEarlierVersion || post.isEarlierFilm
  // Only its own page says that its slideshow has been edited since.
  const steps =
    onOpen && isEarlier && offered[0] === 'send'
      ? (['again'] as const)
      : offered.filter((step) => step !== 'send' || !isShortCorrected)
  /** It goes out by itself. */
  const isOnTime = post.planned?.state === 'scheduled' && steps[0] === 'plan'
  // What went out stays in the history; there the row's menu has it.
  const isUnsent =
    !post.youtube?.providerVideoId &&
    Object.values(post.channels ?? {}).every((state) => ['ready', 'blocked'].includes(state?.status ?? ''))
  const buttons = steps
    .filter((step) => step !== 'trash' || isUnsent)
    .filter((step) => !(runsOnPhone() && COMPUTER_ONLY.has(step)))
    .flatMap((step) => {
      const run = runOf(step)
      return run ? [{ step, run }] : []
    })
    .slice(0, most)
  if (buttons.length === 0) return null
  return (
    <>
      {buttons.map(({ step, run }) => {
        // What matters most may stand beside a channel instead. Stopping is never it.
        const isMain = !quiet && !isOnTime && step === steps[0] && step !== 'trash' && step !== 'stop'
        const look: ButtonLook = isMain ? 'primary' : 'neutral'
        return (
          <Button
            key={step}
            size={size}
            look={look}
            busy={running === step}
            disabled={running !== null && running !== step}
            onClick={unlessDoubled(run)}
          >
            {t(stepLabel(step, post))}
          </Button>
        )
      })}
    </>
  )
}
