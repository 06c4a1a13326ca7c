import { type JSX, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { refreshPublicationHistory } from '../../../clients/publication-history-client.ts'
import { brandOf } from '../../../clients/publication-recovery.ts'
import { Button } from '../../../kit/Button.tsx'
import { isUnseen } from '../../../kit/second-press.ts'
import { showToast } from '../../../kit/toast-stack.ts'
import { unlessDoubled } from '../../../kit/unless-doubled.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import { CONFIRMATIONS } from '../../../models/publishing/confirmations.ts'
import type { ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { channelSteps } from '../../../models/publishing/post-steps.ts'

type Report = 'by-hand' | 'deleted' | 'found'

/** German. */
const LABELS: Readonly<Record<Report, string>> = {
  'by-hand': 'Von Hand gepostet',
  deleted: 'Dort gelöscht',
  found: 'Dort zu finden',
}
const isReport = (step: string): step is Report => Object.hasOwn(LABELS, step)

/** What only its owner knows of a channel: they posted there by hand, or deleted its post, or find it there after all. */
export function ReportAction({
  job,
  channel,
}: {
  job: ListedPublication
  channel: string
}): JSX.Element | null {
  const { t } = useLocale()
  const [busy, setBusy] = useState(false)
  const step = channelSteps(job, channel).find(isReport)
  const isByHand = step === 'by-hand'
  const path = `publications/${encodeURIComponent(job.id)}/${isByHand ? 'manual-report' : 'channel-deleted'}`
  if (!step || !mayAsk(path)) return null

  async function report(): Promise<void> {
    if (isUnseen()) return
    setBusy(true)
    const workspaceId = brandOf(job)
    const { fingerprint } = job
    const said = isByHand
      ? { platform: channel, fingerprint, confirm: CONFIRMATIONS.postedByHand }
      : { channel, fingerprint, isThere: step === 'found', confirm: CONFIRMATIONS.channelPostDeleted }
    try {
      await apiRequest(path, said, { workspaceId })
    } catch (error) {
      showToast({ tone: 'error', message: messageOf(error) })
    }
    // Until the list knows, the post would ask the same again.
    await refreshPublicationHistory(workspaceId).catch(() => {})
    setBusy(false)
  }
  return (
    <Button
      look="plain"
      size={isByHand ? undefined : 'compact'}
      busy={busy}
      onClick={unlessDoubled(() => void report())}
    >
      {t(LABELS[step])}
    </Button>
  )
}
