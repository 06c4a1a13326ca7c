import './KeptAutomations.css'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { AffectedAutomations } from '../automations/AffectedAutomations.tsx'

/**
 * Which automations go on without an account. Nothing of theirs goes out there, but their drafts may cost money, and
 * whoever has parted with a client looks at none of them.
 */
export function KeptAutomations({
  workspaceId,
  channel,
}: {
  workspaceId: string
  channel: string
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="kept-automations">
      <AffectedAutomations
        title={t('Diese Automationen bereiten weiter Beiträge vor, bis du sie unter Planen pausierst:')}
        isAffected={({ status, channels }) => status === 'active' && channels.some((own) => own === channel)}
        workspaceId={workspaceId}
      />
    </div>
  )
}
