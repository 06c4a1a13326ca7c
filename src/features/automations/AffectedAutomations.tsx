import { type JSX, useEffect, useState } from 'react'
import { readAutomations } from '../../clients/automations-client.ts'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import type { ListedAutomation } from '../../models/planning/automation-views.ts'

interface AffectedAutomationsProps {
  /** What becomes of them, translated. */
  title: string
  isAffected: (automation: ListedAutomation) => boolean
  /** The active brand when absent. */
  workspaceId?: string
}

/** Which automations use what is about to be deleted; nothing when there are none. */
export function AffectedAutomations({
  title,
  isAffected,
  workspaceId,
}: AffectedAutomationsProps): JSX.Element | null {
  const [automations, setAutomations] = useState<readonly ListedAutomation[]>([])
  useEffect(() => {
    readAutomations(workspaceId).then(
      (state) => setAutomations(state.automations),
      () => {
        // Their cards tell of it afterwards, too.
      },
    )
  }, [workspaceId])
  const affected = automations.filter(isAffected)
  if (affected.length === 0) return null
  return (
    <div ref={(banner) => banner?.scrollIntoView({ block: 'nearest' })}>
      <ErrorBanner tone="warning" title={title}>
        {affected.map(({ name }) => name).join(', ')}
      </ErrorBanner>
    </div>
  )
}
