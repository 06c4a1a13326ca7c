import { TriangleAlert } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

const warning = { tone: 'attention', icon: TriangleAlert } as const

/** How a saved slideshow stands: its running work or latest post, else how complete it is. Nothing until that is known. */
export function DraftChip({ draft, status }: { draft: DraftCard; status: StatusRecord | null | undefined }) {
  const { t } = useLocale()
  if (status === undefined) return null
  if (status) return <StatusChip status={status} size="sm" onPicture />
  const { kind, label } = draft.content
  if (draft.keptHere) {
    return (
      <Chip size="sm" onPicture {...warning}>
        {t('Nur auf diesem Gerät')}
      </Chip>
    )
  }
  return (
    <Chip size="sm" onPicture {...(kind === 'unfinished' && warning)}>
      {t(draft.example ? 'Beispiel' : label)}
    </Chip>
  )
}
