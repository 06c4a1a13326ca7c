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

/** The person deleted a post on one channel, which may then have the same slides again, or takes that back. */
export function DeletedThereAction({
  job,
  channel,
}: {
  job: ListedPublication
  channel: string
}): JSX.Element | null {
  const { t } = useLocale()
  const [busy, setBusy] = useState(false)
  const path = `publications/${encodeURIComponent(job.id)}/channel-deleted`
  const step = channelSteps(job, channel).find((one) => one === 'deleted' || one === 'found')
  if (!step || !mayAsk(path)) return null

  async function report(): Promise<void> {
    if (isUnseen()) return
    setBusy(true)
    const workspaceId = brandOf(job)
    const { fingerprint } = job
    const said = {
      channel,
      fingerprint,
      isThere: step === 'found',
      confirm: CONFIRMATIONS.channelPostDeleted,
    }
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
    <Button look="plain" size="compact" busy={busy} onClick={unlessDoubled(() => void report())}>
      {t(step === 'found' ? 'Dort zu finden' : 'Dort gelöscht')}
    </Button>
  )
}
